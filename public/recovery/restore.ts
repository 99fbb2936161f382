import type { RecoveryApplyResult } from "../../model/recovery.ts";
import type { Runtime } from "../runtime/runtime.ts";
import { toTasksApiError } from "../tasks/api-error.ts";
import { getErrorMessage } from "../ui/api-error.ts";
import { showErrorNotification, showNotification } from "../ui/notifications.ts";
import type { Loading } from "./loading.ts";
import { CHECKING, createOperationNotice, toCheckedNotice, toUncheckedNotice, UNKNOWN } from "./notices.ts";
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
    if (!preview?.previewToken || !canApply(state)) return;
    tours.suspend("critical-dialog");
    if (!(await askToRestore(preview)) || state.preview !== preview) {
      view.render();
      return;
    }
    Object.assign(state, { wizardStep: 4, notice: null, success: null });
    view.render();
    const [answer] = await Promise.allSettled([api.applyRecovery(preview.source.id, preview.previewToken)]);
    if (answer.status === "fulfilled") await confirm(answer.value);
    else await tellFailure(answer.reason);
  }

  /** The restore is done once the normal screens have read what it has written. */
  async function confirm(result: RecoveryApplyResult): Promise<void> {
    dropPreview(state);
    const { config, tasks, ...facts } = result; // the documents are for the screens that show them
    const success: AppliedRestore = { ...facts, authoritativeReloadComplete: false, frontendReloadError: null };
    state.success = success;
    try {
      await runtime.handleRecoveryApplyResult(result);
      confirmReload(success);
      tellSuccess(result);
    } catch (error) {
      success.frontendReloadError = getErrorMessage(error, "Не удалось обновить интерфейс из актуального состояния.");
      showNotification({
        type: "error",
        title: "Данные изменены, но интерфейс не обновлён",
        message: "Сервер подтвердил восстановление, однако обычные экраны не смогли перечитать новое состояние.",
      });
    }
    state.wizardStep = 5;
    await loading.refresh();
    view.show("recovery-result-summary");
  }

  async function tellFailure(failure: unknown): Promise<void> {
    const notice = createOperationNotice(toTasksApiError(failure));
    const { tone, title, message, action } = notice;
    state.preview = null;
    state.notice = notice;
    showNotification({ type: tone === "danger" ? "error" : "warning", title, message });
    if (action === "reload-authoritative") return checkOutcome();
    await readHealth("recovery-apply-failure"); // a refused restore may have closed the gate too
    state.wizardStep = 5;
    view.show("recovery-result-summary");
  }

  /** Reads again which data hold now, after an outcome that nobody knows. */
  async function checkOutcome(): Promise<void> {
    const { success } = state;
    const notice = state.notice ?? UNKNOWN;
    if (notice === CHECKING) return;
    Object.assign(state, { wizardStep: 5, notice: CHECKING });
    view.render();
    const failure = await readHealth("recovery-uncertain");
    await loading.refresh();
    if (success) {
      state.notice = null;
      tellReload(success, failure);
    } else {
      state.notice = failure ? toUncheckedNotice(notice, getErrorMessage(failure, "")) : toCheckedNotice(notice);
    }
    view.show("recovery-result-summary");
  }

  /** Gives the failure, if there is one. */
  async function readHealth(reason: string): Promise<unknown> {
    const [read] = await Promise.allSettled([runtime.refreshHealth({ reason })]);
    return read.status === "rejected" ? read.reason : null;
  }

  return { apply, checkOutcome };
}

/** The normal screens have read what the restore has written. */
export function confirmReload(restore: AppliedRestore): void {
  restore.authoritativeReloadComplete = true;
  restore.frontendReloadError = null;
}

/** That the data were replaced is certain; it was the page that had not read them. */
function tellReload(restore: AppliedRestore, failure: unknown): void {
  if (failure) {
    showErrorNotification(failure, "", "Не удалось перечитать актуальное состояние");
    return;
  }
  confirmReload(restore);
  showNotification({
    type: "success",
    title: "Интерфейс обновлён",
    message: "Обычные экраны перечитали подтверждённое актуальное состояние.",
  });
}

function tellSuccess({ restoreMode, protection }: RecoveryApplyResult): void {
  showNotification({
    type: "success",
    title:
      restoreMode === "legacy_config_reconciled"
        ? "Настройки из старой копии восстановлены"
        : "Восстановление завершено и проверено",
    message:
      "snapshotId" in protection
        ? "Перед заменой создана защитная копия прежнего состояния."
        : "Прежнее состояние сохранено для диагностики. Если часть данных уцелела, она осталась в списке копий.",
  });
}
