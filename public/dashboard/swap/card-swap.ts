import type { DashboardConfig, WorkspaceRecord } from "../../../model/dashboard.ts";
import { showNotification } from "../../ui/notifications.ts";
import { findWorkspace } from "../document.ts";
import { saveAndRender } from "../saving.ts";
import { closeCardEditors, dashboard } from "../state.ts";

export interface CardSwap {
  sourceWorkspaceId: string;
  sourceBlockIndex: number;
  targetWorkspaceId: string;
  targetBlockIndex: number;
}

/** The workspaces with whose cards one of this workspace can change places. */
export function getCardSwapTargetWorkspaces(sourceWorkspaceId: string | undefined): WorkspaceRecord[] {
  const workspaces = dashboard.currentConfig?.workspaces ?? [];
  return workspaces.filter((workspace) => workspace.archived !== true && workspace.id !== sourceWorkspaceId);
}

/** Lets two cards of different workspaces change places, whole as they are. */
export async function swapCardsBetweenWorkspaces(swap: CardSwap): Promise<void> {
  const { source, target, sourceCard, targetCard } = findCards(swap, dashboard.currentConfig);
  closeCardEditors();
  await saveAndRender(
    "Карточки обменяны",
    (draft) => {
      const found = findCards(swap, draft);
      found.source.blocks[swap.sourceBlockIndex] = found.targetCard;
      found.target.blocks[swap.targetBlockIndex] = found.sourceCard;
    },
    { drawFirst: true, undoOnFailure: true },
  );
  showNotification({
    type: "success",
    title: "Карточки обменяны",
    message: `«${sourceCard.title}» теперь в «${target.title}», а «${targetCard.title}» — в «${source.title}».`,
  });
}

function findCards(swap: CardSwap, config: DashboardConfig | null) {
  const source = findWorkspace(swap.sourceWorkspaceId, config);
  const target = findWorkspace(swap.targetWorkspaceId, config);
  if (!source || !target || source.archived || target.archived) {
    throw new Error("Один из workspace больше недоступен.");
  }
  const sourceCard = source.blocks[swap.sourceBlockIndex];
  const targetCard = target.blocks[swap.targetBlockIndex];
  if (!sourceCard || !targetCard) throw new Error("Не удалось найти выбранную карточку.");
  return { source, target, sourceCard, targetCard };
}
