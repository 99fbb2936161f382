import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { sanitizeText } from "../context/sanitize-text.ts";
import { normalizeExistingUrl } from "./link-view.ts";

/** A link of the user, with what an assistant that hands it back makes of it. */
export interface OwnLink {
  stored: LinkRecord;
  title: string;
  /** The short form of the address; null where none is shown. */
  comparisonKey: string | null;
}

/** By the short form, which several links can share: all documents of one service, or all videos. */
export type OwnLinks = ReadonlyMap<string | null, readonly OwnLink[]>;

export function collectOwnLinks({ workspaces }: DashboardConfig): OwnLinks {
  const ownLinks = new Map<string | null, OwnLink[]>();
  for (const link of workspaces.flatMap(({ blocks }) => blocks.flatMap(({ links }) => links)).map(recogniseLink)) {
    const others = ownLinks.get(link.comparisonKey);
    if (others) others.push(link);
    else ownLinks.set(link.comparisonKey, [link]);
  }
  return ownLinks;
}

export function recogniseLink(stored: LinkRecord): OwnLink {
  const title = handBack(stored.label, AI_BRIDGE_CARDS_IMPORT_LIMITS.maxLinkTitleLength);
  return { stored, title, comparisonKey: normalizeExistingUrl(stored) };
}

/** An assistant only sees texts without secrets and local paths. What it hands back is cleaned a second time. */
export function handBack(text: string, maxLength: number): string {
  return sanitizeText(sanitizeText(text, { maxLength }), { maxLength });
}
