import { createButton, createSmallButton, labelButton } from "../../ui/buttons.ts";
import { type Child, element } from "../../ui/element.ts";
import { icon, roundIcon } from "../../ui/icons.ts";
import { getActiveWorkspaceBlocks } from "../document.ts";
import { findEditor } from "../editing/editors.ts";
import { dashboard } from "../state.ts";
import { openAddLinkForm } from "./open-link-forms.ts";

/** While a link is being added to any card, the tools of all cards step aside. */
export function isAddingLink(): boolean {
  return getActiveWorkspaceBlocks().some((card) => findEditor("newLink", card.id ?? ""));
}

/** Stands in the list of a card without links. */
export function createEmptyState(cardId: string): HTMLElement {
  if (!dashboard.isEditMode) {
    return createEmptyBlock(
      roundIcon("📭"),
      element("p", { class: "empty-state-title" }, "Карточка пока пустая"),
      element("p", { class: "empty-state-text" }, "Перейдите в режим редактирования, чтобы добавить ссылки."),
    );
  }
  const addButton = createSmallButton("Добавить первую ссылку");
  addButton.addEventListener("click", () => openAddLinkForm(cardId));
  return createEmptyBlock(
    element("p", { class: "empty-state-title" }, "Карточка готова к работе"),
    element("p", { class: "empty-state-text" }, "Добавь сайт, папку, файл или приложение."),
    !findEditor("newLink", cardId) && addButton,
  );
}

function createEmptyBlock(...content: Child[]): HTMLElement {
  return element("div", { class: "empty-state block-empty-state" }, ...content);
}

/** Ends the list of a card with links. */
export function createAddLinkTrigger(cardId: string): HTMLElement {
  const button = createButton("link-add-trigger", icon("＋"), "Добавить ссылку");
  labelButton(button, "Добавить ссылку");
  button.addEventListener("click", () => openAddLinkForm(cardId));
  return element("div", { class: "link-add-trigger-wrap" }, button);
}
