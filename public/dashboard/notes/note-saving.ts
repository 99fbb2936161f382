import { getExceededNoteLimits, MAX_NOTE_CHARS, type NoteLimit } from "../../../model/card-note.ts";
import type { CardNote, CardRecord, DashboardConfig } from "../../../model/dashboard.ts";
import { createButton, createSmallButton } from "../../ui/buttons.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element } from "../../ui/element.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { ask } from "../../ui/question.ts";
import { findCard } from "../document.ts";
import { ChangedElsewhereError, rememberSeen } from "../editing/changed-elsewhere.ts";
import { page } from "../neighbours.ts";
import { saveAndRender } from "../saving.ts";
import { readCardNote, readWholeNote, renderCardNote } from "./note-markup.ts";

const LIMITS: Record<NoteLimit, string> = {
  characters: `В заметке больше ${MAX_NOTE_CHARS} знаков вместе с переносами строк.`,
  blocks: "В заметке больше 100 абзацев и списков.",
  items: "В списке больше 100 пунктов.",
  runs: "В одном абзаце оформление меняется больше 500 раз.",
};

/** Saves what stands in the editor as the card's note. Answers false, and says why, when it isn't stored. */
export function createNoteSaver(card: CardRecord): (editor: HTMLElement) => Promise<boolean> {
  const seen = rememberSeen<unknown>(card.note);

  function putNote(note: CardNote, draft: DashboardConfig): void {
    const current = findCard(card.id ?? "", draft);
    if (!current) throw new Error("Этой карточки больше нет. Скопируй текст заметки, чтобы не потерять его.");
    seen.check(current.note, note);
    current.note = note;
  }

  async function save(note: CardNote): Promise<boolean> {
    try {
      // The page may have been refused once and not have looked since.
      if (!page.capabilities.allows("normalMutations")) await page.runtime.refreshHealth();
      await saveAndRender("Заметка карточки сохранена", (draft) => putNote(note, draft));
      showNotification({ type: "success", title: "Заметка сохранена", message: card.title });
      return true;
    } catch (error) {
      if (error instanceof ChangedElsewhereError) return (await askToReplace(error.current)) && save(note);
      showErrorNotification(error, "Не удалось сохранить заметку.");
      return false;
    }
  }

  return async (editor) => {
    const lostParts = getExceededNoteLimits(readWholeNote(editor)).map((limit) => LIMITS[limit]);
    if (lostParts.length === 0) return save(readCardNote(editor));
    const message = `${lostParts.join(" ")} Сократи заметку, чтобы ничего не потерять.`;
    showNotification({ type: "error", title: "Заметка не сохранена", message, duration: 8000 });
    return false;
  };
}

async function askToReplace(note: unknown): Promise<boolean> {
  const shown = element("div", { class: "note-editor" });
  renderCardNote(shown, note);
  const cancel = createSmallButton("Вернуться к моему тексту");
  const replace = createButton("button button-destroy", "Заменить моим текстом");
  const dialog = createDialog({
    className: "dialog-note-editor",
    role: "alertdialog",
    title: ["Заметку изменили в другом окне"],
    text: "Теперь в ней записано вот что. Если заменить её твоим текстом, это пропадёт.",
    content: [shown],
    footer: [cancel, replace],
  });
  return (await ask({ dialog, cancel, answers: [[replace, () => true]] })) === true;
}
