import type { LinkRecord } from "../../../model/dashboard.ts";
import { createDeleteButton, createIconButton, createSmallButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { findLink } from "../document.ts";
import { rememberSeen, type Seen } from "../editing/changed-elsewhere.ts";
import { closeEditor, findEditor, openEditor } from "../editing/editors.ts";
import { getLinkKey } from "../link-keys.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { dashboard } from "../state.ts";
import { createLinkButton } from "./link-button.ts";
import { createDragHandle } from "./link-drag.ts";
import { findLinkList, requestScrollToBlockBottom, requestScrollToLink } from "./link-scroll.ts";
import { toggleEditLinkForm } from "./open-link-forms.ts";

/** A link of a card; in edit mode with the tools to move, change and delete it. */
export function createLinkRow(link: LinkRecord): HTMLElement {
  const { isEditMode } = dashboard;
  const linkKey = getLinkKey(link);
  const deletion = findEditor("linkDeletion", linkKey);
  const form = deletion ? undefined : findEditor("link", linkKey);
  return element(
    "div",
    {
      class: `link-item ${deletion ? "delete-pending" : ""} ${form ? "link-edit-open" : ""}`.trim(),
      // Tells the tools of the rows apart for those who hear them.
      role: isEditMode ? "group" : undefined,
      "aria-label": isEditMode ? link.label : null,
    },
    element(
      "div",
      { class: "link-item-row" },
      isEditMode && createDragHandle(linkKey),
      createLinkButton(link),
      isEditMode && (deletion ?? createTools(linkKey)),
    ),
    form,
  );
}

function createTools(linkKey: string): HTMLElement {
  const editButton = createIconButton("✎", "Изменить ссылку");
  editButton.addEventListener("click", () => toggleEditLinkForm(linkKey));
  const deleteButton = createIconButton("🗑", "Удалить ссылку", "icon-button-danger");
  deleteButton.addEventListener("click", () => {
    requestScrollToLink(linkKey);
    openEditor({ kind: "linkDeletion", ownerId: linkKey, element: createDeleteConfirmation(linkKey) });
  });
  return element("div", { class: "link-item-controls", "data-successor": "Отмена" }, editButton, deleteButton);
}

function createDeleteConfirmation(linkKey: string): HTMLElement {
  const seen = rememberSeen(findLink(linkKey)?.link);
  const confirmButton = createDeleteButton("Точно удалить");
  const cancelButton = createSmallButton("Отмена");
  const controls = { class: "link-item-controls", "data-successor": "Удалить ссылку" };
  const question = element("div", controls, confirmButton, cancelButton);
  for (const button of [confirmButton, cancelButton]) button.classList.add("button-small");
  confirmButton.addEventListener("click", () => void whileBusy(confirmButton, () => deleteLink(linkKey, seen)));
  cancelButton.addEventListener("click", () => {
    closeEditor(question);
    requestScrollToLink(linkKey);
    render();
  });
  return question;
}

async function deleteLink(linkKey: string, seen: Seen<LinkRecord | undefined>): Promise<void> {
  const place = findLink(linkKey);
  if (!place) return;
  const cardId = place.card.id ?? "";
  const { links } = place.card;
  const neighbour = links[place.index - 1] ?? links[place.index + 1];
  closeEditor(findEditor("link", linkKey));
  try {
    await saveAndRender("Ссылка удалена", (draft) => {
      const place = findLink(linkKey, draft);
      if (!place) return; // deleted by a save whose answer was lost
      seen.check(place.link, undefined);
      place.card.links.splice(place.index, 1);
    });
  } catch {
    return; // the status line tells it, and the link still waits for its confirmation
  }
  if (neighbour) requestScrollToLink(getLinkKey(neighbour));
  else requestScrollToBlockBottom(cardId);
  if (document.activeElement === document.body) focusAddButton(cardId);
}

/** No row follows the last one, which could take over the focus. */
function focusAddButton(cardId: string): void {
  const list = findLinkList(cardId);
  list?.querySelector<HTMLElement>(".link-add-trigger, .block-empty-state button")?.focus({ preventScroll: true });
}
