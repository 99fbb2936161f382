/**
 * What ties an assistant's answer to the prompt that was made for it: with its token the server knows which cards the
 * answer speaks of. It lives as long as the window.
 */

import type { CardsPromptResult } from "../../../model/ai-bridge/prompts.ts";
import { isPlainObject } from "../../../model/json.ts";
import { readMoment } from "../../ui/date-time.ts";

const STORAGE_KEY = "tamselQuillet.aiBridge.cardsPromptContext.v1";

export interface PromptContext {
  token: string;
  expiresAt: string;
}

export function storePromptContext(result: CardsPromptResult): void {
  const { promptContextToken: token, promptContextExpiresAt: expiresAt } = result;
  const context = { token, expiresAt, packageChecksum: result.promptContextPackageChecksum };
  try {
    sessionStorage.setItem(STORAGE_KEY, JSON.stringify(context));
  } catch {
    // Without it the import can still take new cards.
  }
}

/** Forgets what has expired. */
export function readPromptContext(): PromptContext | "expired" | null {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? "null");
    if (!isPlainObject(stored) || typeof stored.token !== "string" || typeof stored.expiresAt !== "string") return null;
    const { token, expiresAt } = stored;
    if (!token || !expiresAt) return null;
    if ((readMoment(expiresAt) ?? 0) > Date.now()) return { token, expiresAt };
    forgetPromptContext();
    return "expired";
  } catch {
    return null;
  }
}

export function forgetPromptContext(): void {
  try {
    sessionStorage.removeItem(STORAGE_KEY);
  } catch {
    // Then nothing was kept either.
  }
}
