import type { DashboardConfig, WorkspaceRecord } from "../../../model/dashboard.ts";
import { showNotification } from "../../ui/notifications.ts";
import { findCardPlace, getOpenWorkspaces } from "../document.ts";
import { saveAndRender } from "../saving.ts";
import { dashboard } from "../state.ts";

/** The workspaces with whose cards one of this workspace can change places. */
export function getCardSwapTargetWorkspaces(sourceWorkspaceId: string | undefined): WorkspaceRecord[] {
  return getOpenWorkspaces().filter(({ id }) => id !== sourceWorkspaceId);
}

/** Lets two cards of different workspaces change places, whole as they are. */
export async function swapCardsBetweenWorkspaces(sourceCardId: string, targetCardId: string): Promise<void> {
  const { source, target } = findCards(sourceCardId, targetCardId, dashboard.currentConfig);
  await saveAndRender("Карточки обменяны", (draft) => {
    const found = findCards(sourceCardId, targetCardId, draft);
    if (found.source.workspace.id === target.workspace.id) return; // done by a save whose answer was lost
    found.source.workspace.blocks[found.source.index] = found.target.card;
    found.target.workspace.blocks[found.target.index] = found.source.card;
  });
  showNotification({
    type: "success",
    title: "Карточки обменяны",
    message: `«${source.card.title}» теперь в «${target.workspace.title}», а «${target.card.title}» — в «${source.workspace.title}».`,
  });
}

function findCards(sourceCardId: string, targetCardId: string, config: DashboardConfig | null) {
  const source = findCardPlace(sourceCardId, config);
  const target = findCardPlace(targetCardId, config);
  if (!source || !target) throw new Error("Не удалось найти выбранную карточку.");
  if (source.workspace.archived || target.workspace.archived) {
    throw new Error("Один из workspace больше недоступен.");
  }
  return { source, target };
}
