/** A card's title and icon, edited where they stand. */

import type { DashboardConfig } from "../../../model/dashboard.ts";
import { demand, findCard } from "../document.ts";
import { editText } from "../editing/edited-text.ts";
import { findEditor } from "../editing/editors.ts";
import { createIconPicker } from "../editing/icon-picker.ts";
import { createInlineInput } from "../editing/inline-input.ts";

/** Words of the buttons that open the fields; the focus returns to them. */
export const EDIT_LABELS = {
  title: "Изменить название карточки",
  icon: "Выбрать иконку карточки",
};

export function editCardTitle(cardId: string): void {
  editText({
    kind: "cardTitle",
    ...describeField(cardId, "title"),
    message: "Название карточки сохранено",
    createEditor(options) {
      const input = createInlineInput("Название карточки", options);
      input.dataset.successor = EDIT_LABELS.title;
      return input;
    },
  });
}

export function editCardIcon(cardId: string): void {
  editText({
    kind: "cardIcon",
    ...describeField(cardId, "icon"),
    message: "Иконка карточки сохранена",
    createEditor({ value, typed, save, discard }) {
      const picker = createIconPicker({
        className: "panel-raised block-icon-picker",
        title: "Иконка карточки",
        currentIcon: value,
        typedIcon: typed,
        ownIconLabel: "Сохранить свою иконку",
        choose: save,
        close: discard,
      });
      picker.dataset.successor = EDIT_LABELS.icon;
      return picker;
    },
  });
  findEditor("cardIcon", cardId)?.scrollIntoView({ block: "nearest" }); // in a low window it begins below the edge
}

function describeField(cardId: string, field: "title" | "icon") {
  return {
    ownerId: cardId,
    read: (config: DashboardConfig) => findCard(cardId, config)?.[field],
    write(draft: DashboardConfig, text: string) {
      demand(findCard(cardId, draft))[field] = text; // without any, the card gets what a new one has
    },
  };
}
