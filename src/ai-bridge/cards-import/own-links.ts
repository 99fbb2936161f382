import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { nameLinks } from "../context/link-names.ts";
import { sanitizeText } from "../context/sanitize-text.ts";
import type { PromptContextPackage } from "../prompts/prompt-contexts.ts";

export interface OwnLinks {
  /** By the names under which requests show them. */
  named: ReadonlyMap<string, LinkRecord>;
  /** Addresses that the request has shown for longer ones: without a name nobody can tell what they mean. */
  shortenedUrls: readonly string[];
}

export function collectOwnLinks({ workspaces }: DashboardConfig, promised: PromptContextPackage | null): OwnLinks {
  const named = new Map(workspaces.flatMap(({ blocks }) => blocks).flatMap((card) => [...nameLinks(card)]));
  return { named, shortenedUrls: promised?.shortenedUrls ?? [] };
}

/** The user's own text, where an assistant hands it back as it was shown: without secrets and local paths. */
export function keepOwnText(own: string, proposed: string | null, maxLength: number): string {
  const shown = sanitizeText(sanitizeText(own, { maxLength }), { maxLength });
  return shown === proposed ? own : (proposed ?? "");
}
