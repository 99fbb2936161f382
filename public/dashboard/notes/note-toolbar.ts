import { createIconButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";

/** Buttons that format the selected text of a note; `format` gets the editing command with its value. */
export function createNoteToolbar(format: (command: string) => void): HTMLElement {
  const toolbar = element(
    "div",
    { class: "note-toolbar", role: "toolbar", "aria-label": "Форматирование заметки" },
    createCardNoteFormatButton(element("b", {}, "B"), "Жирный", "bold"),
    createCardNoteFormatButton(element("i", {}, "I"), "Курсив", "italic"),
    createCardNoteFormatButton(element("u", {}, "U"), "Подчёркнутый", "underline"),
    element("span", { class: "note-toolbar-separator" }),
    createCardNoteFormatButton("1.", "Нумерованный список", "insertOrderedList"),
    element("span", { class: "note-toolbar-separator" }),
    element(
      "div",
      { class: "note-toolbar-sizes", role: "group", "aria-label": "Размер текста" },
      createCardNoteFormatButton("A−", "Мелкий текст", "fontSize", "2"),
      createCardNoteFormatButton("A", "Обычный текст", "fontSize", "3"),
      createCardNoteFormatButton("A+", "Крупный текст", "fontSize", "5"),
    ),
  );
  // The focus and the selection stay in the text.
  toolbar.addEventListener("mousedown", (event) => event.preventDefault());
  toolbar.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>("[data-note-command]") : null;
    if (button) format(`${button.dataset.noteCommand}${button.dataset.noteValue ?? ""}`);
  });
  return toolbar;
}

function createCardNoteFormatButton(label: string | HTMLElement, title: string, command: string, value?: string) {
  const button = createIconButton(label, title);
  button.dataset.noteCommand = command;
  if (value) button.dataset.noteValue = value;
  return button;
}
