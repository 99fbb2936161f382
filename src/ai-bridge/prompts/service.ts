import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardsPromptResult, PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { stableClone } from "../../../model/json.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import { readTasksContext } from "../../tasks/store.ts";
import { checksumDashboard } from "../binding.ts";
import { listCardReferences, listShortenedUrls } from "../context/card-references.ts";
import { createCardsPreview, createTasksPreview } from "../context/preview.ts";
import { openSnapshot } from "../context/selection.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { checksumValue } from "../stable-json.ts";
import { composeCardsPrompt } from "./cards-prompt.ts";
import {
  defaultAiBridgeCardsPromptRegistryService,
  type PromptContextPackage,
  type PromptContexts,
} from "./prompt-contexts.ts";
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

  /** Keeps under a token what the answer to a prompt may do, and which cards it speaks of. */
  function remember(
    { binding, contextChecksum, schemaChecksum, settingsChecksum, promptChecksum }: PromptResult,
    promised: Pick<PromptContextPackage, "dashboardChecksum" | "constraints" | "cardReferences" | "shortenedUrls">,
  ) {
    return cardsPromptRegistry.create({
      registryVersion: 1,
      domain: "cards",
      ...{ binding, contextChecksum, schemaChecksum, settingsChecksum, promptChecksum },
      ...promised,
      referenceMapChecksum: checksumValue(promised.cardReferences),
    });
  }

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
      const { token, expiresAt, payloadChecksum } = remember(result, {
        dashboardChecksum: checksumDashboard(snapshot.config),
        constraints,
        cardReferences: listCardReferences(snapshot, contextRequest, preview.context.artifacts),
        shortenedUrls: listShortenedUrls(snapshot, contextRequest, addresses),
      });
      const { prompt, jsonSchema, jsonSchemaText, metrics, warnings, softLimitExceeded, ...identity } = result;
      return {
        ...identity,
        promptContextToken: token,
        promptContextExpiresAt: expiresAt,
        promptContextPackageChecksum: payloadChecksum,
        prompt,
        jsonSchema,
        jsonSchemaText,
        selectedWorkspaces: stableClone(preview.selectedWorkspaces),
        selectedCards: stableClone(preview.selectedCards),
        includedLinkCount: preview.includedLinkCount,
        omittedUnsafeValueCount: preview.omittedUnsafeValueCount,
        metrics,
        warnings,
        softLimitExceeded,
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
