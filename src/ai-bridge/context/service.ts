import type { ContextCatalog } from "../../../model/ai-bridge/context.ts";
import type { CardsReferenceBinding, ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import { readTasksContext } from "../../tasks/store.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { createCardReferences } from "./card-references.ts";
import { createCatalog } from "./catalog.ts";
import { refuseContext } from "./context-error.ts";
import { createCardsPreview, createTasksPreview } from "./preview.ts";
import { normalizeDomain, validateContextPreviewRequest } from "./request.ts";
import { assertBinding } from "./selection.ts";
import { createSnapshot } from "./snapshot.ts";

export interface ContextServiceOptions {
  recoveryGate?: AiBridgeGate;
  contextProvider?: typeof readTasksContext;
}

/** What may be selected for an assistant, and what it would be told of a selection. Every answer reads the files anew. */
export function createAiBridgeContextService({
  recoveryGate = processGate,
  contextProvider = readTasksContext,
}: ContextServiceOptions = {}) {
  const assertAllowed = (step: string) => assertAiBridgeAllowed(recoveryGate, `ai_bridge_${step}`, "aiBridgePrompt");
  const readSnapshot = () => createSnapshot(contextProvider());

  return Object.freeze({
    /** For the server alone: the real cards behind the references of a prompt. */
    createCardsReferenceBinding(body: unknown): CardsReferenceBinding {
      assertAllowed("cards_prompt_reference_binding");
      const request = validateContextPreviewRequest(body);
      if (request.domain !== "cards") {
        const message = "Reference binding доступен только для Cards Safe Context.";
        refuseContext("AI_CARDS_PROMPT_CONTEXT_CONTRACT_INVALID", message);
      }
      return createCardReferences(readSnapshot(), request);
    },

    createCatalog(domain: unknown): ContextCatalog {
      assertAllowed("context_catalog");
      return createCatalog(normalizeDomain(domain), readSnapshot());
    },

    createPreview(body: unknown): ContextPreview {
      assertAllowed("context_preview");
      const request = validateContextPreviewRequest(body);
      const snapshot = readSnapshot();
      assertBinding(request.binding, snapshot.binding);
      return request.domain === "tasks" ? createTasksPreview(snapshot, request) : createCardsPreview(snapshot, request);
    },
  });
}

export const defaultAiBridgeContextService = createAiBridgeContextService();
