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
import type { TaskCommands } from "../actions/commands.ts";
import { TasksApiError } from "../api-error.ts";
import { askAboutTasks, findAffectedTasks, type LifecycleDialogTexts } from "./decision-dialog.ts";

export type LifecycleOutcome = { preview: LifecyclePreview } & (
  | { status: "cancelled"; result: null }
  | { status: "applied"; result: LifecycleApplyResult }
);

/** Changes which projects there are, once the user has decided what becomes of the tasks of those that leave. */
export function createProjectLifecycle(
  commands: Pick<TaskCommands, "previewProjectLifecycle" | "applyProjectLifecycle">,
) {
  async function apply(preview: LifecyclePreview, resolutions: ProjectResolutions | null): Promise<LifecycleOutcome> {
    if (!resolutions) return { status: "cancelled", preview, result: null };
    return { status: "applied", preview, result: await commands.applyProjectLifecycle(preview, resolutions) };
  }

  return Object.freeze({
    /** Nothing is stored before the decision. Fails with the error of the step that went wrong. */
    async run(operation: LifecycleOperation, texts: LifecycleDialogTexts = {}): Promise<LifecycleOutcome> {
      const preview = await commands.previewProjectLifecycle(operation);
      const resolutions = await decide(preview, texts);
      try {
        return await apply(preview, resolutions);
      } catch (error) {
        if (!isOutdated(error)) throw error;
      }
      // Another window has saved something meanwhile. Only other projects or tasks ask for another decision.
      const newer = await commands.previewProjectLifecycle(operation);
      const isSame = isSameJson(newer.projectChanges, preview.projectChanges);
      return apply(newer, isSame ? resolutions : await decide(newer, { ...texts, text: CHANGED }));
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
