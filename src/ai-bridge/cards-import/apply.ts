import type { CardsApplyResult } from "../../../model/ai-bridge/cards-import.ts";
import type { ApplyRequest } from "../../../model/ai-bridge/imports.ts";
import { mutateConfigAndTasks, type TasksStore } from "../../tasks/store.ts";
import { type ApplyOptions, type ApplySteps, createImportApply } from "../apply.ts";
import { ImportApplyError } from "../apply-request.ts";
import { checksumDashboard } from "../binding.ts";
import { importedDashboards } from "../prompts/prompt-contexts.ts";
import { checksumValue } from "../stable-json.ts";
import type { TokenEntry } from "../token-registry.ts";
import { type ApplicablePayload, buildCandidate } from "./candidate.ts";
import { settleFailedApply, translateRefusal } from "./failed-apply.ts";
import { type CardsImportPayload, type CardsPreviews, defaultCardsPreviews } from "./import-payload.ts";
import { bindToData } from "./snapshot.ts";

export interface CardsImportApplyOptions extends ApplyOptions {
  previewRegistry?: CardsPreviews;
  taskStore?: Pick<TasksStore, "mutateConfigAndTasks">;
  now?: () => Date;
}

/** Writes a placement that the user has confirmed to the dashboard, and its consequences to the tasks: both or neither. */
export function createAiBridgeCardsImportApplyService({
  previewRegistry: previews = defaultCardsPreviews,
  taskStore = { mutateConfigAndTasks },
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
    let summary = {} as CardsApplyResult["summary"];
    const result = await taskStore.mutateConfigAndTasks({
      expectedRevision: binding.taskRevision,
      allowAnyTaskRevision: !binding.tasksBindingRequired,
      expectedConfigChecksum: binding.configChecksum,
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
      preflight({ configChecksum, currentState: state }) {
        assertAllowed("preflight");
        if (!binding.tasksBindingRequired) return;
        if (bindToData({ configChecksum, state }).sourceChecksum === binding.sourceChecksum) return;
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
