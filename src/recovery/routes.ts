import { type Request, type RequestHandler, Router } from "express";
import type { ApiErrorEnvelope, ApiSuccessEnvelope } from "../../model/api.ts";
import { isPlainObject } from "../../model/json.ts";
import { createSafeErrorLog, sanitizePublicError } from "../storage/public-error.ts";
import { createRecoveryService, type RecoveryService } from "./service.ts";

/** "/api/recovery". These four pass the gate in every mode; the service itself asks it where it must. */
export function createRecoveryRouter({
  service = createRecoveryService(),
}: {
  service?: RecoveryService;
} = {}): Router {
  const router = Router();
  router.get(
    "/overview",
    answer(() => service.getOverview(), "RECOVERY_OVERVIEW_FAILED", "Не удалось получить состояние Recovery."),
  );
  router.get(
    "/snapshots",
    answer(() => service.getCatalog(), "RECOVERY_CATALOG_FAILED", "Не удалось получить каталог recovery sources."),
  );
  router.post(
    "/preview",
    answer(
      ({ body }) => {
        const { sourceId, legacyOptions } = isPlainObject(body) ? body : {};
        return service.preview(sourceId, { legacyOptions });
      },
      "RECOVERY_PREVIEW_FAILED",
      "Не удалось подготовить recovery preview.",
    ),
  );
  router.post(
    "/apply",
    answer(
      // Express gives no body for a request that is not JSON.
      ({ body = {} }) => service.apply(body),
      "RECOVERY_APPLY_FAILED",
      "Не удалось применить unified recovery source.",
    ),
  );
  return router;
}

export const recoveryRouter = createRecoveryRouter();

function answer(operation: (request: Request) => Promise<unknown>, code: string, message: string): RequestHandler {
  return async (request, response) => {
    try {
      const body: ApiSuccessEnvelope<unknown> = { ok: true, data: await operation(request) };
      response.json(body);
    } catch (error) {
      const { statusCode, error: record } = sanitizePublicError(error, { code, message });
      if (statusCode >= 500) console.error(createSafeErrorLog("recovery_api", error));
      const body: ApiErrorEnvelope = { ok: false, error: { ...record } };
      response.status(statusCode).json(body);
    }
  };
}
