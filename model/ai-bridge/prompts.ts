/** What one may ask of a prompt for an assistant, and what one gets. */

import type { JsonObject } from "../json.ts";
import { CARD_OPERATIONS, type CardOperation } from "./cards-import.ts";
import type { ContextPreviewRequest } from "./context.ts";
import type { TargetContract } from "./contracts.ts";
import type { CardsContextPreview, ContextBinding, ContextWarning } from "./safe-context.ts";
import type { AI_BRIDGE_PROMPT_VERSION, AiBridgeDomain } from "./vocabulary.ts";

export const DETAIL_LEVELS = ["concise", "balanced", "detailed"] as const;
export const DECOMPOSITION_MODES = ["none", "when-helpful", "always"] as const;
export const LANGUAGES = ["same-as-goal", "ru", "en"] as const;
export const DATE_MODES = ["none", "when-helpful", "planned"] as const;

export type DateMode = (typeof DATE_MODES)[number];

/** Unless a request names others. */
export const DEFAULT_CARD_OPERATIONS: readonly CardOperation[] = CARD_OPERATIONS.filter(
  (operation) => operation !== "propose_empty_card",
);

/** The other operations refer to a card that exists. */
export function concernsNewCard(operation: CardOperation): boolean {
  return operation === "propose_new_card" || operation === "propose_empty_card";
}

export interface PromptRequest<Settings> {
  contextRequest: ContextPreviewRequest;
  /** The `contextChecksum` of the preview that the user has seen. */
  expectedContextChecksum: string;
  settings: Settings;
}

/** What the user wishes of a prompt for tasks. A setting that is left out has its usual value. */
export interface TaskPromptSettings {
  goal: string;
  maxTasks?: number;
  detailLevel?: (typeof DETAIL_LEVELS)[number];
  decomposition?: (typeof DECOMPOSITION_MODES)[number];
  includeAcceptanceCriteria?: boolean;
  language?: (typeof LANGUAGES)[number];
  useSelectedProjects?: boolean;
  /** Unless some are named, all that new tasks may have. */
  allowedStatusRefs?: string[];
  defaultStatusRef?: string;
  /** Unless some are named, all. */
  allowedPriorities?: string[];
  defaultPriority?: string;
  /** Usually dates are given where they help, if the workflow has any. */
  dateMode?: DateMode;
  /** The day from which the assistant counts. */
  dateReference?: string | null;
  additionalGuidance?: string;
}

/** The same for cards. */
export interface CardsPromptSettings {
  goal: string;
  maxCards?: number;
  maxLinksPerCard?: number;
  allowedOperations?: CardOperation[];
  /** "propose_empty_card" needs it. */
  allowEmptyCardProposal?: boolean;
  additionalGuidance?: string;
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
