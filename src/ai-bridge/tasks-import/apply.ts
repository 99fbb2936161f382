/*
 * Applies a previewed task import to the task store. createImportApply runs the operation and gets
 * three callbacks from here: one asks for confirmation, one writes through mutateTasksState, and
 * settleFailure translates a failure into an error and a fate for the preview token. The write is
 * tied to the preview by its revision and checksums, so data that changed since then are refused.
 */
import type { TaskApplyResult } from "../../../model/ai-bridge/tasks-import.ts";
import { CodedError, errorCode } from "../../../model/coded-error.ts";
import { isPlainObject } from "../../../model/json.ts";
import { TaskValidationError } from "../../../model/tasks/validation-error.ts";
import { nowIso } from "../../tasks/input.ts";
import { defaultTasksStore, type TasksStore } from "../../tasks/store.ts";
import type { StoreMutationContext } from "../../tasks/task-change.ts";
import { type ApplyOptions, createImportApply, type FailedApply, hasBegunWriting } from "../apply.ts";
import { ImportApplyError } from "../apply-request.ts";
import { createBinding } from "../binding.ts";
import { importTasks } from "./imported-state.ts";
import { defaultAiBridgePreviewTokenService, type TaskImportRegistryPayload } from "./previews.ts";

/**
 * Lets a caller supply its own token service, store or clock; the remaining options go on to
 * createImportApply.
 */
export interface TaskImportApplyOptions extends ApplyOptions {
  tokenService?: typeof defaultAiBridgePreviewTokenService;
  taskStore?: Pick<TasksStore, "mutateTasksState">;
  now?: () => Date;
}

export function createAiBridgeTaskImportApplyService({
  tokenService = defaultAiBridgePreviewTokenService,
  taskStore = defaultTasksStore,
  now = () => new Date(),
  ...options
}: TaskImportApplyOptions = {}) {
  return createImportApply<TaskImportRegistryPayload, TaskApplyResult>(
    {
      operation: "task_import",
      subject: "Task Apply",
      previewName: "Task Preview",
      applyCode: "AI_TASK_IMPORT_APPLY",
      previewCode: "AI_TASK_IMPORT_PREVIEW",
      previews: tokenService,
      settle: settleFailure,

      assertConfirmed({ importMode }, { confirmDestructiveChanges }) {
        // Any mode but add needs the confirmation, so a mode introduced later is treated as
        // destructive until it is exempted here.
        if (importMode === "add" || confirmDestructiveChanges) return;
        const message = "Task Replace требует отдельного destructive confirmation.";
        throw new ImportApplyError("AI_TASK_IMPORT_APPLY_DESTRUCTIVE_CONFIRMATION_REQUIRED", message, null, 400);
      },

      async write({ payload }, _request, { assertAllowed, onPhase }) {
        const { binding, previewChecksum } = payload;
        // Filled by the mutate callback and read after the store has returned, which is why the
        // result below needs a cast.
        let summary: TaskApplyResult["summary"] | undefined;
        // The preview's revision is passed as the expected one; a conflict comes back as
        // TASKS_REVISION_CONFLICT, which settleFailure turns into a stale preview.
        const { revision, commitOutcome, snapshot } = await taskStore.mutateTasksState({
          expectedRevision: binding.taskRevision,
          reason: "pre_ai_task_import_apply",
          protectedSnapshot: true,
          commitPolicy: "verified_or_fail_closed",
          assertAllowedInsideQueue: assertAllowed,
          onPhase,
          // Permission is asked again here and in mutate, since it may have been withdrawn after
          // the apply began.
          preflight(context) {
            assertAllowed("preflight");
            assertSameData(payload, context);
          },
          // The state is changed in place by importTasks; only the summary is kept from its
          // result.
          mutate(state, { config }) {
            assertAllowed("mutation");
            summary = importTasks(state, config, payload, nowIso(now));
          },
        });
        const { id, createdAt, protected: isProtected } = snapshot.manifest;
        return {
          schema: "tamsel.tasks.apply.result",
          version: 1,
          operation: "task_import",
          summary: summary as TaskApplyResult["summary"],
          revision: { before: binding.taskRevision, after: revision },
          preview: { state: "consumed", checksum: previewChecksum },
          backup: { id, createdAt, protected: isProtected === true },
          commit: { outcome: commitOutcome },
          reload: { dashboard: false, tasks: true },
        };
      },
    },
    options,
  );
}

export const defaultAiBridgeTaskImportApplyService = createAiBridgeTaskImportApplyService();

/**
 * Initialised after the default service above is built. That works because the callbacks read it
 * only when an apply runs.
 */
const STALE = "AI_TASK_IMPORT_PREVIEW_STALE";

/** The revision alone doesn't tell: somebody may have changed the files by hand. */
function assertSameData({ binding }: TaskImportRegistryPayload, context: StoreMutationContext): void {
  const { configChecksum, currentState: state } = context;
  // Compared first, because the config checksum also goes into createBinding: a changed config
  // gets its own message this way.
  if (configChecksum !== binding.configChecksum) {
    throw new ImportApplyError(STALE, "Task Import Preview устарел: Config checksum изменилась.");
  }
  if (createBinding({ configChecksum, state }).sourceChecksum !== binding.sourceChecksum) {
    throw new ImportApplyError(STALE, "Task Import Preview устарел: authoritative source checksum изменилась.");
  }
}

/**
 * The token's fate depends on how far the apply came: released when nothing was written,
 * invalidated when the preview no longer fits or is refused, failed or uncertain when writing may
 * have begun.
 */
function settleFailure(error: unknown, phases: ReadonlySet<string>): FailedApply {
  const code = errorCode(error) ?? "";
  const details = error instanceof CodedError && isPlainObject(error.details) ? error.details : {};
  const { causeCode = null } = details;
  // Adds the common prefix: PREVIEW_STALE becomes AI_TASK_IMPORT_PREVIEW_STALE, the same code as
  // STALE.
  const raise = (ending: string, message: string, statusCode: number, details: object | null = null) =>
    new ImportApplyError(`AI_TASK_IMPORT_${ending}`, message, details, statusCode);
  switch (code) {
    case "TASKS_REVISION_CONFLICT": {
      const message = "Task Import Preview устарел: Task revision изменилась.";
      return { token: "invalidated", reason: "stale_revision", error: raise("PREVIEW_STALE", message, 409, details) };
    }
    case STALE:
      return { token: "invalidated", reason: code, error };
    // The backup comes before the import, so its failure leaves the tasks untouched and the token
    // is released.
    case "TASKS_SNAPSHOT_FAILED": {
      const message = "Protected backup не создан. Task Import не начинался.";
      const failure = raise("BACKUP_FAILED", message, 500, { causeCode });
      return { token: "released", reason: "backup_failed_before_write", error: failure };
    }
    // The outcome of the commit is unknown, so the token can be neither released nor called
    // failed. The ambiguity record goes along with the error.
    case "TASKS_COMMIT_STATE_AMBIGUOUS": {
      const ambiguity = {
        code: "AI_TASK_IMPORT_COMMIT_STATE_AMBIGUOUS",
        message: "Состояние Task Import commit неоднозначно.",
      };
      const message = `${ambiguity.message} Требуется Recovery.`;
      return { token: "uncertain", reason: code, error: raise("COMMIT_STATE_AMBIGUOUS", message, 503), ambiguity };
    }
    case "TASKS_ATOMIC_WRITE_FAILED": {
      const message = "Atomic запись Task Import не выполнена. Исходный state сохранён или восстановлен.";
      const { commitState = null } = details;
      return {
        token: "failed",
        reason: code,
        error: raise("ATOMIC_WRITE_FAILED", message, 500, { commitState, causeCode }),
      };
    }
    // One code, two fates: a block before the first write releases the token, a later one leaves
    // the result uncertain.
    case "RECOVERY_GATE_BLOCKED":
      return hasBegunWriting(phases)
        ? { token: "uncertain", reason: "recovery_gate_after_write", error }
        : { token: "released", reason: "recovery_gate_before_write", error };
  }
  // The underscore matters: TASK_ codes count as refusals by the domain, while the store's TASKS_
  // codes don't match and go on to the general case below.
  const isRefused = /^(?:TASK|PROJECT)_|^AI_TASK_IMPORT_DOMAIN_VALIDATION_FAILED$/.test(code);
  if (isRefused || error instanceof TaskValidationError) {
    const message = "Task Import candidate не прошёл полную domain validation.";
    const refusal = raise("DOMAIN_VALIDATION_FAILED", message, 422);
    return { token: "invalidated", reason: "domain_validation_failed", error: refusal };
  }
  // For everything else, including errors without a code, the phases seen so far decide. The
  // original error is passed on unchanged.
  return hasBegunWriting(phases)
    ? { token: "failed", reason: "apply_failed_after_write", error }
    : { token: "released", reason: "apply_failed_before_write", error };
}
