import { type Request, Router } from "express";
import type { ApiErrorEnvelope, ApiSuccessEnvelope } from "../../model/api.ts";
import { createSafeErrorLog, sanitizePublicError } from "../storage/public-error.ts";
import { createRecoveryService, type RecoveryService } from "./service.ts";

/** "/api/recovery". These four pass the gate in every mode; the service itself asks it where it must. */
export function createRecoveryRouter({
  service = createRecoveryService(),
}: {
  service?: RecoveryService;
} = {}): Router {
  const router = Router();

  function route(
    method: "get" | "post",
    path: string,
    operation: (request: Request) => Promise<unknown>,
    failure: { code: string; message: string },
  ): void {
    router[method](path, async (request, response) => {
      try {
        const body: ApiSuccessEnvelope<unknown> = { ok: true, data: await operation(request) };
        response.json(body);
      } catch (error) {
        const { statusCode, error: record } = sanitizePublicError(error, failure);
        if (statusCode >= 500) console.error(createSafeErrorLog("recovery_api", error));
        const body: ApiErrorEnvelope = { ok: false, error: { ...record } };
        response.status(statusCode).json(body);
      }
    });
  }

  route("get", "/overview", () => service.getOverview(), {
    code: "RECOVERY_OVERVIEW_FAILED",
    message: "Не удалось получить состояние Recovery.",
  });
  route("get", "/snapshots", () => service.getCatalog(), {
    code: "RECOVERY_CATALOG_FAILED",
    message: "Не удалось получить каталог recovery sources.",
  });
  route("post", "/preview", ({ body = {} }) => service.preview(body.sourceId, { legacyOptions: body.legacyOptions }), {
    code: "RECOVERY_PREVIEW_FAILED",
    message: "Не удалось подготовить recovery preview.",
  });
  route("post", "/apply", ({ body = {} }) => service.apply(body), {
    code: "RECOVERY_APPLY_FAILED",
    message: "Не удалось применить unified recovery source.",
  });
  return router;
}

export const recoveryRouter = createRecoveryRouter();
