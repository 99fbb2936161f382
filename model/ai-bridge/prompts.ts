/** What one may ask of a prompt for an assistant. */

import { CARD_OPERATIONS, type CardOperation } from "./cards-import.ts";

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
