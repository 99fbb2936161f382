import { editText } from "../editing/edited-text.ts";
import { findEditor } from "../editing/editors.ts";
import { createInlineInput } from "../editing/inline-input.ts";
import { dashboard } from "../state.ts";

const DEFAULT_TITLE = "Tamsel Quillet";

export function drawAppTitle(): void {
  const title = dashboard.currentConfig?.appTitle ?? DEFAULT_TITLE;
  const heading = document.getElementById("appTitle");
  const editButton = document.getElementById("appTitleEditButton");
  const place = document.getElementById("appTitleInlineEditor");
  if (!heading?.parentElement || !editButton || !place) return;

  const editor = findEditor("appTitle", "");
  document.title = title;
  heading.textContent = title;
  heading.title = title;
  heading.parentElement.hidden = editor !== undefined;
  editButton.hidden = !dashboard.isEditMode;
  place.hidden = editor === undefined;
  if (editor && place.contains(editor)) return; // with its focus
  const hadFocus = place.contains(document.activeElement);
  place.replaceChildren(...(editor ? [editor] : []));
  if (hadFocus) editButton.focus();
}

export function editAppTitle(): void {
  editText({
    kind: "appTitle",
    ownerId: "",
    read: (config) => config.appTitle,
    write(draft, text) {
      draft.appTitle = text || DEFAULT_TITLE;
    },
    message: "Название панели сохранено",
    createEditor: (options) => createInlineInput("Название панели", options),
  });
}
