import type { CardRecord } from "../../../model/dashboard.ts";
import { showConfirmDialog } from "../../ui/confirm-dialog.ts";
import { openModal } from "../../ui/modal.ts";
import { askBeforeLeaving } from "../../ui/unsaved-input.ts";
import { page } from "../neighbours.ts";
import { createNoteForm } from "./note-form.ts";
import { createNoteSaver } from "./note-saving.ts";

/** Who typed a moment ago, or came here just now, meant the key for the text. */
const TYPING_PAUSE = 500;

export function openCardNoteDialog(card: CardRecord, blockIndex: number): void {
  const isEditable = page.capabilities.allows("normalMutations");
  const form = createNoteForm(card, isEditable);
  const { dialog, editor, closeButton, cancelButton, isChanged } = form;
  const save = createNoteSaver(card, blockIndex);
  let isSaving = false;
  let lastTyped = 0;

  const closeModal = openModal({
    dialog,
    initialFocus: isEditable ? editor : closeButton,
    onDismiss: () => void requestClose(),
    returnFocus: () => document.querySelector(`.project-card[data-block-index="${blockIndex}"] .card-note-button`),
  });
  const stopAsking = askBeforeLeaving(isChanged);

  function close(): void {
    stopAsking();
    void closeModal().then(form.destroy);
  }
  async function requestClose(): Promise<void> {
    if (!isSaving && (!isChanged() || (await askToDrop()))) close();
  }
  async function saveAndClose(): Promise<void> {
    isSaving = true;
    form.setSaving(true);
    if (!isChanged() || (await save(editor))) {
      close();
    } else {
      isSaving = false;
      form.setSaving(false);
      editor.focus();
    }
  }

  dialog.addEventListener("focusin", ({ timeStamp }) => {
    lastTyped = timeStamp;
  });
  dialog.addEventListener("keydown", ({ key, timeStamp }) => {
    if (key !== "Enter" && key !== " ") lastTyped = timeStamp;
  });
  for (const button of [closeButton, cancelButton]) {
    button.addEventListener("click", ({ detail, timeStamp }) => {
      const isByPointer = detail > 0;
      const isMeant = isByPointer || timeStamp - lastTyped >= TYPING_PAUSE;
      // What can't be saved just now was hardly given up.
      if (isMeant && page.capabilities.allows("normalMutations")) close();
      else void requestClose();
    });
  }
  form.saveButton.addEventListener("click", () => void saveAndClose());
}

function askToDrop(): Promise<boolean> {
  return showConfirmDialog({
    title: "Закрыть без сохранения?",
    message: "То, что изменено в заметке, пропадёт.",
    confirmLabel: "Закрыть без сохранения",
    tone: "danger",
  });
}
