import { CodedError, errorCode } from "../../../model/coded-error.ts";
import { ownMember } from "../../../model/json.ts";
import { type FailedApply, hasBegunWriting } from "../apply.ts";
import { ImportApplyError } from "../apply-request.ts";

/** What a failure after the reservation means; the first rule that fits decides. */
export function settleFailedApply(error: unknown, phases: ReadonlySet<string>): FailedApply {
  const code = errorCode(error);
  const conflict = ownMember(STORE_CONFLICTS, code ?? "");
  if (conflict) return { error: new ImportApplyError(...conflict), token: "invalidated", reason: conflict[0] };
  if (code !== null && OUTDATING_CODES.includes(code)) return { error, token: "invalidated", reason: code };
  if (code === "COORDINATED_SNAPSHOT_FAILED") {
    const message = "Unified backup не создан. Cards Apply не начинался.";
    const release = { token: "released", reason: "backup_failed_before_write", reasonIfNotReleased: code } as const;
    const details = { causeCode: errorCode((error as Error).cause) };
    return { error: new ImportApplyError("AI_CARDS_APPLY_BACKUP_FAILED", message, details, 500, error), ...release };
  }
  if (error instanceof Error && "rollbackError" in error) {
    const message = "Cards Apply rollback не завершён. Требуется startup recovery.";
    return {
      error: new ImportApplyError("AI_CARDS_APPLY_ROLLBACK_FAILED", message, null, 503, error),
      token: "uncertain",
      reason: code ?? "rollback_incomplete",
      ambiguity: {
        code: "AI_CARDS_APPLY_COMMIT_STATE_AMBIGUOUS",
        message: "Состояние Cards Apply commit неоднозначно.",
      },
    };
  }
  const isGateClosed = code === "RECOVERY_GATE_BLOCKED";
  if (!hasBegunWriting(phases)) {
    const reason = isGateClosed ? "recovery_gate_before_write" : "apply_failed_before_mutation";
    const reasonIfNotReleased = isGateClosed ? "recovery_gate_transition_failed" : "prewrite_release_failed";
    return { error, token: "released", reason, reasonIfNotReleased };
  }
  if (isGateClosed) return { error, token: "uncertain", reason: "recovery_gate_after_write" };
  return { error: describeFailedWrite(error, phases), token: "failed", reason: code ?? "apply_failed_after_journal" };
}

/** The codes by which the page knows what to do next. */
export function translateRefusal(error: unknown): unknown {
  const [code, statusCode] = ownMember(REFUSALS, errorCode(error) ?? "") ?? [];
  if (!code || !(error instanceof CodedError)) return error;
  return new ImportApplyError(code, error.message, error.details, statusCode, error);
}

const REFUSALS: Record<string, [code: string, statusCode: number]> = {
  AI_CARDS_IMPORT_PREVIEW_TOKEN_NOT_FOUND: ["AI_CARDS_APPLY_PREVIEW_INVALID", 404],
  AI_CARDS_IMPORT_PREVIEW_TOKEN_EXPIRED: ["AI_CARDS_APPLY_PREVIEW_EXPIRED", 409],
  AI_CARDS_IMPORT_PREVIEW_RESERVED: ["AI_CARDS_APPLY_PREVIEW_RESERVED", 409],
  AI_CARDS_IMPORT_PREVIEW_CONSUMED: ["AI_CARDS_APPLY_PREVIEW_CONSUMED", 409],
  AI_CARDS_IMPORT_PREVIEW_FAILED: ["AI_CARDS_APPLY_PREVIEW_FAILED", 409],
  AI_CARDS_IMPORT_PREVIEW_UNCERTAIN: ["AI_CARDS_APPLY_PREVIEW_UNCERTAIN", 503],
  AI_CARDS_IMPORT_PREVIEW_INVALIDATED: ["AI_CARDS_APPLY_PREVIEW_INVALIDATED", 409],
};

const STORE_CONFLICTS: Record<string, [code: string, message: string]> = {
  CONFIG_CHECKSUM_CONFLICT: ["AI_CARDS_APPLY_CONFIG_CHANGED", "Config изменился после Preview."],
  TASKS_REVISION_CONFLICT: ["AI_CARDS_APPLY_TASKS_CHANGED", "Tasks state изменился после Preview."],
};

/** The preview doesn't fit the data, or never could be applied: only another one helps. */
const OUTDATING_CODES = [
  "AI_CARDS_APPLY_TASKS_CHANGED",
  "AI_CARDS_APPLY_REGISTRY_TAMPERING",
  "AI_CARDS_APPLY_SLOT_INVALID",
  "AI_CARDS_APPLY_DUPLICATE_TARGET_SLOT",
  "AI_CARDS_APPLY_LIFECYCLE_RESOLUTION_INVALID",
  "AI_CARDS_APPLY_URL_UNSAFE",
];

/** The journal was written. Either all of it has been undone, or nobody could find out what the files hold. */
function describeFailedWrite(error: unknown, phases: ReadonlySet<string>): ImportApplyError {
  if (phases.has("rolled_back")) {
    const message = "Atomic Cards Apply завершился ошибкой и был полностью откачен.";
    const details = { causeCode: errorCode(error) };
    return new ImportApplyError("AI_CARDS_APPLY_ROLLBACK_SUCCEEDED", message, details, 500, error);
  }
  const message = "Не удалось подтвердить запись карточек. Обновите страницу и проверьте карточки перед повтором.";
  return new ImportApplyError("AI_CARDS_APPLY_JOURNAL_FAILED", message, null, 500, error);
}
