import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type { AdvisoryCardReference, CardsReferenceBinding } from "../../../model/ai-bridge/safe-context.ts";
import { checksumValue } from "../stable-json.ts";
import { refuseContext } from "./context-error.ts";
import { assertBinding, selectEntries } from "./selection.ts";
import type { CardEntry, ContextSnapshot } from "./snapshot.ts";

/** What "C1", "C2" and so on of the cards' context stand for: the same cards under the same numbers. */
export function createCardReferences(
  snapshot: ContextSnapshot,
  { selection, binding }: ValidatedContextRequest,
): CardsReferenceBinding {
  assertBinding(binding, snapshot.binding);
  const { workspaceIds, cardIds } = selection;
  const code = "AI_CARDS_CONTEXT_WORKSPACE_NOT_FOUND";
  const workspaces = selectEntries(snapshot.workspaces, workspaceIds, "workspace", code);
  const cards = selectEntries(snapshot.cards, cardIds, "card", "AI_CARDS_CONTEXT_CARD_NOT_FOUND");
  for (const { workspace } of cards) {
    if (workspace.raw.archived) {
      const message = "Карточка из Archived Workspace запрещена для Prompt Context Package.";
      refuseContext("AI_CARDS_CONTEXT_WORKSPACE_ARCHIVED", message);
    }
    if (!workspaces.includes(workspace)) {
      const message = "Карточка не принадлежит выбранному Workspace.";
      refuseContext("AI_CARDS_CONTEXT_CARD_WORKSPACE_MISMATCH", message);
    }
  }
  const cardReferences = Object.fromEntries(cards.map((card, index) => [`C${index + 1}`, referTo(card)]));
  return { binding: snapshot.binding, cardReferences, referenceMapChecksum: checksumValue(cardReferences) };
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
