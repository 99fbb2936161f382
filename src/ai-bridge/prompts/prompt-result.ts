import type { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { ContextPreview, ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import { AI_BRIDGE_PROMPT_VERSION } from "../../../model/ai-bridge/vocabulary.ts";
import type { JsonObject } from "../../../model/json.ts";
import { checksumText } from "../../storage/checksum.ts";
import { addWarning } from "../context/warnings.ts";
import { checksumValue } from "../stable-json.ts";
import { AiBridgePromptError, CODE_PREFIXES } from "./prompt-error.ts";

export type PromptSizeLimits = Pick<
  typeof AI_BRIDGE_PROMPT_LIMITS,
  "softPromptCharacters" | "hardPromptCharacters" | "hardPromptBytes"
>;

export interface ComposedPrompt {
  preview: ContextPreview;
  /** What was cleaned from the user's own words. */
  requestWarnings: ContextWarning[];
  generation: object;
  jsonSchema: JsonObject;
  jsonSchemaText: string;
  prompt: string;
}

/** Measures a prompt and names its parts by their checksums. A prompt that no assistant would take is refused. */
export function createPromptResult(
  { preview, requestWarnings, generation, jsonSchema, jsonSchemaText, prompt }: ComposedPrompt,
  limits: PromptSizeLimits,
): PromptResult {
  const { context, binding, contextChecksum, metrics } = preview;
  const { domain, targetContract } = context;
  const promptCharacterCount = prompt.length;
  const utf8Bytes = Buffer.byteLength(prompt);
  const { hardPromptCharacters: maxCharacters, hardPromptBytes: maxBytes } = limits;
  if (promptCharacterCount > maxCharacters || utf8Bytes > maxBytes) {
    const details = { maxCharacters, actualCharacters: promptCharacterCount, maxBytes, actualBytes: utf8Bytes };
    throw new AiBridgePromptError(`${CODE_PREFIXES[domain]}TOO_LARGE`, TOO_LARGE[domain], details, 413);
  }
  const warnings = [...preview.warnings, ...requestWarnings];
  const softLimitExceeded = promptCharacterCount > limits.softPromptCharacters;
  if (softLimitExceeded) {
    const code = `${CODE_PREFIXES[domain]}SOFT_LIMIT_EXCEEDED`;
    addWarning(warnings, { code, field: "prompt", message: LARGE[domain] });
  }
  return {
    promptVersion: AI_BRIDGE_PROMPT_VERSION,
    domain,
    targetContract,
    binding,
    contextChecksum,
    settingsChecksum: checksumValue(generation),
    schemaChecksum: checksumValue(jsonSchema),
    promptChecksum: checksumText(prompt),
    prompt,
    jsonSchema,
    jsonSchemaText,
    metrics: {
      artifactCount: metrics.artifactCount,
      ...("contextNodeCount" in metrics && { contextNodeCount: metrics.contextNodeCount }),
      contextCharacterCount: metrics.characterCount,
      promptCharacterCount,
      utf8Bytes,
      estimatedTokens: Math.ceil(promptCharacterCount / 3),
      estimateScope: "full-prompt",
    },
    warnings,
    softLimitExceeded,
  };
}

const TOO_LARGE = {
  tasks:
    "Итоговый Task Prompt превышает жёсткий лимит. " +
    "Уменьшите выбранный Safe Context или сократите цель и дополнительные пожелания.",
  cards: "Итоговый Cards Prompt превышает жёсткий лимит.",
};

const LARGE = {
  tasks: "Промт крупный; перед копированием рекомендуется уменьшить Safe Context.",
  cards: "Промт крупный; рекомендуется уменьшить Cards Safe Context.",
};
