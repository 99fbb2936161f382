import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type { AdvisoryCardReference } from "../../../model/ai-bridge/safe-context.ts";
import { checksumValue } from "../stable-json.ts";
import { nameLinks } from "./link-names.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { selectEntries } from "./selection.ts";
import type { CardEntry, ContextSnapshot } from "./snapshot.ts";

/** What "C1", "C2" and so on of the cards' context stand for: the same cards under the same numbers. */
export function listCardReferences(
  snapshot: ContextSnapshot,
  { selection }: Pick<ValidatedContextRequest, "selection">,
): Record<string, AdvisoryCardReference> {
  const links = selectEntries(snapshot.cardLinks, selection.cardLinkSelectors, "card link").map(({ raw }) => raw);
  const isShown = (link: (typeof links)[0]) =>
    link.type === "url" && links.includes(link) && sanitizeHttpUrl(link.value).available;
  const cards = selectEntries(snapshot.cards, selection.cardIds, "card");
  return Object.fromEntries(
    cards.map((card, index) => {
      const shownLinks = [...nameLinks(card.raw)].filter(([, link]) => isShown(link)).map(([name]) => name);
      return [`C${index + 1}`, { ...referTo(card), shownLinks }];
    }),
  );
}

/** The addresses that the context shows for longer ones: all documents of a service may have the same. */
export function listShortenedUrls(
  snapshot: ContextSnapshot,
  { selection }: Pick<ValidatedContextRequest, "selection">,
): string[] {
  const links = selectEntries(snapshot.cardLinks, selection.cardLinkSelectors, "card link");
  const addresses = links.filter(({ raw }) => raw.type === "url").map(({ raw }) => sanitizeHttpUrl(raw.value));
  const shortened = addresses.flatMap((address) =>
    address.available && (address.pathOmitted || address.queryOmitted || address.fragmentOmitted)
      ? address.displayUrl
      : [],
  );
  return [...new Set(shortened)];
}

function referTo({ raw, workspace, slotIndex }: CardEntry): Omit<AdvisoryCardReference, "shownLinks"> {
  const { id = "", title, icon, kind, projectMeta = null, links } = raw;
  return {
    cardId: id,
    workspaceId: workspace.raw.id,
    slot: slotIndex + 1,
    cardSnapshotChecksum: checksumValue({ id, title, icon, kind, projectMeta, links }),
  };
}
