import { isSameJson } from "../../../model/json.ts";
import type {
  AffectedTaskEntry,
  LifecycleApplyResult,
  LifecycleOperation,
  LifecyclePreview,
  ProjectResolutions,
} from "../../../model/tasks/api.ts";
import { confirm } from "../../ui/choice-dialog.ts";
import { closeQuestion } from "../../ui/question.ts";
import { TasksApiError } from "../api-error.ts";
import type { TaskCommands } from "../commands.ts";
import { askAboutTasks, findAffectedTasks, type LifecycleDialogTexts } from "./decision-dialog.ts";

export type LifecycleOutcome = { preview: LifecyclePreview } & (
  | { status: "cancelled"; result: null }
  | { status: "applied"; result: LifecycleApplyResult }
);

/** Changes which projects there are, once the user has decided what becomes of the tasks of those that leave. */
export function createProjectLifecycle(
  commands: Pick<TaskCommands, "previewProjectLifecycle" | "applyProjectLifecycle">,
) {
  return Object.freeze({
    /** Nothing is stored before the decision. Fails with the error of the step that went wrong. */
    async run(operation: LifecycleOperation, texts: LifecycleDialogTexts = {}): Promise<LifecycleOutcome> {
      const preview = await commands.previewProjectLifecycle(operation);
      const resolutions = await decide(preview, texts);
      if (!resolutions) return { status: "cancelled", preview, result: null };
      try {
        const result = await commands.applyProjectLifecycle(preview, resolutions);
        return { status: "applied", preview, result };
      } catch (error) {
        if (!isOutdated(error)) throw error;
      }
      // Another window has saved something meanwhile. Only what concerns the decision asks for a new one.
      const newer = await commands.previewProjectLifecycle(operation);
      const isSame = isSameJson(listConcerned(newer), listConcerned(preview));
      const decided = isSame ? resolutions : await decide(newer, { ...texts, text: CHANGED });
      if (!decided) return { status: "cancelled", preview: newer, result: null };
      const result = await commands.applyProjectLifecycle(newer, decided);
      return { status: "applied", preview: newer, result };
    },

    /** Answers the open dialog in the user's place. */
    close: (resolutions: ProjectResolutions | null = null): void => closeQuestion(resolutions),

    buildDefaultResolutions: ({ projectChanges }: LifecyclePreview): ProjectResolutions =>
      Object.fromEntries(projectChanges.disappearing.map(({ id }) => [id, { action: "keep" }])),

    getAffectedTasks: (preview: LifecyclePreview, projectId: string): AffectedTaskEntry[] =>
      findAffectedTasks(preview, projectId),
  });
}

const CHANGED = "Пока вы решали, связанные задачи изменились в другом окне. Загружена новая версия: решите ещё раз.";

function isOutdated(error: unknown): boolean {
  return error instanceof TasksApiError && (error.isRevisionConflict || error.isConfigConflict || error.isPreviewStale);
}

function listConcerned({ projectChanges, affectedTasks, replacementProjects }: LifecyclePreview) {
  return [projectChanges, affectedTasks, replacementProjects];
}

function decide(preview: LifecyclePreview, texts: LifecycleDialogTexts): Promise<ProjectResolutions | null> {
  return preview.projectChanges.disappearing.length > 0 ? askAboutTasks(preview, texts) : askPlainly(texts);
}

async function askPlainly(texts: LifecycleDialogTexts): Promise<ProjectResolutions | null> {
  if (!texts.confirmWhenNoResolution) return {};
  const isConfirmed = await confirm({
    eyebrow: texts.eyebrow || "Связи проекта",
    title: texts.title || "Подтвердить изменение?",
    text: texts.text || "Операция изменит Dashboard.",
    confirmLabel: texts.confirmLabel || "Продолжить",
    description: texts.description || "Изменения будут сохранены атомарно.",
    cancelLabel: texts.cancelLabel,
    danger: texts.danger,
  });
  return isConfirmed ? {} : null;
}
