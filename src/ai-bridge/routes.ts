import { type Request, Router } from "express";
import { classifyAiBridgePublicError } from "../../model/ai-bridge/error-classification.ts";
import type { ApiErrorEnvelope, ApiSuccessEnvelope } from "../../model/api.ts";
import { createSafeErrorLog, sanitizePublicError } from "../storage/public-error.ts";
import { defaultAiBridgeCardsImportApplyService } from "./cards-import/apply.ts";
import { defaultAiBridgeCardsImportService } from "./cards-import/service.ts";
import { defaultAiBridgeContextService } from "./context/service.ts";
import { getOverview } from "./overview.ts";
import { defaultAiBridgePromptService } from "./prompts/service.ts";
import { defaultAiBridgeTaskImportApplyService } from "./tasks-import/apply.ts";
import { defaultAiBridgeTaskImportService } from "./tasks-import/preview.ts";

const FAILURE = {
  code: "AI_BRIDGE_OPERATION_FAILED",
  message: "Не удалось выполнить локальную AI Bridge operation.",
};

/** "/api/ai-bridge". Each service asks the gate, reads the request and compares it with the data itself. */
export function createAiBridgeRouter({ readOverview = getOverview } = {}): Router {
  const router = Router();

  function route(method: "get" | "post", path: string, operation: (request: Request) => unknown): void {
    router[method](path, async (request, response) => {
      try {
        const body: ApiSuccessEnvelope<unknown> = { ok: true, data: await operation(request) };
        response.json(body);
      } catch (error) {
        const { statusCode, error: record } = sanitizePublicError(error, FAILURE);
        if (statusCode >= 500 && statusCode !== 501) console.error(createSafeErrorLog("ai_bridge_api", error));
        const body: ApiErrorEnvelope = { ok: false, error: { ...record, ...classifyAiBridgePublicError(record.code) } };
        response.status(statusCode).json(body);
      }
    });
  }

  route("get", "/overview", () => readOverview());
  route("get", "/context/catalog", ({ query }) => defaultAiBridgeContextService.createCatalog(query.domain));
  route("post", "/context/preview", ({ body }) => defaultAiBridgeContextService.createPreview(body));
  route("post", "/tasks/prompt", ({ body }) => defaultAiBridgePromptService.createTaskPrompt(body));
  route("post", "/cards/prompt", ({ body }) => defaultAiBridgePromptService.createCardsPrompt(body));
  route("post", "/tasks/import/preview", ({ body }) => defaultAiBridgeTaskImportService.createPreview(body));
  route("post", "/tasks/import/apply", ({ body }) => defaultAiBridgeTaskImportApplyService.applyPreview(body));
  route("post", "/cards/import/preview", ({ body }) => defaultAiBridgeCardsImportService.createPreview(body));
  route("post", "/cards/import/preview/mapping", ({ body }) => defaultAiBridgeCardsImportService.updateMapping(body));
  route("post", "/cards/import/apply", ({ body }) => defaultAiBridgeCardsImportApplyService.applyPreview(body));
  return router;
}

export const aiBridgeRouter = createAiBridgeRouter();
