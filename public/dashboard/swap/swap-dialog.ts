import { createButton, createIconButton, createSmallButton, lockButton } from "../../ui/buttons.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { keepPlace } from "../../ui/keep-place.ts";
import { openModal } from "../../ui/modal.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { closeQuestion } from "../../ui/question.ts";
import { findWorkspace, getActiveWorkspace } from "../document.ts";
import { dashboard } from "../state.ts";
import { getCardSwapTargetWorkspaces, swapCardsBetweenWorkspaces } from "./card-swap.ts";
import { createSwapPanels } from "./swap-panels.ts";

/** The button of a card that opens the dialog; without another workspace there is nothing to swap with. */
export function createCardSwapButton(blockIndex: number): HTMLButtonElement {
  const button = createIconButton("⇄", "Обменять карточку с другим workspace", "card-swap-button");
  button.setAttribute("aria-haspopup", "dialog");
  if (getCardSwapTargetWorkspaces(getActiveWorkspace()?.id).length === 0) {
    lockButton(button, "Создай или восстанови другой workspace для обмена");
    button.setAttribute("aria-label", "Обмен недоступен: нужен ещё один workspace");
  }
  button.addEventListener("click", () => showCardSwapDialog(blockIndex));
  return button;
}

function showCardSwapDialog(blockIndex: number): void {
  const workspace = getActiveWorkspace();
  if (!workspace?.blocks[blockIndex]) {
    const message = "Обнови страницу и повтори действие.";
    showNotification({ type: "error", title: "Карточка недоступна", message });
  } else if (getCardSwapTargetWorkspaces(workspace.id).length === 0) {
    const message = "Создай или восстанови ещё один workspace для обмена карточками.";
    showNotification({ type: "warning", title: "Нет другого workspace", message });
  } else {
    closeQuestion();
    dashboard.activeCardSwapDialogClose?.();
    openSwapDialog(workspace.id, blockIndex);
  }
}

function openSwapDialog(sourceWorkspaceId: string, sourceBlockIndex: number): void {
  let targetWorkspaceId: string | null = null;
  let targetBlockIndex: number | null = null;
  let isSaving = false;

  const closeButton = createIconButton("×", "Закрыть");
  const cancelButton = createSmallButton("Отмена");
  const confirmButton = createButton("button button-primary");
  const content = element("div", { class: "dialog-content" });
  const dialog = createDialog({
    className: "dialog-swap",
    eyebrow: "Карточки Workspace",
    title: ["Обмен карточками"],
    text: "Выбери другой workspace и карточку. Они поменяются местами целиком.",
    closeButton,
    content: [content],
    footer: [
      element("p", { class: "dialog-note" }, "Данные не удаляются: карточки просто меняются местами."),
      cancelButton,
      confirmButton,
    ],
  });

  /** Shows the cards as they are in the document now: after a failed save it may be another one. */
  function draw(): void {
    const source = findWorkspace(sourceWorkspaceId);
    const sourceCard = source?.blocks[sourceBlockIndex];
    if (!source || !sourceCard) {
      close(); // another tab has deleted the workspace
      return;
    }
    const targets = getCardSwapTargetWorkspaces(sourceWorkspaceId);
    const target = targets.find((workspace) => workspace.id === targetWorkspaceId);
    if (!target) targetBlockIndex = null;
    const panels = createSwapPanels({
      source,
      sourceCard,
      targets,
      target,
      targetBlockIndex,
      chooseWorkspace(workspace) {
        targetWorkspaceId = workspace.id;
        targetBlockIndex = null;
        draw();
        content.querySelector(".swap-options")?.scrollIntoView({ block: "nearest" }); // below many workspaces
      },
      chooseCard(index) {
        targetBlockIndex = index;
        draw();
      },
    });
    const restorePlace = keepPlace(content);
    content.replaceChildren(...panels);
    restorePlace(content);
    setSaving(false);
  }

  function setSaving(value: boolean): void {
    isSaving = value;
    dialog.classList.toggle("is-saving", isSaving);
    for (const button of dialog.querySelectorAll("button")) button.disabled = isSaving;
    confirmButton.disabled = isSaving || targetBlockIndex === null;
    confirmButton.replaceChildren(...(isSaving ? ["Обмениваю..."] : [icon("⇄"), "Обменять карточки"]));
  }

  async function confirm(): Promise<void> {
    if (isSaving || targetWorkspaceId === null || targetBlockIndex === null) return;
    setSaving(true);
    try {
      await swapCardsBetweenWorkspaces({ sourceWorkspaceId, sourceBlockIndex, targetWorkspaceId, targetBlockIndex });
      close();
    } catch (error) {
      console.error(error);
      showErrorNotification(error, "Не удалось обменять карточки.");
      dashboard.activeCardSwapDialogClose = dismiss;
      draw();
      confirmButton.focus();
    }
  }

  function close(): void {
    dashboard.activeCardSwapDialogClose = null;
    closeModal();
  }
  function dismiss(): void {
    if (!isSaving) close();
  }

  closeButton.addEventListener("click", dismiss);
  cancelButton.addEventListener("click", dismiss);
  confirmButton.addEventListener("click", () => void confirm());
  draw();
  dashboard.activeCardSwapDialogClose = dismiss;
  const closeModal = openModal({
    dialog,
    initialFocus: closeButton,
    onDismiss: dismiss,
    returnFocus: () =>
      document.querySelector<HTMLElement>(`#grid > [data-block-index="${sourceBlockIndex}"] .card-swap-button`),
  });
}
