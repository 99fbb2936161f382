import { whenReleased } from "../../ui/press.ts";
import { createInlineInput } from "../inline-input.ts";
import { render } from "../render.ts";
import { reopenAfterConflict } from "../reopen-field.ts";
import { saveAndRender } from "../saving.ts";
import { closeCardEditors, dashboard } from "../state.ts";

const DEFAULT_TITLE = "Tamsel Quillet";
const PLACEHOLDER = "Название панели";

export function drawAppTitle(): void {
  const title = dashboard.currentConfig?.appTitle ?? DEFAULT_TITLE;
  const heading = document.getElementById("appTitle");
  const editButton = document.getElementById("appTitleEditButton");
  const editor = document.getElementById("appTitleInlineEditor");
  if (!heading?.parentElement || !editButton || !editor) return;

  const isEditing = dashboard.isEditMode && dashboard.isAppTitleEditing;
  document.title = title;
  heading.textContent = title;
  heading.title = title;
  heading.parentElement.hidden = isEditing;
  editButton.hidden = !dashboard.isEditMode;
  editor.hidden = !isEditing;
  if (isEditing) {
    // An open input stays, with what has been typed into it.
    if (!editor.hasChildNodes()) editor.append(createTitleInput(title));
    return;
  }
  const hadFocus = editor.contains(document.activeElement);
  editor.replaceChildren();
  if (hadFocus) editButton.focus();
}

export function editAppTitle(): void {
  closeCardEditors();
  dashboard.isAppTitleEditing = true;
  render();
}

function createTitleInput(title: string): HTMLInputElement {
  return createInlineInput({
    value: title,
    placeholder: PLACEHOLDER,
    save: (text) => void saveAppTitle(text),
    discard() {
      dashboard.isAppTitleEditing = false;
      render();
    },
  });
}

async function saveAppTitle(text: string): Promise<void> {
  dashboard.isAppTitleEditing = false;
  const title = text.trim() || DEFAULT_TITLE;
  const change = (draft: { appTitle: string }) => {
    draft.appTitle = title;
  };
  // The status line tells of a failure; the title then goes out with the next save.
  saveAndRender("Название панели сохранено", change).catch((error) =>
    reopenAfterConflict(error, {
      name: title,
      typed: { [PLACEHOLDER]: text },
      open() {
        dashboard.isAppTitleEditing = true;
        return true;
      },
    }),
  );
  await whenReleased(); // the press that ended the editing has yet to reach its button
  render();
}
