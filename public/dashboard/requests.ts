import type { DashboardConfig, LinkRecord, LinkType } from "../../model/dashboard.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import { type RequestOptions, type RouteFamily, readJson } from "../requests.ts";
import { PageApiError, type PageApiErrorOptions } from "../ui/api-error.ts";
import { page } from "./neighbours.ts";

export function loadConfig(): Promise<DashboardAnswer<DashboardConfig>> {
  return requestDashboardJson("/api/config", {}, "Не удалось загрузить config.json");
}

/** Saves the whole document, unless somebody else has saved since the version that it was built on. */
export async function saveConfig(
  config: DashboardConfig,
  builtOn: string | null,
): Promise<DashboardAnswer<DashboardConfig>> {
  assertNormalMutationAllowed();
  const headers: Record<string, string> = builtOn === null ? {} : { "If-Match": builtOn };
  return requestDashboardJson(
    "/api/config",
    { method: "PUT", headers, body: config },
    "Не удалось сохранить config.json",
  );
}

/** Lets the user pick a path in the system's own window; empty when nothing was picked. */
export async function selectLocalPath(type: Exclude<LinkType, "url">): Promise<string> {
  const answer = await post<{ path: string }>("/api/dialog/select", { type }, "Не удалось открыть окно выбора");
  return answer.path;
}

/** Opens a folder, file or command on this computer. */
export async function openLocalLink({ type, value }: LinkRecord, fallbackMessage: string): Promise<void> {
  await post("/api/open", { type, value }, fallbackMessage);
}

export interface FaviconRefresh {
  requested: number;
  refreshed: number;
}

export function refreshFaviconCache(urls: string[]): Promise<FaviconRefresh> {
  return post("/api/favicon/refresh", { urls }, "Не удалось обновить favicon cache");
}

async function post<Body>(path: string, body: unknown, fallbackMessage: string): Promise<Body> {
  assertNormalMutationAllowed();
  return (await requestDashboardJson<Body>(path, { method: "POST", body }, fallbackMessage)).body;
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

const DASHBOARD_API: RouteFamily = {
  createError: (message, options) => new DashboardApiError(message, options),
  code: "DASHBOARD_API",
  name: "Локальный API",
  texts: {
    unexpected: "Локальный API вернул ответ в неожиданном формате.",
    unreadable: "Не удалось прочитать ответ локального API.",
  },
};

/** Sends one request of the dashboard; its routes answer without an envelope. */
export async function requestDashboardJson<Body>(
  path: string,
  options: RequestOptions = {},
  fallbackMessage = "",
): Promise<DashboardAnswer<Body>> {
  const response = await page.client.exchange(DASHBOARD_API, path, options);
  if (!response.ok) return page.client.refuse(await createDashboardApiError(response, fallbackMessage));
  return { body: (await readJson(DASHBOARD_API, response)) as Body, etag: response.headers.get("ETag") };
}

/** Refuses a change on the page while the server would refuse it, so that nothing is sent. */
function assertNormalMutationAllowed(): void {
  if (page.capabilities.allows("normalMutations")) return;
  throw new DashboardApiError("Операция недоступна, пока приложение находится в режиме восстановления.", {
    code: "RECOVERY_GATE_BLOCKED",
    status: 503,
    retryable: false,
  });
}

/** The dashboard's routes answer with a flat body, the gate's filter with an envelope; both are read. */
async function createDashboardApiError(response: Response, fallbackMessage: string): Promise<DashboardApiError> {
  const text = await response.text().catch(() => "");
  const isWebPage = response.headers.get("Content-Type")?.includes("text/html");
  const body = parseObject(text);
  const nested = isPlainObject(body.error) ? body.error : {};
  const fact = (name: string) => nested[name] ?? body[name];
  const message = [nested.message, body.error, body.message, !isWebPage && text, fallbackMessage].find(isFilledText);

  return new DashboardApiError(message?.trim() ?? "", {
    code: nested.code || body.code || "DASHBOARD_API_REQUEST_FAILED",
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
