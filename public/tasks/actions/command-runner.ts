import { isPlainObject } from "../../../model/json.ts";
import type { ToastOptions } from "../../ui/notifications.ts";
import { TasksApiError } from "../api-error.ts";

export type Notify = (message: string, options?: ToastOptions) => void;

export interface CommandOptions {
  /** In place of the command's own text. */
  successMessage?: string;
  notifySuccess?: boolean;
  /** Hears of a failure after the user. */
  onFailure?(error: unknown): void;
}

/** Runs commands for screens, and tells the user how they went. `hasTasks` says whether the last load has succeeded. */
export function createCommandRunner(notify: Notify, hasTasks: () => boolean) {
  /** Gives the command's answer, or null when it failed. */
  async function executeResult<Answer>(
    command: () => Promise<Answer>,
    defaultMessage = "",
    { successMessage, notifySuccess = true, onFailure }: CommandOptions = {},
  ): Promise<Answer | null> {
    try {
      const answer = await command();
      const message = successMessage || defaultMessage;
      const isSkipped = isPlainObject(answer) && answer.skipped === true;
      if (message !== "" && notifySuccess && !isSkipped) notify(message, { tone: "success" });
      return answer;
    } catch (error) {
      const [message, tone, icon] = describeFailure(error, hasTasks());
      notify(message, { tone, icon, duration: 5000 });
      onFailure?.(error);
      return null;
    }
  }

  return {
    executeResult,

    /** True when the command did what it was asked for. */
    execute: async (command: () => Promise<object>, defaultMessage?: string, options?: CommandOptions) =>
      (await executeResult(command, defaultMessage, options)) !== null,
  };
}

function describeFailure(
  error: unknown,
  hasTasks: boolean,
): [message: string, tone: ToastOptions["tone"], icon: string] {
  const { code, isRevisionConflict, isConfigConflict, isPreviewStale, isStorageBlocked }: Partial<TasksApiError> =
    error instanceof TasksApiError ? error : {};
  const whatNext = hasTasks
    ? "Загружена свежая версия, повторите команду."
    : "Свежую версию загрузить не удалось: обновите доску и повторите команду.";
  if (isRevisionConflict) return [`Доска изменилась в другом действии. ${whatNext}`, "warning", "↻"];
  if (isConfigConflict || isPreviewStale) {
    return [`Dashboard изменился после предварительной проверки. ${whatNext}`, "warning", "↻"];
  }
  if (isStorageBlocked) {
    return ["Хранилище Task заблокировано. Изменение отменено для защиты данных.", "error", "!"];
  }
  const message = error instanceof Error ? error.message : "";
  if (code === "TASK_ANSWER_LOST") return [message, "warning", "↻"];
  return [message || "Не удалось изменить Task. Локальное состояние восстановлено.", "error", "!"];
}
