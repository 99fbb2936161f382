import type { RecoveryPreview } from "../../../model/recovery.ts";
import { element } from "../../ui/element.ts";
import { createActionButton } from "../actions.ts";
import { canApply, hasCapability, type RecoveryState } from "../state.ts";

/** How long the comparison holds, and the way on. */
export function createPreviewFooter(state: RecoveryState, preview: RecoveryPreview): HTMLElement {
  const { apply, legacy, previewExpiresAt } = preview;
  const missing = legacy?.resolutionsRequired ? "Сначала разрешите связи проектов" : "Применение недоступно";
  return element(
    "footer",
    { class: "panel preview-footer" },
    element(
      "div",
      { "data-onboarding-id": "recovery-preview-token" },
      element(
        "p",
        { class: "validity", "data-recovery-preview-countdown": true },
        previewExpiresAt ? "Проверяем срок предварительной проверки…" : missing,
      ),
      element("p", { class: "field-hint" }, describeValidity(preview)),
    ),
    element(
      "div",
      { class: "preview-actions", "data-onboarding-id": "recovery-preview-actions" },
      element(
        "p",
        { class: "field-hint" },
        apply.available && hasCapability(state, "recoveryApply")
          ? "Следующее действие откроет подтверждение. Данные пока не изменятся."
          : "Подтверждение недоступно, пока Quillet не разрешит восстановление.",
      ),
      createActionButton("retry-preview", "Подготовить сравнение заново"),
      createActionButton("apply", "Перейти к подтверждению восстановления", {
        primary: true,
        disabled: !canApply(state),
      }),
    ),
  );
}

function describeValidity({ apply, legacy }: RecoveryPreview): string {
  if (apply.available) {
    return "Если срок закончится или данные изменятся, подготовьте сравнение заново. Это ничего не восстанавливает.";
  }
  if (apply.blockedReason === "RECOVERY_LEGACY_TASKS_UNAVAILABLE") {
    return "Задачи сейчас недоступны, поэтому безопасное восстановление заблокировано.";
  }
  return legacy?.resolutionsRequired
    ? "Сначала выберите, что сделать со связями проектов."
    : "Quillet не подтвердил безопасную контрольную точку для восстановления.";
}
