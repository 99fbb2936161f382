/** A card's title and icon, edited where they stand. */

import type { CardRecord } from "../../../model/dashboard.ts";
import { focusField } from "../../ui/fields.ts";
import { whenReleased } from "../../ui/press.ts";
import { getActiveWorkspaceBlock, getActiveWorkspaceBlocks } from "../document.ts";
import { createIconPicker } from "../icon-picker.ts";
import { createInlineInput } from "../inline-input.ts";
import { render } from "../render.ts";
import { reopenAfterConflict } from "../reopen-field.ts";
import { saveAndRender } from "../saving.ts";
import { closeCardEditors, dashboard } from "../state.ts";

export type CardField = "title" | "icon";

const TITLE_PLACEHOLDER = "Название карточки";

/** Words of the buttons that open the fields; the focus returns to them. */
export const EDIT_LABELS: Record<CardField, string> = {
  title: "Изменить название карточки",
  icon: "Выбрать иконку карточки",
};

export function isFieldEdited(blockIndex: number, field: CardField): boolean {
  return dashboard.isEditMode && dashboard.activeBlockEditKey === `${blockIndex}:${field}`;
}

export function startInlineBlockEdit(blockIndex: number, field: CardField): void {
  closeCardEditors();
  dashboard.activeBlockEditKey = `${blockIndex}:${field}`;
  render();
}

export function createInlineBlockInput(card: CardRecord, blockIndex: number): HTMLInputElement {
  const input = createInlineInput({
    value: card.title,
    placeholder: TITLE_PLACEHOLDER,
    save: (text) => void saveInlineBlockField(blockIndex, "title", text),
    discard: stopInlineBlockEdit,
  });
  input.dataset.successor = EDIT_LABELS.title;
  return input;
}

export function createBlockIconPicker(card: CardRecord, blockIndex: number): HTMLElement {
  const picker = createIconPicker({
    className: "panel-raised block-icon-picker",
    title: "Иконка карточки",
    currentIcon: card.icon,
    ownIconLabel: "Сохранить свою иконку",
    choose: (icon) => void saveInlineBlockField(blockIndex, "icon", icon),
    close: stopInlineBlockEdit,
  });
  picker.dataset.successor = EDIT_LABELS.icon;
  focusField(picker.querySelector("input"));
  return picker;
}

/** The new text stands there at once. A failed save is told by the status line; the text goes out with the next one. */
async function saveInlineBlockField(blockIndex: number, field: CardField, text: string): Promise<void> {
  dashboard.activeBlockEditKey = null;
  const cardId = getActiveWorkspaceBlock(blockIndex)?.id;
  const message = field === "title" ? "Название карточки сохранено" : "Иконка карточки сохранена";
  saveAndRender(message, (draft) => {
    const card = getActiveWorkspaceBlock(blockIndex, draft);
    if (card) card[field] = text.trim(); // without any, the card gets what a new one has
  }).catch((error) => {
    if (field === "title") reopenTitle(error, cardId, text);
  });
  await whenReleased(); // the press that ended the editing has yet to reach its button
  render();
}

function reopenTitle(error: unknown, cardId: string | undefined, text: string): void {
  reopenAfterConflict(error, {
    name: text,
    typed: { [TITLE_PLACEHOLDER]: text },
    open() {
      const blockIndex = getActiveWorkspaceBlocks().findIndex((card) => card.id === cardId);
      if (blockIndex >= 0) dashboard.activeBlockEditKey = `${blockIndex}:title`;
      return blockIndex >= 0;
    },
  });
}

function stopInlineBlockEdit(): void {
  dashboard.activeBlockEditKey = null;
  render();
}
