import type { DateField } from "../../../model/tasks/state.ts";
import { createIconButton } from "../../ui/buttons.ts";
import { DATE_PROBLEM } from "../../ui/date-problem.ts";
import { closeDropdown } from "../../ui/dropdown.ts";
import { element, setText } from "../../ui/element.ts";
import { formatTaskKey } from "../task-texts.ts";
import { createAttachmentEditor } from "./attachments.ts";
import { DATE_CAPTIONS } from "./choices.ts";
import { createAction } from "./controls.ts";
import { hasExplicitChanges } from "./draft-changes.ts";
import { createPlanning } from "./planning.ts";
import { createProjectEditor } from "./projects.ts";
import { createStatusField } from "./status-field.ts";
import { createTaskFacts } from "./task-facts.ts";
import { createTextFields } from "./text-fields.ts";
import type { DraftProblem } from "./validate-draft.ts";
import type { DetailsView, Editing } from "./view.ts";

const NOTICES: Readonly<Record<DetailsView["progress"], string>> = {
  ready: "",
  creating: "Создаём task…",
  saving: "Сохраняем изменения…",
  unloaded: "Задачи сейчас не загружены. Введённое остаётся здесь: попробуй сохранить ещё раз.",
};

export type DetailsPanel = ReturnType<typeof createPanel>;

/** The details of a task, or the form for a new one, over the right side of the board. */
export function createPanel(isNew: boolean) {
  const eyebrow = element("p", { class: "eyebrow" });
  const close = createIconButton("×", "Закрыть Task Details");
  close.dataset.taskDetailsAction = "close";
  const notice = element("p", { class: "tasks-details-notice", role: "status" });
  const status = createStatusField();
  const sections = [createTextFields(), status, createPlanning(isNew), createProjectEditor(), createAttachmentEditor()];
  const message = element("p", { class: "tasks-details-validation", role: "alert" });
  const facts = createTaskFacts();
  const save = createAction(isNew ? "create-open" : "save", isNew ? "Создать и открыть" : "Сохранить", {
    className: "button button-primary",
  });
  // One switch for every control, which leaves each its own state.
  const controls = element(
    "fieldset",
    { class: "tasks-details-controls" },
    element(
      "header",
      { class: "tasks-details-header" },
      element(
        "div",
        {},
        eyebrow,
        element("h2", { class: "dialog-title", id: "tasksDetailsTitle" }, isNew ? "Создать task" : "Task Details"),
      ),
      close,
    ),
    notice,
    element(
      "div",
      { class: "tasks-details-body" },
      ...sections.map((section) => section.element),
      message,
      facts.element,
    ),
    element(
      "footer",
      { class: "tasks-details-footer" },
      createAction("close", isNew ? "Отмена" : "Закрыть"),
      isNew && createAction("create", "Создать"),
      save,
    ),
  );
  const dialog = element(
    "section",
    { class: "panel tasks-details-panel", role: "dialog", "aria-modal": true, "aria-labelledby": "tasksDetailsTitle" },
    controls,
  );
  dialog.tabIndex = -1;
  const backdrop = element("div", { class: "tasks-details-backdrop", "data-task-details-action": "backdrop" }, dialog);
  let shown: DetailsView;
  let focusedBefore: HTMLElement | null = null;

  /** When the panel is open again after all, the user goes on where they were. */
  function setLocked(isLocked: boolean): void {
    if (controls.disabled === isLocked) return;
    if (isLocked) {
      closeDropdown();
      focusedBefore = dialog.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
      if (focusedBefore) dialog.focus({ preventScroll: true });
    }
    controls.disabled = isLocked;
    if (!isLocked && document.activeElement === dialog) focusedBefore?.focus();
  }

  function focusControl(selector: string): void {
    const control = dialog.querySelector<HTMLElement>(selector);
    if (controls.disabled) {
      focusedBefore = control;
      dialog.focus({ preventScroll: true });
    } else {
      control?.focus();
      control?.scrollTo({ left: 0 }); // of a long text the caret would leave only the end in sight
    }
  }

  /** A date that doesn't exist, or lacks its year, counts as none: without this it would be lost unseen. */
  function findUnfinishedDate(): DraftProblem | null {
    const field = dialog.querySelector<HTMLInputElement>('input[type="date"]:invalid')?.dataset.taskDetailsField;
    return field ? { message: `${DATE_CAPTIONS[field as DateField]}: ${DATE_PROBLEM}`, field } : null;
  }

  /** Follows every key typed: all else is drawn only when something but the text has changed. */
  function updateButtons(editing: Editing): void {
    shown = { ...shown, ...editing };
    status.update(shown);
    save.disabled = shown.task !== null && !hasExplicitChanges(shown) && !findUnfinishedDate();
    setText(message, shown.message);
    message.hidden = shown.message === "";
  }

  return {
    element: backdrop,
    dialog,
    updateButtons,

    update(view: DetailsView): void {
      shown = view;
      eyebrow.textContent = view.task ? formatTaskKey(view.task) : "Новая задача";
      setText(notice, NOTICES[view.progress]);
      notice.hidden = view.progress === "ready";
      notice.classList.toggle("is-warning", view.progress === "unloaded");
      for (const section of [...sections, facts]) section.update(view);
      updateButtons(view);
      setLocked(view.sending !== null);
    },

    findUnfinishedDate,

    focusField(field: string, draftKey?: string): void {
      const row = draftKey === undefined ? "" : `[data-attachment-key="${CSS.escape(draftKey)}"]`;
      focusControl(`[data-task-details-field="${field}"]${row}`);
    },

    focusAction(action: string): void {
      focusControl(`[data-task-details-action="${action}"]`);
    },
  };
}
