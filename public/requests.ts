/** The page's one way to the server: it sends, opens the envelope, and tells the runtime of every refusal. */

import { isPlainObject } from "../model/json.ts";
import type { PageApiError, PageApiErrorOptions } from "./ui/api-error.ts";

const TOO_LARGE = "Текст слишком длинный, чтобы его сохранить. Сократите его и повторите.";

const NO_ANSWER = "Quillet не отвечает. Запустите его снова, а текст, который не сохранился, пока скопируйте.";

/** A group of the server's routes, and how the page speaks of their failures. */
export interface RouteFamily {
  createError(message: string, options: PageApiErrorOptions): PageApiError;
  /** Begins the codes of the page's own making, such as "TASK_API_NETWORK_ERROR". */
  code: string;
  /** As it stands in messages: "Task API". */
  name: string;
  texts: { unexpected: string; unreadable: string; aborted?: string };
}

export interface RequestOptions {
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  headers?: Record<string, string>;
  /** Travels as JSON. */
  body?: unknown;
  signal?: AbortSignal;
}

export type Client = ReturnType<typeof createClient>;

export interface ClientSurroundings {
  /** Hears every refusal before the caller does, so that the page follows the recovery gate at once. */
  reportRefusal(error: PageApiError): void;
  /** Hears of every request that may have changed something. */
  reportChange?(): void;
  send?(path: string, options: RequestInit): Promise<Response>;
}

export function createClient({
  reportRefusal,
  reportChange = () => {},
  send = (path, options) => fetch(path, options),
}: ClientSurroundings) {
  /** Sends one request, once. */
  async function exchange(
    { createError, code, texts }: RouteFamily,
    path: string,
    { method = "GET", headers, body, signal }: RequestOptions = {},
  ): Promise<Response> {
    const contentType: Record<string, string> = body === undefined ? {} : { "Content-Type": "application/json" };
    try {
      const response = await send(path, {
        method,
        headers: { Accept: "application/json", ...contentType, ...headers },
        body: body === undefined ? null : JSON.stringify(body),
        signal: signal ?? null,
      });
      if (response.ok && method !== "GET") reportChange();
      return response;
    } catch (cause) {
      const [text, failure] = signal?.aborted
        ? [texts.aborted ?? NO_ANSWER, "REQUEST_ABORTED"]
        : [NO_ANSWER, "NETWORK_ERROR"];
      throw createError(text, { code: `${code}_${failure}`, details: describeCause(cause), cause });
    }
  }

  /** Sends a request whose answer travels in an envelope, and opens it. */
  async function request<Data>(family: RouteFamily, path: string, options: RequestOptions = {}): Promise<Data> {
    const response = await exchange(family, path, options);
    const answer = await readJson(family, response);
    if (!response.ok || !isPlainObject(answer) || answer.ok !== true) {
      return refuse(createRefusal(family, response, answer));
    }
    if (!Object.hasOwn(answer, "data")) {
      const code = `${family.code}_RESPONSE_INVALID`;
      throw family.createError(`${family.name} не вернул поле data.`, { code, status: response.status });
    }
    return answer.data as Data;
  }

  function refuse(error: PageApiError): never {
    reportRefusal(error);
    throw error;
  }

  return { exchange, request, refuse };
}

export async function readJson({ createError, code, texts }: RouteFamily, response: Response): Promise<unknown> {
  const failure = { code: `${code}_RESPONSE_INVALID`, status: response.status };
  const isJson = response.headers.get("Content-Type")?.includes("application/json");
  // Refused by the size of its body alone, before any route could describe it.
  if (response.status === 413 && !isJson) throw createError(TOO_LARGE, { ...failure, code: `${code}_TOO_LARGE` });
  if (!isJson) throw createError(texts.unexpected, failure);
  try {
    return await response.json();
  } catch (cause) {
    throw createError(texts.unreadable, { ...failure, details: describeCause(cause), cause });
  }
}

/** The error that a refusing answer describes. */
export function createRefusal(family: RouteFamily, { status }: Response, answer: unknown): PageApiError {
  const record = isPlainObject(answer) && isPlainObject(answer.error) ? answer.error : {};
  const message = typeof record.message === "string" ? record.message : "";
  return family.createError(message || `${family.name} вернул HTTP ${status}.`, {
    ...record,
    code: record.code || `${family.code}_REQUEST_FAILED`,
    status,
  });
}

function describeCause(cause: unknown): { cause: string | null } {
  return { cause: cause instanceof Error ? cause.message : null };
}
