import type * as Cards from "../../model/ai-bridge/cards-import.ts";
import type { ContextCatalog, ContextPreviewRequest } from "../../model/ai-bridge/context.ts";
import type { ApplyRequest } from "../../model/ai-bridge/imports.ts";
import type { AiBridgeOverview } from "../../model/ai-bridge/overview.ts";
import type * as Prompts from "../../model/ai-bridge/prompts.ts";
import type { ContextPreview } from "../../model/ai-bridge/safe-context.ts";
import type * as Tasks from "../../model/ai-bridge/tasks-import.ts";
import type { Client, RequestOptions, RouteFamily } from "../requests.ts";
import { AiBridgeApiError } from "./api-error.ts";

const ROUTES = "/api/ai-bridge/";

const AI_BRIDGE_API: RouteFamily = {
  createError: (message, options) => new AiBridgeApiError(message, options),
  code: "AI_BRIDGE_API",
  name: "AI Bridge API",
  texts: {
    aborted: "Локальный запрос AI Bridge отменён.",
    unexpected: "Локальный AI Bridge API вернул ответ в неожиданном формате.",
    unreadable: "Локальный AI Bridge API вернул повреждённый JSON.",
  },
};

export type AiBridgeApi = ReturnType<typeof createAiBridgeApi>;

/** Aborts a request whose answer nobody waits for any more. */
interface Abortable {
  signal?: AbortSignal | undefined;
}

/** The requests of the AI bridge. One call is one request; an apply can't be called back. */
export function createAiBridgeApi(client: Client) {
  const post = <Data>(path: string, body: object, { signal }: Abortable = {}) =>
    requestAiBridge<Data>(client, `${ROUTES}${path}`, { method: "POST", body, ...(signal && { signal }) });

  return Object.freeze({
    getOverview: () => requestAiBridge<AiBridgeOverview>(client, `${ROUTES}overview`),
    getContextCatalog(domain: string, { signal }: Abortable = {}) {
      const path = `${ROUTES}context/catalog?domain=${encodeURIComponent(domain.trim())}`;
      return requestAiBridge<ContextCatalog>(client, path, signal && { signal });
    },
    createContextPreview: (payload: ContextPreviewRequest, options?: Abortable) =>
      post<ContextPreview>("context/preview", payload, options),

    createTaskPrompt: (payload: Prompts.PromptRequest<Prompts.TaskPromptSettings>, options?: Abortable) =>
      post<Prompts.PromptResult>("tasks/prompt", payload, options),
    createCardsPrompt: (payload: Prompts.PromptRequest<Prompts.CardsPromptSettings>, options?: Abortable) =>
      post<Prompts.CardsPromptResult>("cards/prompt", payload, options),

    createTaskImportPreview: (payload: Tasks.TaskImportPreviewRequest, options?: Abortable) =>
      post<Tasks.TaskImportPreview>("tasks/import/preview", payload, options),
    applyTaskImportPreview: (payload: ApplyRequest) => post<Tasks.TaskApplyResult>("tasks/import/apply", payload),

    createCardsImportPreview: (payload: Cards.CardsImportPreviewRequest, options?: Abortable) =>
      post<Cards.CardsImportPreview>("cards/import/preview", payload, options),
    updateCardsImportMapping: (payload: Cards.CardsMappingRequest, options?: Abortable) =>
      post<Cards.CardsImportPreview>("cards/import/preview/mapping", payload, options),
    applyCardsImportPreview: (payload: ApplyRequest) => post<Cards.CardsApplyResult>("cards/import/apply", payload),
  });
}

/** Nothing of these screens ever reaches another address, nor another part of the server. */
export async function requestAiBridge<Data>(client: Client, path: string, options?: RequestOptions): Promise<Data> {
  if (!path.startsWith(ROUTES)) {
    throw new AiBridgeApiError("AI Bridge API допускает только локальные относительные маршруты.", {
      code: "AI_BRIDGE_EXTERNAL_REQUEST_FORBIDDEN",
    });
  }
  return client.request<Data>(AI_BRIDGE_API, path, options);
}
