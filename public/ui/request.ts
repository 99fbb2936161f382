import { isPlainObject, type JsonObject } from "../../model/json.ts";
import { page } from "../global.ts";

export interface PageApiErrorOptions {
  code?: unknown;
  status?: unknown;
  details?: unknown;
  mode?: unknown;
  primaryState?: unknown;
  gateVersion?: unknown;
  retryable?: unknown;
  cause?: unknown;
}

/**
 * A failed request of the page. The recovery gate's filter states its facts at the top of the error, a service inside
 * `details`; here they stand in one place.
 */
export class PageApiError extends Error {
  readonly code: string;
  /** The HTTP status, or 0 when no answer came. */
  readonly status: number;
  readonly details: unknown;
  readonly mode: string | null;
  readonly primaryState: string | null;
  readonly gateVersion: number | null;
  readonly retryable: boolean | null;

  constructor(message: string, code: string, options: PageApiErrorOptions = {}) {
    super(message, options.cause === undefined ? undefined : { cause: options.cause });
    const details = isPlainObject(options.details) ? options.details : {};
    this.name = "PageApiError";
    this.code = textOrNull(options.code) ?? code;
    this.status = integerOrNull(options.status) ?? 0;
    this.details = options.details ?? null;
    this.mode = textOrNull(options.mode) ?? textOrNull(details.mode);
    this.primaryState = textOrNull(options.primaryState) ?? textOrNull(details.primaryState);
    this.gateVersion = integerOrNull(options.gateVersion) ?? integerOrNull(details.gateVersion);
    this.retryable = booleanOrNull(options.retryable) ?? booleanOrNull(details.retryable);
  }

  get isRecoveryGateBlocked(): boolean {
    return this.code === "RECOVERY_GATE_BLOCKED";
  }
}

export class DashboardApiError extends PageApiError {
  constructor(message: string, options: PageApiErrorOptions = {}) {
    super(message || "Операция Dashboard API завершилась ошибкой.", "DASHBOARD_API_FAILED", options);
    this.name = "DashboardApiError";
  }
}

/** The body of a successful answer, with the version of the stored document when the server names one. */
export interface DashboardAnswer<Body> {
  body: Body;
  etag: string | null;
}

/** Sends one request of the dashboard; every refusal is told to the runtime before the caller sees it. */
export async function requestDashboardJson<Body>(
  path: string,
  options: RequestInit = {},
  fallbackMessage = "",
): Promise<Body> {
  return (await requestDashboardAnswer<Body>(path, options, fallbackMessage)).body;
}

export async function requestDashboardAnswer<Body>(
  path: string,
  options: RequestInit = {},
  fallbackMessage = "",
): Promise<DashboardAnswer<Body>> {
  let response: Response;
  try {
    response = await fetch(path, options);
  } catch (cause) {
    throw new DashboardApiError(fallbackMessage || "Не удалось подключиться к локальному API.", {
      code: "DASHBOARD_API_NETWORK_ERROR",
      details: { cause: cause instanceof Error ? cause.message : null },
      cause,
    });
  }

  if (!response.ok) {
    const error = await createDashboardApiError(response, fallbackMessage);
    page.TamselRuntime?.handleApiError?.(error);
    throw error;
  }
  if (!response.headers.get("Content-Type")?.includes("application/json")) {
    throw new DashboardApiError("Локальный API вернул ответ в неожиданном формате.", {
      code: "DASHBOARD_API_RESPONSE_INVALID",
      status: response.status,
    });
  }
  return { body: await response.json(), etag: response.headers.get("ETag") };
}

/** Refuses a change on the page while the server would refuse it, so that nothing is sent. */
export function assertNormalMutationAllowed(): void {
  if (page.TamselRuntime?.getState?.().capabilities.normalMutations === true) return;
  throw new DashboardApiError("Операция недоступна, пока приложение находится в режиме восстановления.", {
    code: "RECOVERY_GATE_BLOCKED",
    status: 503,
    retryable: false,
  });
}

export function getErrorMessage(error: unknown, fallback: string): string {
  const message = isPlainObject(error) ? error.message : null;
  return (typeof message === "string" && message.trim()) || fallback;
}

/** The dashboard's routes answer with a flat body, the gate's filter with an envelope; both are read. */
async function createDashboardApiError(response: Response, fallbackMessage: string): Promise<DashboardApiError> {
  const text = await response.text().catch(() => "");
  const body = parseObject(text);
  const nested = isPlainObject(body.error) ? body.error : {};
  const fact = (name: string) => nested[name] ?? body[name];
  const message = [nested.message, body.error, body.message, text, fallbackMessage].find(isFilledText);

  return new DashboardApiError(message?.trim() ?? "", {
    code: textOrNull(nested.code) ?? textOrNull(body.code) ?? "DASHBOARD_API_REQUEST_FAILED",
    status: response.status,
    details: fact("details"),
    mode: fact("mode"),
    primaryState: fact("primaryState"),
    gateVersion: fact("gateVersion"),
    retryable: fact("retryable"),
  });
}

function parseObject(text: string): JsonObject {
  try {
    const value: unknown = JSON.parse(text);
    return isPlainObject(value) ? value : {};
  } catch {
    return {};
  }
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

function integerOrNull(value: unknown): number | null {
  return Number.isInteger(value) ? (value as number) : null;
}

function booleanOrNull(value: unknown): boolean | null {
  return typeof value === "boolean" ? value : null;
}
