import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { CodedError } from "../../../model/coded-error.ts";

/** Begins the codes of all refusals that concern one kind of prompt. */
export const CODE_PREFIXES: Record<AiBridgeDomain, string> = { tasks: "AI_TASK_PROMPT_", cards: "AI_CARDS_PROMPT_" };

/** What a request for a prompt is refused with before any data are read. */
export class AiBridgePromptValidationError extends CodedError {
  static override readonly statusCode = 400;
}

/** A prompt that the present data don't allow. */
export class AiBridgePromptError extends CodedError {
  static override readonly statusCode = 422;
}
