import type { RequestHandler } from "express";
import { classifyAiBridgePublicError } from "../../model/ai-bridge/error-classification.ts";
import type { ApiErrorEnvelope } from "../../model/api.ts";
import { isApiPath } from "../api-path.ts";
import { createGateErrorFromSnapshot, getRecoveryGateSnapshot, isOpenFor } from "./gate.ts";

/** What the page needs to bring the data back: it passes in every mode. */
const RECOVERY_API_ALLOWLIST = [
  { method: "GET", path: "/api/health" },
  { method: "GET", path: "/api/recovery/overview" },
  { method: "GET", path: "/api/recovery/snapshots" },
  { method: "POST", path: "/api/recovery/preview" },
  { method: "POST", path: "/api/recovery/apply" },
] as const;

/** Keeps every other API request out while the gate is closed. It stands before the body readers, so it reads no body. */
export function createRecoveryGateMiddleware({ gateSnapshotProvider = getRecoveryGateSnapshot } = {}): RequestHandler {
  return (request, response, next) => {
    if (!isApiPath(request.path) || isAllowlistedRequest(request)) {
      next();
      return;
    }
    const snapshot = gateSnapshotProvider();
    if (isOpenFor(snapshot)) {
      next();
      return;
    }
    const { code, message, statusCode } = createGateErrorFromSnapshot(snapshot);
    const { mode, primaryState, gateVersion } = snapshot;
    const refusal: ApiErrorEnvelope = {
      ok: false,
      error: {
        code,
        message,
        mode,
        primaryState,
        gateVersion,
        retryable: false,
        ...classifyAiBridgePublicError(code),
      },
    };
    response.status(statusCode).json(refusal);
  };
}

/** The comparison is exact: another spelling of the same address waits for normal mode. */
function isAllowlistedRequest(request: { method?: string; path: string }): boolean {
  const method = (request.method ?? "GET").toUpperCase();
  const read = method === "HEAD" ? "GET" : method;
  return RECOVERY_API_ALLOWLIST.some((allowed) => allowed.method === read && allowed.path === request.path);
}
