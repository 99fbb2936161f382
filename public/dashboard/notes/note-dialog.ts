import type { CardRecord } from "../../../model/dashboard.ts";
import { showConfirmDialog } from "../../ui/confirm-dialog.ts";
import { openModal } from "../../ui/modal.ts";
import { askBeforeLeaving } from "../../ui/unsaved-input.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { page } from "../neighbours.ts";
import { createNoteForm } from "./note-form.ts";
import { createNoteSaver } from "./note-saving.ts";

export function openCardNoteDialog(card: CardRecord): void {
  const isEditable = page.capabilities.allows("normalMutations");
  const form = createNoteForm(card, isEditable);
  const { dialog, editor, closeButton, cancelButton, saveButton, isChanged } = form;
  const save = createNoteSaver(card);

  const closeModal = openModal({
    dialog,
    initialFocus: isEditable ? editor : closeButton,
    onDismiss: () => void requestClose(),
    returnFocus: () => document.querySelector(`.project-card[data-card-id="${card.id}"] .card-note-button`),
  });
  const stopAsking = askBeforeLeaving(isChanged);

  function close(): void {
    stopAsking();
    void closeModal().then(form.destroy);
  }
  async function requestClose(): Promise<void> {
    if (saveButton.ariaBusy === "true") return;
    if (!isChanged() || (await askToDrop())) close();
    else editor.focus();
  }
  async function saveAndClose(): Promise<void> {
    form.setSaving(true);
    if (!isChanged() || (await save(editor))) {
      close();
    } else {
      form.setSaving(false);
      editor.focus();
    }
  }

  closeButton.addEventListener("click", () => void requestClose());
  cancelButton.addEventListener("click", ({ detail }) => {
    // Tab leads here also from the middle of a sentence, and what can't be saved just now was hardly given up.
    const isMeant = detail > 0 && page.capabilities.allows("normalMutations");
    if (isMeant) close();
    else void requestClose();
  });
  saveButton.addEventListener("click", () => void whileBusy(saveButton, saveAndClose, "Сохраняю…"));
}

function askToDrop(): Promise<boolean> {
  return showConfirmDialog({
    title: "Закрыть без сохранения?",
    message: "То, что изменено в заметке, пропадёт.",
    confirmLabel: "Закрыть без сохранения",
    tone: "danger",
  });
}
