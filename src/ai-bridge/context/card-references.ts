import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type { AdvisoryCardReference } from "../../../model/ai-bridge/safe-context.ts";
import { checksumValue } from "../stable-json.ts";
import { selectEntries } from "./selection.ts";
import type { CardEntry, ContextSnapshot } from "./snapshot.ts";

/** What "C1", "C2" and so on of the cards' context stand for: the same cards under the same numbers. */
export function listCardReferences(
  snapshot: ContextSnapshot,
  { selection }: ValidatedContextRequest,
): Record<string, AdvisoryCardReference> {
  const cards = selectEntries(snapshot.cards, selection.cardIds, "card");
  return Object.fromEntries(cards.map((card, index) => [`C${index + 1}`, referTo(card)]));
}

function referTo({ raw, workspace, slotIndex }: CardEntry): AdvisoryCardReference {
  const { id = "", title, icon, kind, projectMeta = null, links } = raw;
  return {
    cardId: id,
    workspaceId: workspace.raw.id,
    slot: slotIndex + 1,
    cardSnapshotChecksum: checksumValue({ id, title, icon, kind, projectMeta, links }),
  };
}
