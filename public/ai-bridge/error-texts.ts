import type { PanelAction } from "../ui/status-panel.ts";
import type { AiBridgeApiError } from "./api-error.ts";
import { createOpenRecoveryAction } from "./open-recovery.ts";

/** A failed request, or what a flow knows of its own failure. */
export type FlowError = Partial<
  Pick<
    AiBridgeApiError,
    "message" | "code" | "status" | "category" | "uiState" | "retryAction" | "recoveryRequired" | "isDiskRefusal"
  >
>;

export interface ErrorTexts {
  /** The flow's own status, for a failure that has no state. */
  status?: string;
  /** For what the user can put right. */
  inputTitle?: string;
  inputMessage?: string;
  inputNextStep?: string;
  /** For everything else. */
  title?: string;
  message?: string;
  nextStep?: string;
}

export interface ErrorPresentation {
  kind: "blocked" | "warning" | "error";
  title: string;
  message: string;
  nextStep: string;
  retryAction: string;
  technicalMessage: string;
  technicalCode: string;
}

/** Says in plain words what a failure means. With actions added, it is what `createStatusPanel` takes. */
export function getErrorPresentation(error: FlowError | null | undefined, texts: ErrorTexts = {}): ErrorPresentation {
  const category = (error?.category || "internal").toLowerCase();
  const uiState = (error?.uiState || texts.status || "error").toLowerCase();
  const technicalMessage = error?.message?.trim() ?? "";
  return {
    ...explain(error, category, uiState, technicalMessage, texts),
    retryAction: (error?.retryAction || "none").toLowerCase(),
    technicalMessage,
    technicalCode: error?.code?.trim() ?? "",
  };
}

/** The way on after a failure that only the recovery center can settle. */
export function createRecoveryAction(
  error: FlowError | null | undefined,
  openRecovery: (opener: HTMLElement) => void,
): PanelAction | null {
  const isNeeded = error?.retryAction?.toLowerCase() === "open_recovery" || isRecoveryRequired(error);
  return isNeeded ? createOpenRecoveryAction(openRecovery) : null;
}

/** The server counts a task file that it can't read among its inner faults, but nothing on these screens mends that. */
function isRecoveryRequired(error: FlowError | null | undefined): boolean {
  return error?.recoveryRequired === true || error?.code === "TASKS_STORAGE_BLOCKED";
}

/**
 * Whoever has to put an answer, a setting, a file or a disk right, or to start Quillet again, has to know what is wrong.
 * The rest is for support.
 */
function isRepairable(error: FlowError | null | undefined): boolean {
  return error?.isDiskRefusal === true || !error?.code || [0, 400, 413, 422].includes(error.status ?? 0);
}

type Explanation = Pick<ErrorPresentation, "kind" | "title" | "message" | "nextStep">;

function explain(
  error: FlowError | null | undefined,
  category: string,
  uiState: string,
  reason: string,
  texts: ErrorTexts,
): Explanation {
  const diskRefusal = error?.isDiskRefusal && reason;
  if (isRecoveryRequired(error) || ["blocked", "uncertain"].includes(uiState) || category === "recovery") {
    return {
      kind: "blocked",
      title: uiState === "uncertain" ? "Нужно проверить состояние Quillet" : "Сначала завершите восстановление",
      message: "Повторно запускать эту операцию сейчас не нужно.",
      nextStep: "Откройте Recovery Center и выполните предложенные там действия.",
    };
  }
  if (uiState === "reserved" || category === "concurrency") {
    return {
      kind: "warning",
      title: "Другая операция ещё выполняется",
      message: "Quillet не запускает две операции изменения одновременно.",
      nextStep: "Дождитесь завершения текущей операции, затем повторите действие.",
    };
  }
  if (["stale", "expired", "consumed"].includes(uiState) || ["preview", "stale_state"].includes(category)) {
    const isConsumed = uiState === "consumed";
    return {
      kind: "warning",
      title: isConsumed ? "Этот результат уже использован" : "Результат проверки больше не актуален",
      message: isConsumed
        ? "Один и тот же проверенный результат нельзя применить повторно."
        : "Quillet остановился, потому что данные или срок проверки изменились.",
      nextStep: "Вернитесь к ответу нейросети и создайте новую проверку.",
    };
  }
  if (uiState === "failed" || category === "persistence") {
    return {
      kind: "error",
      title: "Операцию не удалось завершить",
      message: diskRefusal || "Quillet остановил изменение и не разрешит повторно применить тот же результат.",
      nextStep: "Создайте новую проверку. Если проблема повторится, откройте Recovery Center.",
    };
  }
  if (["input", "limit", "confirmation"].includes(category) || ["error", "conflict"].includes(uiState)) {
    return {
      kind: uiState === "conflict" ? "warning" : "error",
      title: texts.inputTitle || "Проверьте введённые данные",
      message: `${isRepairable(error) ? reason : ""} ${
        texts.inputMessage || "Quillet не может продолжить с текущими данными."
      }`.trim(),
      nextStep: texts.inputNextStep || "Исправьте отмеченные поля или ответ нейросети и повторите проверку.",
    };
  }
  return {
    kind: "error",
    title: texts.title || "Не удалось завершить действие",
    message: diskRefusal || texts.message || "Данные не были изменены.",
    nextStep: texts.nextStep || "Повторите действие. Если ошибка останется, обновите данные Quillet.",
  };
}
