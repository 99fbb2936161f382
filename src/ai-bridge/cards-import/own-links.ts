import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { AdvisoryCardReference } from "../../../model/ai-bridge/safe-context.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { sanitizeImportedText, sanitizeText } from "../context/sanitize-text.ts";
import { normalizeExistingUrl } from "./link-view.ts";

/** The cards that a request has shown, by "C1", "C2" and so on; null when nobody knows the request of an answer. */
export type ShownCards = Record<string, AdvisoryCardReference> | null;

/** A link of the user that an assistant may hand back. */
export interface OwnLink {
  /** As the dashboard holds it; one that has gone since is as it was shown. */
  stored: LinkRecord;
  /** Where it is now; null when it has gone. */
  card: CardRecord | null;
  /** Its name in the request. */
  linkRef: string | null;
  /** Its title and address as the assistant was shown them. */
  title: string;
  shortUrl: string;
  /** False where something of the title was hidden. */
  isShownWhole: boolean;
}

/** By the short address, which several links can share: all documents of one service, or all videos. */
export type OwnLinks = ReadonlyMap<string, readonly OwnLink[]>;

/** The links that were shown, wherever they are now. Without the request it may have been any of them. */
export function collectOwnLinks({ workspaces }: DashboardConfig, shownCards: ShownCards): OwnLinks {
  const ownLinks = new Map<string, OwnLink[]>();
  const add = (shown: LinkRecord, place: Pick<OwnLink, "stored" | "card" | "linkRef">) => {
    const shortUrl = normalizeExistingUrl(shown);
    if (shortUrl === null) return;
    const lookalikes = ownLinks.get(shortUrl) ?? [];
    const title = handBack(shown.label, AI_BRIDGE_CARDS_IMPORT_LIMITS.maxLinkTitleLength);
    lookalikes.push({ ...place, title, shortUrl, isShownWhole: title === shown.label });
    ownLinks.set(shortUrl, lookalikes);
  };
  const cards = workspaces.flatMap(({ blocks }) => blocks);
  const places = cards.flatMap((card) => card.links.map((stored) => ({ stored, card })));
  if (!shownCards) for (const place of places) add(place.stored, { ...place, linkRef: null });
  for (const { cardId, shownLinks } of Object.values(shownCards ?? {})) {
    for (const { linkRef, label, value } of shownLinks) {
      const present = places.filter(({ stored }) => stored.type === "url" && stored.value === value);
      const atHome = present.filter(({ card }) => card.id === cardId);
      const place = atHome.find(({ stored }) => stored.label === label) ?? atHome[0] ?? present[0];
      if (place) places.splice(places.indexOf(place), 1);
      const shown = { label, type: "url", value };
      add(shown, { stored: shown, card: null, ...place, linkRef });
    }
  }
  return ownLinks;
}

/** An assistant only sees texts without secrets and local paths. What it hands back is cleaned a second time. */
export function handBack(text: string, maxLength: number): string {
  return sanitizeImportedText(sanitizeText(text, { maxLength }), { maxLength });
}
