/** What one may ask of a prompt for an assistant, and what one gets. */

import type { JsonObject } from "../json.ts";
import { CARD_OPERATIONS, type CardOperation } from "./cards-import.ts";
import type { ContextWarning } from "./context.ts";
import type { TargetContract } from "./contracts.ts";
import type { CardsContextPreview, ContextBinding } from "./safe-context.ts";
import type { AI_BRIDGE_PROMPT_VERSION, AiBridgeDomain } from "./vocabulary.ts";

export const DETAIL_LEVELS = ["concise", "balanced", "detailed"] as const;
export const DECOMPOSITION_MODES = ["none", "when-helpful", "always"] as const;
export const LANGUAGES = ["same-as-goal", "ru", "en"] as const;
export const DATE_MODES = ["none", "when-helpful", "planned"] as const;

export type DetailLevel = (typeof DETAIL_LEVELS)[number];
export type DecompositionMode = (typeof DECOMPOSITION_MODES)[number];
export type PromptLanguage = (typeof LANGUAGES)[number];
export type DateMode = (typeof DATE_MODES)[number];

/** Unless a request names others. */
export const DEFAULT_CARD_OPERATIONS: readonly CardOperation[] = CARD_OPERATIONS.filter(
  (operation) => operation !== "propose_empty_card",
);

/** The other operations refer to a card that exists. */
export function concernsNewCard(operation: CardOperation): boolean {
  return operation === "propose_new_card" || operation === "propose_empty_card";
}

export interface PromptMetrics {
  /** What the user selected. */
  artifactCount: number;
  /** Only of cards: the JSON values of the Safe Context. */
  contextNodeCount?: number;
  contextCharacterCount: number;
  promptCharacterCount: number;
  utf8Bytes: number;
  estimatedTokens: number;
  estimateScope: "full-prompt";
}

/** `POST /api/ai-bridge/tasks/prompt`. */
export interface PromptResult {
  promptVersion: typeof AI_BRIDGE_PROMPT_VERSION;
  domain: AiBridgeDomain;
  targetContract: TargetContract;
  binding: ContextBinding;
  contextChecksum: string;
  settingsChecksum: string;
  schemaChecksum: string;
  promptChecksum: string;
  prompt: string;
  jsonSchema: JsonObject;
  jsonSchemaText: string;
  metrics: PromptMetrics;
  warnings: ContextWarning[];
  /** The prompt is so large that an assistant may not take it. */
  softLimitExceeded: boolean;
}

/** `POST /api/ai-bridge/cards/prompt`. */
export interface CardsPromptResult extends PromptResult {
  /** Lets the import find out which cards the prompt's references stand for. */
  promptContextToken: string;
  promptContextExpiresAt: string;
  promptContextPackageChecksum: string;
  selectedWorkspaces: CardsContextPreview["selectedWorkspaces"];
  selectedCards: CardsContextPreview["selectedCards"];
  includedLinkCount: number;
  omittedUnsafeValueCount: number;
}
