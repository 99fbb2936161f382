import { createButton, createIconButton, createSmallButton, lockButton } from "../../ui/buttons.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { keepPlace } from "../../ui/keep-place.ts";
import { openModal } from "../../ui/modal.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { closeQuestion } from "../../ui/question.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { findCardPlace, getActiveWorkspace } from "../document.ts";
import { getCardSwapTargetWorkspaces, swapCardsBetweenWorkspaces } from "./card-swap.ts";
import { createSwapPanels } from "./swap-panels.ts";

/** The button of a card that opens the dialog; without another workspace there is nothing to swap with. */
export function createCardSwapButton(cardId: string): HTMLButtonElement {
  const button = createIconButton("⇄", "Обменять карточку с другим workspace", "card-swap-button");
  button.setAttribute("aria-haspopup", "dialog");
  if (getCardSwapTargetWorkspaces(getActiveWorkspace()?.id).length === 0) {
    lockButton(button, "Создай или восстанови другой workspace для обмена");
    button.setAttribute("aria-label", "Обмен недоступен: нужен ещё один workspace");
  }
  button.addEventListener("click", () => showCardSwapDialog(cardId));
  return button;
}

function showCardSwapDialog(cardId: string): void {
  const workspace = findCardPlace(cardId)?.workspace;
  if (!workspace) {
    const message = "Обнови страницу и повтори действие.";
    showNotification({ type: "error", title: "Карточка недоступна", message });
  } else if (getCardSwapTargetWorkspaces(workspace.id).length === 0) {
    const message = "Создай или восстанови ещё один workspace для обмена карточками.";
    showNotification({ type: "warning", title: "Нет другого workspace", message });
  } else {
    closeQuestion();
    closeCardSwap();
    openSwapDialog(cardId);
  }
}

/** Closes the dialog where it is open, unless the exchange is being saved. */
export let closeCardSwap = (): void => {};

function openSwapDialog(sourceCardId: string): void {
  let targetWorkspaceId: string | null = null;
  let targetCardId: string | null = null;

  const closeButton = createIconButton("×", "Закрыть");
  const cancelButton = createSmallButton("Отмена");
  const confirmButton = createButton("button button-primary", icon("⇄"), "Обменять карточки");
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
    const source = findCardPlace(sourceCardId);
    if (!source) {
      void closeModal(); // another tab has deleted the workspace
      return;
    }
    const targets = getCardSwapTargetWorkspaces(source.workspace.id);
    const target = targets.find((workspace) => workspace.id === targetWorkspaceId);
    const targetCard = target?.blocks.find((card) => card.id === targetCardId);
    if (!targetCard) targetCardId = null;
    const panels = createSwapPanels({
      source: source.workspace,
      sourceCard: source.card,
      targets,
      target,
      targetCard,
      chooseWorkspace(workspace) {
        targetWorkspaceId = workspace.id;
        targetCardId = null;
        draw();
        content.querySelector(".swap-options")?.scrollIntoView({ block: "nearest" }); // below many workspaces
      },
      chooseCard(card) {
        targetCardId = card.id ?? null;
        draw();
      },
    });
    const restorePlace = keepPlace(content);
    content.replaceChildren(...panels);
    restorePlace(content);
    confirmButton.disabled = targetCardId === null;
  }

  /** Until the exchange is saved, the dialog stays as it is. */
  function setSaving(isSaving: boolean): void {
    dialog.classList.toggle("is-saving", isSaving);
    content.inert = isSaving;
    for (const button of [closeButton, cancelButton]) button.disabled = isSaving;
  }

  async function exchange(): Promise<void> {
    setSaving(true);
    try {
      await swapCardsBetweenWorkspaces(sourceCardId, targetCardId ?? "");
      void closeModal();
    } catch (error) {
      console.error(error);
      showErrorNotification(error, "Не удалось обменять карточки.");
      draw();
    }
    setSaving(false);
  }

  function dismiss(): void {
    if (!content.inert) void closeModal();
  }

  closeButton.addEventListener("click", dismiss);
  cancelButton.addEventListener("click", dismiss);
  confirmButton.addEventListener("click", () => void whileBusy(confirmButton, exchange, "Обмениваю..."));
  draw();
  closeCardSwap = dismiss;
  const closeModal = openModal({
    dialog,
    initialFocus: closeButton,
    onDismiss: dismiss,
    // After the exchange the other card stands here.
    returnFocus: () => findSwapButton(sourceCardId) ?? findSwapButton(targetCardId),
  });
}

function findSwapButton(cardId: string | null): HTMLElement | null {
  return document.querySelector(`#grid > [data-card-id="${cardId}"] .card-swap-button`);
}
