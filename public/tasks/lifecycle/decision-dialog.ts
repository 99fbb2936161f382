import type { AffectedTaskEntry, LifecyclePreview, ProjectResolutions } from "../../../model/tasks/api.ts";
import { createButton } from "../../ui/buttons.ts";
import { formatCount } from "../../ui/count.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element } from "../../ui/element.ts";
import { ask } from "../../ui/question.ts";
import { createProjectDecision } from "./project-decision.ts";

/** What the dialogs say; an empty text gets the usual one. */
export interface LifecycleDialogTexts {
  eyebrow?: string;
  title?: string;
  text?: string;
  /** What confirming does. Said only when no project leaves. */
  description?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  danger?: boolean;
  /** Asks also when no project leaves. */
  confirmWhenNoResolution?: boolean;
}

/** Lets the user decide about every project that leaves; null when they thought better of it. */
export function askAboutTasks(
  preview: LifecyclePreview,
  texts: LifecycleDialogTexts,
): Promise<ProjectResolutions | null> {
  const decisions = preview.projectChanges.disappearing.map((project) =>
    createProjectDecision(project, findAffectedTasks(preview, project.id), preview.replacementProjects, clearError),
  );
  const error = element("p", { class: "dialog-note form-error", role: "alert" });
  const cancel = createButton("tasks-button tasks-button-secondary", texts.cancelLabel || "Отмена");
  const confirmLook = texts.danger ? "button-destroy" : "tasks-button-primary";
  const confirm = createButton(`tasks-button ${confirmLook}`, texts.confirmLabel || "Применить");
  const dialog = createDialog({
    className: "tasks-lifecycle-panel",
    eyebrow: texts.eyebrow || "Связи проекта",
    title: [texts.title || "Что сделать со связанными задачами?"],
    text: texts.text || "Проект исчезнет из Dashboard. Выберите решение для каждой исторической связи.",
    heading: [createSummary(preview)],
    content: [element("div", { class: "dialog-content" }, ...decisions.map((decision) => decision.element))],
    footer: [error, cancel, confirm],
  });

  function clearError(): void {
    error.textContent = "";
    for (const decision of decisions) decision.markMissing(false);
  }

  /** Gives nothing, and shows what is missing, until every decision is complete. */
  function readDecisions(): ProjectResolutions | null {
    clearError();
    const resolutions: ProjectResolutions = {};
    for (const { project, read, markMissing, focusReplacement } of decisions) {
      const resolution = read();
      if (!resolution) {
        error.textContent = `Выберите проект для замены «${project.title || project.id}».`;
        markMissing();
        focusReplacement();
        return null;
      }
      resolutions[project.id] = resolution;
    }
    return resolutions;
  }

  return ask({ dialog, cancel, answers: [[confirm, readDecisions]] });
}

export function findAffectedTasks({ affectedTasks }: LifecyclePreview, projectId: string): AffectedTaskEntry[] {
  return affectedTasks.filter(({ matchedProjectIds }) => matchedProjectIds.includes(projectId));
}

function createSummary({ projectChanges, affectedTasks }: LifecyclePreview): HTMLElement {
  return element(
    "p",
    { class: "tasks-lifecycle-summary" },
    element("span", { class: "badge" }, formatCount(projectChanges.disappearing.length, "проект")),
    element("span", { class: "badge" }, formatCount(affectedTasks.length, "задача")),
  );
}
