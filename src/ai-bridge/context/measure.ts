import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type {
  CardsSafeContext,
  ContextPreview,
  ContextWarning,
  TasksSafeContext,
} from "../../../model/ai-bridge/safe-context.ts";
import { measureJson } from "../stable-json.ts";
import { refuseContext } from "./context-error.ts";
import { addWarning } from "./warnings.ts";

const { maxArtifacts, maxContextNodes, softContextCharacters, hardContextCharacters, hardContextBytes } =
  AI_BRIDGE_CONTEXT_LIMITS;

const WORDS = {
  tasks: {
    refusals: "AI_BRIDGE_CONTEXT",
    tooManyArtifacts: "Выбранный контекст превышает общий лимит артефактов.",
    tooLarge: "Safe Context превышает жёсткий лимит. Уменьшите выбор артефактов.",
    largeCode: "AI_CONTEXT_SOFT_LIMIT_EXCEEDED",
    large: "Контекст крупный; рекомендуется уменьшить выбор перед генерацией промта.",
  },
  cards: {
    refusals: "AI_CARDS_CONTEXT",
    tooManyArtifacts: "Выбранный Cards контекст превышает общий лимит артефактов.",
    tooLarge: "Cards Safe Context превышает жёсткий лимит.",
    largeCode: "AI_CARDS_CONTEXT_SOFT_LIMIT_EXCEEDED",
    large: "Cards Safe Context крупный; рекомендуется уменьшить выбор.",
  },
};

/** The checksum and size of a document, or the refusal of one that is too large. */
export function measureContext(
  context: TasksSafeContext | CardsSafeContext,
  warnings: ContextWarning[],
): Pick<ContextPreview, "contextChecksum" | "metrics"> & { contextNodeCount: number } {
  const words = WORDS[context.domain];
  const artifactCount = Object.values(context.artifacts).reduce((count, list) => count + list.length, 0);
  if (artifactCount > maxArtifacts) {
    const details = { limit: maxArtifacts, actual: artifactCount };
    refuseContext(`${words.refusals}_ARTIFACT_LIMIT_EXCEEDED`, words.tooManyArtifacts, details);
  }
  const contextNodeCount = countContextNodes(context);
  if (context.domain === "cards" && contextNodeCount > maxContextNodes) {
    const details = { limit: maxContextNodes, actual: contextNodeCount };
    refuseContext("AI_CARDS_CONTEXT_NODE_LIMIT_EXCEEDED", "Cards Safe Context превышает лимит узлов.", details, 413);
  }
  const { characterCount, utf8Bytes, checksum } = measureJson(context);
  if (characterCount > hardContextCharacters || utf8Bytes > hardContextBytes) {
    const limits = { maxCharacters: hardContextCharacters, maxBytes: hardContextBytes };
    const details = { ...limits, actualCharacters: characterCount, actualBytes: utf8Bytes };
    refuseContext(`${words.refusals}_TOO_LARGE`, words.tooLarge, details, 413);
  }
  if (characterCount > softContextCharacters) {
    addWarning(warnings, { code: words.largeCode, field: "context", message: words.large });
  }
  const estimatedTokens = Math.ceil(characterCount / 3);
  return {
    contextChecksum: checksum,
    contextNodeCount,
    metrics: { artifactCount, characterCount, utf8Bytes, estimatedTokens, estimateScope: "context-only" },
  };
}

/** The texts, numbers, truth values and nulls of a JSON value, and the lists and objects around them. */
function countContextNodes(value: unknown): number {
  if (typeof value !== "object" || value === null) return 1;
  return Object.values(value).reduce<number>((count, inner) => count + countContextNodes(inner), 1);
}
