import type { RecoveryApplyResult } from "../../model/recovery.ts";
import type { Runtime } from "../runtime/runtime.ts";
import { toTasksApiError } from "../tasks/api-error.ts";
import { getErrorMessage } from "../ui/api-error.ts";
import { type Notification, showNotification } from "../ui/notifications.ts";
import type { Loading } from "./loading.ts";
import {
  CHECKING,
  createOperationNotice,
  type Notice,
  toCheckedNotice,
  toUncheckedNotice,
  UNKNOWN,
} from "./notices.ts";
import type { RecoveryTours } from "./recovery-tours.ts";
import type { RecoveryApi } from "./requests.ts";
import { type AppliedRestore, canApply, dropPreview, type RecoveryState } from "./state.ts";
import { askToRestore } from "./steps/confirmation.ts";
import type { RecoveryView } from "./view.ts";

export interface RestoreSurroundings {
  state: RecoveryState;
  view: RecoveryView;
  tours: RecoveryTours;
  loading: Loading;
  runtime: Runtime;
  api: Pick<RecoveryApi, "applyRecovery">;
}

/**
 * Replaces the data by a copy, after one more question. An outcome that the server has not confirmed is never answered
 * by a second restore: from then on this only reads.
 */
export function createRestore({ state, view, tours, loading, runtime, api }: RestoreSurroundings) {
  async function apply(): Promise<void> {
    const { preview } = state;
    if (!preview || preview.localInvalid || !preview.previewToken || !canApply(state)) return;
    tours.suspend("critical-dialog");
    const isConfirmed = await askToRestore(preview);
    if (!isConfirmed || state.applying || state.preview !== preview) {
      view.render();
      return;
    }
    tours.stopStarting();
    Object.assign(state, { applying: true, hasApplied: true, notice: null, success: null });
    view.render();
    const [answer] = await Promise.allSettled([api.applyRecovery(preview.source.id, preview.previewToken)]);
    if (answer.status === "fulfilled") await confirm(answer.value);
    else await tellFailure(answer.reason);
  }

  /** The restore is done once the normal screens have read what it has written. */
  async function confirm(result: RecoveryApplyResult): Promise<void> {
    dropPreview(state);
    const success = createAppliedSuccessState(result);
    state.success = success;
    try {
      await runtime.handleRecoveryApplyResult(result);
      success.authoritativeReloadComplete = true;
      notify(describeSuccess(result));
    } catch (error) {
      success.frontendReloadError = getErrorMessage(error, "Не удалось обновить интерфейс из актуального состояния.");
      notify({
        type: "error",
        title: "Данные изменены, но интерфейс не обновлён",
        message: "Сервер подтвердил восстановление, однако обычные экраны не смогли перечитать новое состояние.",
      });
    }
    state.applying = false;
    if (!view.isOpen()) return;
    await loading.refreshAnew({ preserveNotice: true });
    view.show("recovery-result-summary");
  }

  async function tellFailure(failure: unknown): Promise<void> {
    const error = toTasksApiError(failure);
    const notice = createOperationNotice(error);
    state.preview = null;
    state.previewError = null;
    notify({ type: notice.tone === "danger" ? "error" : "warning", title: notice.title, message: notice.message });
    state.notice = notice;
    const isUnknown = notice.action === "reload-authoritative";
    if (!isUnknown) await readHealth("recovery-apply-failure"); // a refused restore may have closed the gate too
    state.applying = false;
    if (isUnknown) await checkOutcome();
    else view.show("recovery-result-summary");
  }

  /** Reads again which data hold now, after an outcome that nobody knows. */
  async function checkOutcome(): Promise<void> {
    const { success } = state;
    if (state.notice === CHECKING) return;
    const notice = state.notice ?? { ...UNKNOWN, details: success?.frontendReloadError ?? null };
    state.notice = CHECKING;
    view.render();
    const failure = await readHealth("recovery-uncertain");
    await loading.refreshAnew({ preserveNotice: true });
    const { phase, mode } = runtime.getState();

    if (failure) {
      state.notice = toUncheckedNotice(notice, getErrorMessage(failure, ""));
      if (success) tellUnchecked(success, state.notice);
    } else if (success && phase === "ready" && mode === "normal") {
      Object.assign(success, { authoritativeReloadComplete: true, frontendReloadError: null });
      state.notice = null;
      notify({
        type: "success",
        title: "Интерфейс обновлён",
        message: "Обычные экраны перечитали подтверждённое актуальное состояние.",
      });
    } else {
      state.success = null;
      state.notice = toCheckedNotice(notice);
    }
    if (!view.isOpen()) tellUnread();
    view.show("recovery-result-summary");
  }

  /** The result stays on the screen, with its button to check once more. */
  function tellUnchecked(success: AppliedRestore, { title, message, details }: Notice): void {
    state.notice = null;
    success.frontendReloadError = details;
    showNotification({ type: "error", title, message });
  }

  /** For somebody who no longer sees the center, where the same stands in more words. */
  function notify(notification: Notification): void {
    if (!view.isOpen()) showNotification(notification);
  }

  /** Gives the failure, if there is one. */
  async function readHealth(reason: string): Promise<unknown> {
    const [read] = await Promise.allSettled([runtime.refreshHealth({ reason })]);
    return read.status === "rejected" ? read.reason : null;
  }

  /** The center goes with the mode that needed it, and its warning must not go unread. */
  function tellUnread(): void {
    if (!state.notice || state.notice === CHECKING) return;
    const { title, dataState } = state.notice;
    showNotification({ type: "warning", title, message: dataState, duration: 0 });
  }

  return { apply, checkOutcome, tellUnread };
}

function createAppliedSuccessState(result: RecoveryApplyResult): AppliedRestore {
  const { appliedAt, source, revision, nextTaskNumber, protection, transactionId, restoreMode } = result;
  return {
    appliedAt,
    source,
    revision,
    nextTaskNumber,
    protection,
    transactionId,
    restoreMode,
    authoritativeReloadComplete: false,
    frontendReloadError: null,
  };
}

function describeSuccess({ restoreMode, protection }: RecoveryApplyResult): Notification {
  const isReconciled = restoreMode === "legacy_config_reconciled";
  return {
    type: "success",
    title: isReconciled ? "Настройки из старой копии восстановлены" : "Восстановление завершено и проверено",
    message:
      "snapshotId" in protection
        ? "Перед заменой создана защитная копия прежнего состояния."
        : "Прежнее состояние сохранено для диагностики.",
  };
}
