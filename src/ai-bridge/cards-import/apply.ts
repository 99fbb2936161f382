import type { CardsApplyResult } from "../../../model/ai-bridge/cards-import.ts";
import type { ApplyRequest } from "../../../model/ai-bridge/imports.ts";
import { CodedError, errorCode } from "../../../model/coded-error.ts";
import { ownMember } from "../../../model/json.ts";
import { mutateConfigAndTasks, readTasksContext, type TasksStore } from "../../tasks/store.ts";
import { type ApplyOptions, type ApplySteps, createImportApply, type FailedApply, hasBegunWriting } from "../apply.ts";
import { ImportApplyError } from "../apply-request.ts";
import { checksumDashboard } from "../binding.ts";
import { importedDashboards } from "../prompts/prompt-contexts.ts";
import { checksumValue } from "../stable-json.ts";
import type { TokenEntry } from "../token-registry.ts";
import { type ApplicablePayload, buildCandidate } from "./candidate.ts";
import { bindToData, type CardsImportPayload, type CardsPreviews, defaultCardsPreviews } from "./import-payload.ts";
import { rememberOwnLinks } from "./own-links.ts";

export interface CardsImportApplyOptions extends ApplyOptions {
  previewRegistry?: CardsPreviews;
  taskStore?: Pick<TasksStore, "mutateConfigAndTasks" | "readTasksContext">;
  now?: () => Date;
}

/** Writes a placement that the user has confirmed to the dashboard, and its consequences to the tasks: both or neither. */
export function createAiBridgeCardsImportApplyService({
  previewRegistry: previews = defaultCardsPreviews,
  taskStore = { mutateConfigAndTasks, readTasksContext },
  now = () => new Date(),
  ...options
}: CardsImportApplyOptions = {}) {
  async function write(
    { payload, operationId }: TokenEntry<CardsImportPayload>,
    _request: ApplyRequest,
    { assertAllowed, onPhase }: ApplySteps,
  ): Promise<CardsApplyResult> {
    assertPlaced(payload);
    const { binding, effectivePlan, previewChecksum } = payload;
    // The store compares whole files, but which workspace is open doesn't count here.
    const { config: dashboard, configChecksum } = taskStore.readTasksContext();
    if (checksumDashboard(dashboard) !== binding.configChecksum) {
      throw new ImportApplyError("AI_CARDS_APPLY_CONFIG_CHANGED", "Config изменился после Cards Preview.");
    }
    let summary = {} as CardsApplyResult["summary"];
    const result = await taskStore.mutateConfigAndTasks({
      expectedRevision: binding.taskRevision,
      allowAnyTaskRevision: !binding.tasksBindingRequired,
      expectedConfigChecksum: configChecksum,
      transactionType: "ai_cards_import_apply",
      reason: "pre_ai_cards_import_apply",
      protectedSnapshot: true,
      metadata: {
        operationId,
        sourceChecksum: binding.sourceChecksum,
        previewChecksum,
        effectivePlanChecksum: checksumValue(effectivePlan),
      },
      assertAllowedInsideQueue: assertAllowed,
      onPhase,
      preflight({ currentConfig: config, currentState: state }) {
        assertAllowed("preflight");
        if (!binding.tasksBindingRequired) return;
        if (bindToData({ config, state }).sourceChecksum === binding.sourceChecksum) return;
        const message = "Tasks state изменился после lifecycle Preview.";
        throw new ImportApplyError("AI_CARDS_APPLY_TASKS_CHANGED", message);
      },
      mutate(config, state) {
        assertAllowed("mutation");
        const candidate = buildCandidate(config, state, payload, now().toISOString());
        summary = candidate.summary;
        return { config: candidate.config, state };
      },
    });
    rememberOwnLinks(dashboard, result.config);
    const { packageChecksum } = payload.promptContext;
    if (packageChecksum) importedDashboards.set(packageChecksum, checksumDashboard(result.config));
    const { id, createdAt, protected: isProtected } = result.snapshot.manifest;
    return {
      schema: "tamsel.cards.apply.result",
      version: 1,
      operation: "cards_import",
      summary,
      revision: { before: result.previousRevision, after: result.revision },
      preview: { state: "consumed", checksum: previewChecksum },
      backup: { id, createdAt, protected: isProtected === true },
      commit: { outcome: result.commitOutcome, tasksChanged: result.tasksChanged },
      reload: { dashboard: true, tasks: result.tasksChanged },
    };
  }

  return createImportApply<CardsImportPayload, CardsApplyResult>(
    {
      operation: "cards_import",
      subject: "Cards Apply",
      previewName: "Preview",
      applyCode: "AI_CARDS_APPLY",
      previewCode: "AI_CARDS_APPLY_PREVIEW",
      previews,
      translateRefusal,
      assertApplicable: assertPlaced,
      assertConfirmed,
      write,
      settle: settleFailedApply,
    },
    options,
  );
}

export const defaultAiBridgeCardsImportApplyService = createAiBridgeCardsImportApplyService();

function assertPlaced(payload: CardsImportPayload): asserts payload is ApplicablePayload {
  if (payload.effectivePlan) return;
  throw new ImportApplyError("AI_CARDS_APPLY_PREVIEW_INVALID", "Cards Preview не пригоден для Apply.");
}

/** What loses something of a card needs the user's word twice: for the card, and for the whole. */
function assertConfirmed({ mappings }: CardsImportPayload, { confirmDestructiveChanges }: ApplyRequest): void {
  const isReplacing = mappings.some(
    ({ included, acknowledgements }) => included && acknowledgements.destructiveReplace,
  );
  if (!isReplacing || confirmDestructiveChanges) return;
  const message = "Destructive Cards Apply требует отдельного подтверждения.";
  throw new ImportApplyError("AI_CARDS_APPLY_DESTRUCTIVE_CONFIRMATION_REQUIRED", message, null, 400);
}

/** What a failure after the reservation means; the first rule that fits decides. */
function settleFailedApply(error: unknown, phases: ReadonlySet<string>): FailedApply {
  const code = errorCode(error);
  const conflict = ownMember(STORE_CONFLICTS, code ?? "");
  if (conflict) return { error: new ImportApplyError(...conflict), token: "invalidated", reason: conflict[0] };
  if (code !== null && OUTDATING_CODES.includes(code)) return { error, token: "invalidated", reason: code };
  if (code === "COORDINATED_SNAPSHOT_FAILED") {
    const message = "Unified backup не создан. Cards Apply не начинался.";
    const details = { causeCode: errorCode((error as Error).cause) };
    const failure = new ImportApplyError("AI_CARDS_APPLY_BACKUP_FAILED", message, details, 500, error);
    return { error: failure, token: "released", reason: "backup_failed_before_write" };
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
    return { error, token: "released", reason };
  }
  if (isGateClosed) return { error, token: "uncertain", reason: "recovery_gate_after_write" };
  return { error: describeFailedWrite(error, phases), token: "failed", reason: code ?? "apply_failed_after_journal" };
}

/** The codes by which the page knows what to do next. */
function translateRefusal(error: unknown): unknown {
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
  "AI_CARDS_APPLY_CONFIG_CHANGED",
  "AI_CARDS_APPLY_TASKS_CHANGED",
  "AI_CARDS_APPLY_REGISTRY_TAMPERING",
  "AI_CARDS_APPLY_SLOT_INVALID",
  "AI_CARDS_APPLY_DUPLICATE_TARGET_SLOT",
  "AI_CARDS_APPLY_LIFECYCLE_RESOLUTION_INVALID",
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
