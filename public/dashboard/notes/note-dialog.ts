import { getExceededNoteLimits, MAX_NOTE_CHARS, type NoteLimit } from "../../../model/card-note.ts";
import type { CardNote, CardRecord, DashboardConfig } from "../../../model/dashboard.ts";
import { isSameJson } from "../../../model/json.ts";
import { openModal } from "../../ui/modal.ts";
import { type Notification, showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { findCard, findWorkspace, getActiveWorkspace } from "../document.ts";
import { page } from "../neighbours.ts";
import { saveAndRender } from "../saving.ts";
import { createNoteForm } from "./note-form.ts";
import { readCardNote, readWholeNote } from "./note-markup.ts";

const LIMITS: Record<NoteLimit, string> = {
  characters: `В заметке больше ${MAX_NOTE_CHARS} знаков вместе с переносами строк.`,
  blocks: "В заметке больше 100 абзацев и списков.",
  items: "В списке больше 100 пунктов.",
  runs: "В одном абзаце оформление меняется больше 500 раз.",
};

const CHANGED_ELSEWHERE: Notification = {
  type: "warning",
  title: "Заметка не сохранена",
  message: "Её изменили в другой вкладке. Сохрани ещё раз, чтобы заменить тот текст этим.",
  duration: 8000,
};

export function openCardNoteDialog(card: CardRecord, blockIndex: number): void {
  const workspaceId = getActiveWorkspace()?.id ?? "";
  const isEditable = page.capabilities.allows("normalMutations");
  const { dialog, editor, closeButton, cancelButton, saveButton, setSaving } = createNoteForm(card, isEditable);
  const initialNote = readCardNote(editor);
  let isSaving = false;

  const closeModal = openModal({
    dialog,
    initialFocus: isEditable ? editor : closeButton,
    onDismiss: close,
    returnFocus: () => document.querySelector(`.project-card[data-block-index="${blockIndex}"] .card-note-button`),
  });
  function close(): void {
    if (!isSaving) closeModal();
  }

  /** Redraws and other tabs replace cards, so this one is looked up whenever it is needed. */
  function findCurrentCard(config?: DashboardConfig): CardRecord | undefined {
    return card.id ? findCard(card.id, config) : findWorkspace(workspaceId, config)?.blocks[blockIndex];
  }
  function putNote(note: CardNote, draft: DashboardConfig): void {
    const current = findCurrentCard(draft);
    if (!current) throw new Error("Этой карточки больше нет. Скопируй текст заметки, чтобы не потерять его.");
    current.note = note;
  }

  async function save(): Promise<void> {
    const lostParts = getExceededNoteLimits(readWholeNote(editor)).map((limit) => LIMITS[limit]);
    if (lostParts.length > 0) {
      const message = `${lostParts.join(" ")} Сократи заметку, чтобы ничего не потерять.`;
      showNotification({ type: "error", title: "Заметка не сохранена", message, duration: 8000 });
      editor.focus();
      return;
    }
    const note = readCardNote(editor);
    if (isSameJson(note, initialNote)) {
      close();
      return;
    }
    isSaving = true;
    setSaving(true);
    try {
      await saveAndRender("Заметка карточки сохранена", (draft) => putNote(note, draft), { undoOnFailure: true });
      showNotification({ type: "success", title: "Заметка сохранена", message: card.title });
      closeModal();
    } catch (error) {
      const current = findCurrentCard();
      if (current && !isSameJson(current.note, card.note)) showNotification(CHANGED_ELSEWHERE);
      else showErrorNotification(error, "Не удалось сохранить заметку.");
      isSaving = false;
      setSaving(false);
      editor.focus();
    }
  }
  for (const button of [closeButton, cancelButton]) button.addEventListener("click", close);
  saveButton.addEventListener("click", () => void save());
}
