import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type { AdvisoryCardReference } from "../../../model/ai-bridge/safe-context.ts";
import { checksumValue } from "../stable-json.ts";
import { nameLink } from "./cards-artifacts.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { selectEntries } from "./selection.ts";
import type { CardEntry, ContextSnapshot } from "./snapshot.ts";

/** What "C1", "C2" and so on of the cards' context stand for: the same cards under the same numbers, and their links. */
export function listCardReferences(
  snapshot: ContextSnapshot,
  { selection, options }: Pick<ValidatedContextRequest, "selection" | "options">,
): Record<string, AdvisoryCardReference> {
  const cards = selectEntries(snapshot.cards, selection.cardIds, "card");
  const links = selectEntries(snapshot.cardLinks, selection.cardLinkSelectors, "card link")
    .map(({ raw, card }, index) => ({ raw, card, linkRef: nameLink(index) }))
    .filter(({ raw }) => raw.type === "url" && sanitizeHttpUrl(raw.value).available);
  return Object.fromEntries(
    cards.map((card, index) => {
      const shownLinks = links
        .filter((link) => link.card === card)
        .map(({ linkRef, raw: { label, value } }) => ({ linkRef, label, value }));
      const projectStatus = (options.includeProjectStatuses && card.raw.projectMeta?.status) || null;
      return [`C${index + 1}`, { ...referTo(card), projectStatus, shownLinks }];
    }),
  );
}

function referTo({
  raw,
  workspace,
  slotIndex,
}: CardEntry): Omit<AdvisoryCardReference, "projectStatus" | "shownLinks"> {
  const { id = "", title, icon, kind, projectMeta = null, links } = raw;
  return {
    cardId: id,
    workspaceId: workspace.raw.id,
    slot: slotIndex + 1,
    cardSnapshotChecksum: checksumValue({ id, title, icon, kind, projectMeta, links }),
    title,
    icon,
  };
}
