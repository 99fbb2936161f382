import type { ContextCatalog } from "../../../model/ai-bridge/context.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import { readTasksContext } from "../../tasks/store.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { createCatalog } from "./catalog.ts";
import { createCardsPreview, createTasksPreview } from "./preview.ts";
import { normalizeDomain, validateContextPreviewRequest } from "./request.ts";
import { createSnapshot, openSnapshot } from "./snapshot.ts";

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

  return Object.freeze({
    createCatalog(domain: unknown): ContextCatalog {
      assertAllowed("context_catalog");
      return createCatalog(normalizeDomain(domain), createSnapshot(contextProvider()));
    },

    createPreview(body: unknown): ContextPreview {
      assertAllowed("context_preview");
      const request = validateContextPreviewRequest(body);
      const snapshot = openSnapshot(contextProvider(), request);
      return request.domain === "tasks" ? createTasksPreview(snapshot, request) : createCardsPreview(snapshot, request);
    },
  });
}

export const defaultAiBridgeContextService = createAiBridgeContextService();
