import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardsPromptResult, PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import { readTasksContext } from "../../tasks/store.ts";
import { checksumDashboard } from "../binding.ts";
import { listCardReferences, listShortenedUrls } from "../context/card-references.ts";
import { createCardsPreview, createTasksPreview } from "../context/preview.ts";
import { openSnapshot } from "../context/snapshot.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { checksumValue } from "../stable-json.ts";
import { composeCardsPrompt } from "./cards-prompt.ts";
import { defaultAiBridgeCardsPromptRegistryService, type PromptContexts } from "./prompt-contexts.ts";
import { AiBridgePromptError } from "./prompt-error.ts";
import { createPromptResult, type PromptSizeLimits } from "./prompt-result.ts";
import { type ValidatedPromptRequest, validateCardsPromptRequest, validateTaskPromptRequest } from "./request.ts";
import { composeTaskPrompt } from "./task-prompt.ts";

export interface PromptServiceOptions {
  recoveryGate?: AiBridgeGate;
  contextProvider?: typeof readTasksContext;
  cardsPromptRegistry?: PromptContexts;
  promptLimits?: Partial<PromptSizeLimits>;
}

/** Writes the texts that the user carries to an assistant. All that stays is what the references of cards stand for. */
export function createAiBridgePromptService({
  recoveryGate = processGate,
  contextProvider = readTasksContext,
  cardsPromptRegistry = defaultAiBridgeCardsPromptRegistryService,
  promptLimits,
}: PromptServiceOptions = {}) {
  const limits = { ...AI_BRIDGE_PROMPT_LIMITS, ...promptLimits };

  return {
    createTaskPrompt(body: unknown): PromptResult {
      assertAiBridgeAllowed(recoveryGate, "ai_bridge_tasks_prompt", "aiBridgePrompt");
      const request = validateTaskPromptRequest(body);
      const { contextRequest, settings, warnings: requestWarnings } = request;
      const preview = createTasksPreview(openSnapshot(contextProvider(), contextRequest), contextRequest);
      assertSeen(preview, request);
      return createPromptResult({ preview, requestWarnings, ...composeTaskPrompt(settings, preview.context) }, limits);
    },

    createCardsPrompt(body: unknown): CardsPromptResult {
      assertAiBridgeAllowed(recoveryGate, "ai_bridge_cards_prompt", "aiBridgePrompt");
      const request = validateCardsPromptRequest(body);
      const { contextRequest, settings, warnings: requestWarnings, addresses } = request;
      const snapshot = openSnapshot(contextProvider(), contextRequest);
      const preview = createCardsPreview(snapshot, contextRequest);
      assertSeen(preview, request);
      const { constraints, ...composed } = composeCardsPrompt(settings, preview.context);
      const result = createPromptResult({ preview, requestWarnings, ...composed }, limits);
      const { binding, contextChecksum, schemaChecksum, settingsChecksum, promptChecksum } = result;
      const cardReferences = listCardReferences(snapshot, contextRequest, preview.context.artifacts);
      // What the answer may do, and which cards it speaks of.
      const { token, expiresAt, payloadChecksum } = cardsPromptRegistry.create({
        registryVersion: 1,
        domain: "cards",
        binding,
        dashboardChecksum: checksumDashboard(snapshot.config),
        contextChecksum,
        schemaChecksum,
        settingsChecksum,
        promptChecksum,
        constraints,
        cardReferences,
        referenceMapChecksum: checksumValue(cardReferences),
        shortenedUrls: listShortenedUrls(snapshot, contextRequest, addresses),
      });
      const { selectedWorkspaces, selectedCards, includedLinkCount, omittedUnsafeValueCount } = preview;
      return {
        ...result,
        promptContextToken: token,
        promptContextExpiresAt: expiresAt,
        promptContextPackageChecksum: payloadChecksum,
        selectedWorkspaces,
        selectedCards,
        includedLinkCount,
        omittedUnsafeValueCount,
      };
    },
  };
}

export const defaultAiBridgePromptService = createAiBridgePromptService();

/** The Safe Context must still be the one that the user has seen. */
function assertSeen(
  { context, contextChecksum: actualContextChecksum }: ContextPreview,
  { expectedContextChecksum }: ValidatedPromptRequest<unknown>,
): void {
  if (actualContextChecksum === expectedContextChecksum) return;
  const details = { expectedContextChecksum, actualContextChecksum };
  throw new AiBridgePromptError("AI_BRIDGE_CONTEXT_CHECKSUM_MISMATCH", CONTEXT_CHANGED[context.domain], details, 409);
}

const CONTEXT_CHANGED = {
  tasks: "Safe Context изменился после Preview. Постройте новый Preview перед генерацией промта.",
  cards: "Safe Context изменился после Preview. Постройте новый Cards Preview.",
};
