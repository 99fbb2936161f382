import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardsPromptResult, PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { CardsReferenceBinding, ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { isSameJson } from "../../../model/json.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import type { CardsImportConstraints } from "../answers/cards-schema.ts";
import { defaultAiBridgeContextService } from "../context/service.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { stableClone } from "../stable-json.ts";
import { composeCardsPrompt } from "./cards-prompt.ts";
import {
  createAiBridgeCardsPromptRegistryService,
  defaultAiBridgeCardsPromptRegistryService,
  type PromptContexts,
} from "./prompt-contexts.ts";
import { AiBridgePromptError, CODE_PREFIXES } from "./prompt-error.ts";
import { createPromptResult, type PromptSizeLimits } from "./prompt-result.ts";
import { type ValidatedPromptRequest, validateCardsPromptRequest, validateTaskPromptRequest } from "./request.ts";
import { composeTaskPrompt } from "./task-prompt.ts";

export interface PromptServiceOptions {
  recoveryGate?: AiBridgeGate;
  contextService?: {
    createPreview(request: ValidatedContextRequest): ContextPreview;
    createCardsReferenceBinding(request: ValidatedContextRequest): CardsReferenceBinding;
  };
  cardsPromptRegistry?: PromptContexts;
  promptLimits?: Partial<PromptSizeLimits>;
}

/** Writes the texts that the user carries to an assistant. All that stays is what the references of cards stand for. */
export function createAiBridgePromptService(options: PromptServiceOptions = {}) {
  const { recoveryGate = processGate, contextService = defaultAiBridgeContextService } = options;
  const { cardsPromptRegistry = registryBehind(options.recoveryGate) } = options;
  const limits = { ...AI_BRIDGE_PROMPT_LIMITS, ...options.promptLimits };

  /** The Safe Context as it is now, which must still be the one that the user has seen. */
  function previewAgain<Domain extends AiBridgeDomain>(
    domain: Domain,
    { contextRequest, expectedContextChecksum }: ValidatedPromptRequest<unknown>,
  ): PreviewOf<Domain> {
    const preview = contextService.createPreview(contextRequest);
    const { contextChecksum: actualContextChecksum } = preview;
    if (actualContextChecksum !== expectedContextChecksum) {
      const details = { expectedContextChecksum, actualContextChecksum };
      throw new AiBridgePromptError("AI_BRIDGE_CONTEXT_CHECKSUM_MISMATCH", CONTEXT_CHANGED[domain], details, 409);
    }
    if (isPreviewOf(preview, domain)) return preview;
    throw new AiBridgePromptError(`${CODE_PREFIXES[domain]}CONTEXT_CONTRACT_INVALID`, OTHER_CONTEXT[domain]);
  }

  /** Keeps under a token what the answer to a prompt may do, and which cards it speaks of. */
  function rememberCards(
    { contextRequest }: ValidatedPromptRequest<unknown>,
    { binding, contextChecksum, schemaChecksum, settingsChecksum, promptChecksum }: PromptResult,
    constraints: CardsImportConstraints,
  ) {
    const references = contextService.createCardsReferenceBinding(contextRequest);
    if (!isSameJson(references.binding, binding)) {
      const message = "Cards Prompt Context изменился во время формирования package.";
      throw new AiBridgePromptError("AI_BRIDGE_CONTEXT_STALE", message, null, 409);
    }
    const checksums = { contextChecksum, schemaChecksum, settingsChecksum, promptChecksum };
    return cardsPromptRegistry.create({
      registryVersion: 1,
      domain: "cards",
      ...checksums,
      constraints,
      ...references,
    });
  }

  return {
    createTaskPrompt(body: unknown): PromptResult {
      assertAiBridgeAllowed(recoveryGate, "ai_bridge_tasks_prompt", "aiBridgePrompt");
      const request = validateTaskPromptRequest(body);
      const preview = previewAgain("tasks", request);
      const composed = composeTaskPrompt(request.settings, preview.context);
      return createPromptResult({ preview, requestWarnings: request.warnings, ...composed }, limits);
    },

    createCardsPrompt(body: unknown): CardsPromptResult {
      assertAiBridgeAllowed(recoveryGate, "ai_bridge_cards_prompt", "aiBridgePrompt");
      const request = validateCardsPromptRequest(body);
      const preview = previewAgain("cards", request);
      const { constraints, ...composed } = composeCardsPrompt(request.settings, preview.context);
      const result = createPromptResult({ preview, requestWarnings: request.warnings, ...composed }, limits);
      const { token, expiresAt, payloadChecksum } = rememberCards(request, result, constraints);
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

/** A gate of its own needs a registry that asks the same one. */
function registryBehind(recoveryGate?: AiBridgeGate): PromptContexts {
  if (!recoveryGate) return defaultAiBridgeCardsPromptRegistryService;
  return createAiBridgeCardsPromptRegistryService({ recoveryGate });
}

type PreviewOf<Domain extends AiBridgeDomain> = Extract<ContextPreview, { context: { domain: Domain } }>;

function isPreviewOf<Domain extends AiBridgeDomain>(
  preview: ContextPreview,
  domain: Domain,
): preview is PreviewOf<Domain> {
  const { name, version } = CONTRACTS[domain];
  return preview.context.domain === domain && isSameJson(preview.context.targetContract, { name, version });
}

const CONTEXT_CHANGED = {
  tasks: "Safe Context изменился после Preview. Постройте новый Preview перед генерацией промта.",
  cards: "Safe Context изменился после Preview. Постройте новый Cards Preview.",
};

const OTHER_CONTEXT = {
  tasks: "Safe Context несовместим с Task Prompt Composer.",
  cards: "Safe Context несовместим с Cards and Links Prompt Composer.",
};
