import { createStatusPanel, type StatusPanel } from "../../ui/status-panel.ts";
import type { AiBridgeApiError } from "../api-error.ts";
import { createRecoveryAction, getErrorPresentation } from "../error-texts.ts";

export type PromptStatus = "idle" | "loading" | "ready" | "warning" | "stale" | "blocked" | "error";

interface StatusSurroundings {
  loadingTitle: string;
  openRecovery(opener: HTMLElement): void;
}

/** Says how a request stands, when there is anything to say. */
export function createPromptStatus(
  status: PromptStatus,
  error: AiBridgeApiError | null,
  around: StatusSurroundings,
): HTMLElement | null {
  const described = describe(status, error, around);
  if (!described) return null;
  const panel = createStatusPanel(described);
  panel.classList.add("ai-task-prompt-state", `is-${status}`);
  return panel;
}

function describe(
  status: PromptStatus,
  error: AiBridgeApiError | null,
  { loadingTitle, openRecovery }: StatusSurroundings,
): StatusPanel | null {
  switch (status) {
    case "idle":
    case "ready":
      return null;
    case "loading":
      return {
        kind: "loading",
        title: loadingTitle,
        message: "Quillet проверяет выбранные данные и собирает текст запроса. Ничего не отправляется автоматически.",
      };
    case "warning":
      return {
        kind: "warning",
        title: "Запрос готов — есть важные замечания",
        message: "Запрос можно использовать после просмотра предупреждений ниже.",
        nextStep: "Проверьте замечания и при необходимости сократите выбранные данные.",
      };
    case "stale":
      return error
        ? {
            kind: "warning",
            title: "Запрос нужно подготовить заново",
            message: "Настройки или выбранные данные изменились. Старый текст больше не соответствует выбору.",
            // The same data would be refused again.
            nextStep: "Нажмите выше «Изменить данные»: выбор и текст цели сохранятся.",
            technicalMessage: error.message,
            technicalCode: error.code,
          }
        : {
            kind: "warning",
            title: "Запрос нужно обновить",
            message: "Настройки изменились. Подготовьте запрос заново.",
          };
    case "blocked":
    case "error": {
      const recovery = createRecoveryAction(error, openRecovery);
      return {
        ...getErrorPresentation(error, {
          status,
          inputTitle: "Не удалось подготовить запрос",
          inputMessage: "Quillet остановился до создания текста. Данные не отправлялись.",
          inputNextStep: "Проверьте выбранные данные и настройки, затем подготовьте запрос ещё раз.",
        }),
        actions: recovery ? [recovery] : [],
      };
    }
  }
}
