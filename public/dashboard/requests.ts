import type { DashboardConfig, LinkRecord, LinkType } from "../../model/dashboard.ts";
import {
  assertNormalMutationAllowed,
  type DashboardAnswer,
  requestDashboardAnswer,
  requestDashboardJson,
} from "../ui/request.ts";

const JSON_HEADERS = { Accept: "application/json", "Content-Type": "application/json" };

export function loadConfig(): Promise<DashboardAnswer<DashboardConfig>> {
  return requestDashboardAnswer(
    "/api/config",
    { headers: { Accept: "application/json" } },
    "Не удалось загрузить config.json",
  );
}

/** Saves the whole document, unless somebody else has saved since the version that it was built on. */
export async function saveConfig(
  config: DashboardConfig,
  builtOn: string | null,
): Promise<DashboardAnswer<DashboardConfig>> {
  assertNormalMutationAllowed();
  return requestDashboardAnswer(
    "/api/config",
    {
      method: "PUT",
      headers: builtOn === null ? JSON_HEADERS : { ...JSON_HEADERS, "If-Match": builtOn },
      body: JSON.stringify(config),
    },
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
  status: "ok";
  requested: number;
  refreshed: number;
  failed: number;
  failures: unknown[];
}

export function refreshFaviconCache(urls: string[]): Promise<FaviconRefresh> {
  return post("/api/favicon/refresh", { urls }, "Не удалось обновить favicon cache");
}

async function post<Body>(path: string, body: unknown, fallbackMessage: string): Promise<Body> {
  assertNormalMutationAllowed();
  return requestDashboardJson<Body>(
    path,
    { method: "POST", headers: JSON_HEADERS, body: JSON.stringify(body) },
    fallbackMessage,
  );
}
