import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type { AdvisoryCardReference, CardsArtifacts } from "../../../model/ai-bridge/safe-context.ts";
import { checksumValue } from "../stable-json.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { selectEntries } from "./selection.ts";
import type { ContextSnapshot } from "./snapshot.ts";

type Selected = Pick<ValidatedContextRequest, "selection">;

/** What "C1", "C2" and so on of the cards' context stand for: the same cards under the same numbers. */
export function listCardReferences(
  snapshot: ContextSnapshot,
  { selection }: Selected,
  { cardUrls }: CardsArtifacts,
): Record<string, AdvisoryCardReference> {
  const cards = selectEntries(snapshot.cards, selection.cardIds, "card");
  const references = cards.map(({ raw, workspace, slotIndex }, index): [string, AdvisoryCardReference] => {
    const cardRef = `C${index + 1}`;
    const { id = "", title, icon, kind, projectMeta = null, links } = raw;
    const cardSnapshotChecksum = checksumValue({ id, title, icon, kind, projectMeta, links });
    const shownLinks = cardUrls.filter((link) => link.sourceCardRef === cardRef).map(({ clientKey }) => clientKey);
    return [
      cardRef,
      { cardId: id, workspaceId: workspace.raw.id, slot: slotIndex + 1, cardSnapshotChecksum, shownLinks },
    ];
  });
  return Object.fromEntries(references);
}

/**
 * What a request shows for longer addresses, of the selected links and in the user's own words: all documents of a service
 * may have the same.
 */
export function listShortenedUrls(snapshot: ContextSnapshot, { selection }: Selected, written: string[]): string[] {
  const links = selectEntries(snapshot.cardLinks, selection.cardLinkSelectors, "card link");
  const linked = links.filter(({ raw }) => raw.type === "url").map(({ raw }) => raw.value);
  const shortened = [...linked, ...written].flatMap((whole) => {
    const address = sanitizeHttpUrl(whole);
    if (!address.available) return [];
    const { credentialsOmitted, pathOmitted, queryOmitted, fragmentOmitted, displayUrl } = address;
    return credentialsOmitted || pathOmitted || queryOmitted || fragmentOmitted ? displayUrl : [];
  });
  return [...new Set(shortened)];
}
