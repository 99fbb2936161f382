/*
 * Draws the foot of the comparison and keeps its countdown going. createPreviewFooter puts in a
 * line marked data-recovery-preview-countdown and the apply button; followValidity later finds
 * both under the root it is given, so it has to run after the footer is in place. Its caller must
 * call the returned function before the screen is replaced, or the timer goes on writing to the
 * old line.
 */
import type { RecoveryPreview } from "../../../model/recovery.ts";
import { readMoment } from "../../ui/date-time.ts";
import { element } from "../../ui/element.ts";
import { createActionButton } from "../actions.ts";
import { canApply, hasCapability, type RecoveryState } from "../state.ts";

/** How long the comparison holds, and the way on. */
export function createPreviewFooter(state: RecoveryState, preview: RecoveryPreview): HTMLElement {
  const { apply, legacy, previewExpiresAt } = preview;
  // Seen only when the preview has no expiry; with one, a neutral text stands there until the
  // first tick replaces it.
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

/** Says every second how long the comparison still holds, without drawing anything anew. Returns what ends it. */
export function followValidity(root: HTMLElement, preview: RecoveryPreview | null): () => void {
  const line = root.querySelector<HTMLElement>("[data-recovery-preview-countdown]");
  if (!line || !preview?.previewExpiresAt) return () => {};
  // A moment that can't be read becomes 0, which is long past, so the comparison counts as expired
  // at once.
  const end = readMoment(preview.previewExpiresAt) ?? 0;
  let timer = 0;
  const tick = () => {
    const left = end - Date.now();
    line.dataset.expired = String(left <= 0);
    if (left > 0) {
      // Rounding up keeps the last second at 0:01 until time is really over. With 61200 ms left
      // this gives 62 seconds, shown as 1:02.
      const seconds = Math.ceil(left / 1000);
      const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
      line.textContent = `Предварительная проверка действует ещё ${time}`;
      // Waits just until the next whole second: 200 ms when 61200 are left. That keeps delays from
      // adding up. An exact 61000 has remainder 0, and || 1000 prevents an immediate second tick.
      timer = window.setTimeout(tick, left % 1000 || 1000);
    } else {
      line.textContent = "Предварительная проверка устарела. Подготовьте новую.";
      // The button was drawn while the comparison still held, so it is switched off in place. No
      // further tick is scheduled after this.
      root.querySelector('[data-recovery-action="apply"]')?.setAttribute("disabled", "");
    }
  };
  tick();
  return () => clearTimeout(timer);
}

/**
 * The order decides which reason wins: a preview that can be applied first, then unavailable
 * tasks, then open project links, and the missing checkpoint for whatever remains.
 */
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
