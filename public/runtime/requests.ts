import type { HealthReport } from "../../model/health.ts";
import { isPlainObject } from "../../model/json.ts";
import { type Client, createRefusal, type RouteFamily, readJson } from "../requests.ts";
import { isGateMode } from "./health.ts";

export type GetHealth = () => Promise<HealthReport>;

/** Asks what the server says of itself. The runtime follows the answer, so a failure is not reported to it. */
export function createHealthRequest(client: Client, family: RouteFamily): GetHealth {
  const route = { ...family, code: "HEALTH_API" };
  return async () => {
    const response = await client.exchange(route, "/api/health");
    const health = await readJson(family, response);
    if (!response.ok) throw createRefusal(family, response, health);
    if (!isHealthReport(health)) {
      throw family.createError("Health API вернул неполный контракт запуска.", {
        code: "HEALTH_API_RESPONSE_INVALID",
        status: response.status,
      });
    }
    return health;
  };
}

function isHealthReport(value: unknown): value is HealthReport {
  return (
    isPlainObject(value) &&
    isGateMode(value.mode) &&
    typeof value.capabilities === "object" &&
    value.capabilities !== null
  );
}
