/*
 * Maps the HTTP paths of the AI bridge to its services and gives their results and failures one
 * JSON envelope. Each path is registered through the inner route helper, which awaits the service,
 * answers with ok: true and data, or turns a thrown error into a public record with its status.
 * The router parses no bodies itself, so a POST body must have been read before the request
 * arrives.
 */
import { type Request, Router } from "express";
import { classifyAiBridgePublicError } from "../../model/ai-bridge/error-classification.ts";
import type { ApiErrorEnvelope, ApiSuccessEnvelope } from "../../model/api.ts";
import { createSafeErrorLog, sanitizePublicError } from "../storage/public-error.ts";
import { defaultAiBridgeCardsImportApplyService } from "./cards-import/apply.ts";
import { defaultAiBridgeCardsImportService } from "./cards-import/service.ts";
import { defaultAiBridgeContextService } from "./context/service.ts";
import { defaultAiBridgeFoundationService } from "./overview.ts";
import { defaultAiBridgePromptService } from "./prompts/service.ts";
import { defaultAiBridgeTaskImportApplyService } from "./tasks-import/apply.ts";
import { defaultAiBridgeTaskImportService } from "./tasks-import/preview.ts";

/**
 * Passed to sanitizePublicError with each caught error as the general failure of this router.
 */
const FAILURE = {
  code: "AI_BRIDGE_OPERATION_FAILED",
  message: "Не удалось выполнить локальную AI Bridge operation.",
};

/** "/api/ai-bridge". Each service asks the gate, reads the request and compares it with the data itself. */
export function createAiBridgeRouter({
  foundationService = defaultAiBridgeFoundationService,
  contextService = defaultAiBridgeContextService,
  promptService = defaultAiBridgePromptService,
  taskImportService = defaultAiBridgeTaskImportService,
  taskImportApplyService = defaultAiBridgeTaskImportApplyService,
  cardsImportService = defaultAiBridgeCardsImportService,
  cardsImportApplyService = defaultAiBridgeCardsImportApplyService,
} = {}): Router {
  // Every service has a default and so has the whole argument, so a caller can replace a single
  // service or pass nothing.
  const router = Router();

  function route(method: "get" | "post", path: string, operation: (request: Request) => unknown): void {
    router[method](path, async (request, response) => {
      try {
        // The await must stay inside the try: without it a rejected promise would slip past the
        // catch, and the envelope would hold a promise, not its value.
        const body: ApiSuccessEnvelope<unknown> = { ok: true, data: await operation(request) };
        response.json(body);
      } catch (error) {
        const { statusCode, error: record } = sanitizePublicError(error, FAILURE);
        // Client errors stay out of the log, and so does 501, though it is above 500.
        if (statusCode >= 500 && statusCode !== 501) console.error(createSafeErrorLog("ai_bridge_api", error));
        // The classification is spread last, so its members win over equally named ones of the
        // record.
        const body: ApiErrorEnvelope = { ok: false, error: { ...record, ...classifyAiBridgePublicError(record.code) } };
        response.status(statusCode).json(body);
      }
    });
  }

  route("get", "/overview", () => foundationService.getOverview());
  // Express may give a string, a list, an object or undefined here, depending on the query. The
  // value goes on as it came.
  route("get", "/context/catalog", ({ query }) => contextService.createCatalog(query.domain));
  route("post", "/context/preview", ({ body }) => contextService.createPreview(body));
  route("post", "/tasks/prompt", ({ body }) => promptService.createTaskPrompt(body));
  route("post", "/cards/prompt", ({ body }) => promptService.createCardsPrompt(body));
  route("post", "/tasks/import/preview", ({ body }) => taskImportService.createPreview(body));
  route("post", "/tasks/import/apply", ({ body }) => taskImportApplyService.applyPreview(body));
  route("post", "/cards/import/preview", ({ body }) => cardsImportService.createPreview(body));
  route("post", "/cards/import/preview/mapping", ({ body }) => cardsImportService.updateMapping(body));
  route("post", "/cards/import/apply", ({ body }) => cardsImportApplyService.applyPreview(body));
  return router;
}

export const aiBridgeRouter = createAiBridgeRouter();
