import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import type { ImportIssue } from "../../../model/ai-bridge/imports.ts";
import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { TaskImportPreview, TaskImportRow } from "../../../model/ai-bridge/tasks-import.ts";
import { AI_BRIDGE_IMPORT_PREVIEW_VERSION } from "../../../model/ai-bridge/vocabulary.ts";
import { isPlainObject, stableClone } from "../../../model/json.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import { readTasksContext } from "../../tasks/store.ts";
import { compareIssues, createIssue } from "../answers/issues.ts";
import { parseStrictJson } from "../answers/strict-json.ts";
import { createBinding } from "../binding.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { checksumValue } from "../stable-json.ts";
import { attachDuplicateWarnings, detectDuplicates } from "./duplicates.ts";
import { createTaskImportModel } from "./model.ts";
import { defaultAiBridgePreviewTokenService } from "./previews.ts";
import { type TaskImportRequest, validateDecisionIndexes, validateRequestDto } from "./request.ts";
import { readRows } from "./rows.ts";
import { buildSummary } from "./summary.ts";

export interface TaskImportServiceOptions {
  recoveryGate?: AiBridgeGate;
  contextProvider?: typeof readTasksContext;
  tokenService?: Pick<typeof defaultAiBridgePreviewTokenService, "create">;
}

/** Shows what a pasted answer would change. Only what can be applied as it is shown gets a token. */
export function createAiBridgeTaskImportService({
  recoveryGate = processGate,
  contextProvider = readTasksContext,
  tokenService = defaultAiBridgePreviewTokenService,
}: TaskImportServiceOptions = {}) {
  const assertAllowed = (step = "") =>
    assertAiBridgeAllowed(recoveryGate, `ai_bridge_task_import_preview${step}`, "aiBridgeImport");

  function createPreview(body: unknown): TaskImportPreview {
    assertAllowed();
    const request = validateRequestDto(body);
    const { parsed, facts } = parseStrictJson(request.jsonText);
    assertAllowed("_state_read");
    const data = contextProvider();
    const model = createTaskImportModel(data);
    const sourceTasks = Array.isArray(parsed.tasks) ? parsed.tasks : [];
    const sourceTaskCount = sourceTasks.length;
    validateDecisionIndexes(request.decisions, sourceTaskCount);

    const { rows, errors } = readRows(parsed, sourceTasks, model);
    for (const row of rows) Object.assign(row, request.decisions.get(row.sourceIndex));
    const duplicateFindings = detectDuplicates(rows, data.state.tasks, model.enabledDateFields);
    const blockingDuplicates = attachDuplicateWarnings(rows, duplicateFindings, request.importMode);
    const selected = rows.filter((row) => row.selected);
    errors.push(...findDocumentErrors(sourceTasks, selected.length));
    const warnings = createDocumentWarnings(request, facts.fenceRemoved);
    for (const issues of [errors, warnings, ...rows.flatMap((row) => [row.errors, row.warnings])]) {
      issues.sort(compareIssues);
    }

    const importable = selected.flatMap((row) => (row.normalized && row.errors.length === 0 ? [row.normalized] : []));
    const isValid = errors.length === 0 && importable.length === selected.length;
    const { name, version } = CONTRACTS.tasks;
    const normalizedPayload = isValid ? { schema: name, version, tasks: importable } : null;
    const binding = createBinding(data);
    const { importMode } = request;
    const shown = {
      previewVersion: AI_BRIDGE_IMPORT_PREVIEW_VERSION,
      domain: "tasks",
      contract: { name, version },
      importMode,
      input: { ...facts, sourceTaskCount },
      binding,
      summary: buildSummary({
        importMode,
        sourceTaskCount,
        selectedTaskCount: selected.length,
        tasks: importable,
        state: data.state,
        enabledDateFields: model.enabledDateFields,
      }),
      tasks: rows,
      errors,
      warnings,
      duplicateFindings,
      normalizedPayloadChecksum: normalizedPayload && checksumValue(normalizedPayload),
    } as const;
    // Without times and tokens: the same answer over the same data always has the same checksum.
    const previewChecksum = checksumValue({ ...shown, normalizedPayload });
    const eligibleForApply = isValid && blockingDuplicates.size === 0;
    if (eligibleForApply) assertAllowed("_registry_write");
    const kept = eligibleForApply && tokenService.create({ previewChecksum, binding, importMode, tasks: importable });
    return stableClone({
      ...shown,
      state: isValid ? stateOf(shown) : "invalid",
      previewChecksum,
      eligibleForApply,
      previewToken: kept ? kept.token : null,
      previewExpiresAt: kept ? kept.expiresAt : null,
    });
  }

  return { createPreview };
}

export const defaultAiBridgeTaskImportService = createAiBridgeTaskImportService();

/** What is wrong with the answer as a whole, beyond what its schema says. */
function findDocumentErrors(sourceTasks: unknown[], selectedTaskCount: number): ImportIssue[] {
  const errors: ImportIssue[] = [];
  const max = AI_BRIDGE_IMPORT_LIMITS.maxTotalUrlAttachments;
  const lists = sourceTasks.map((task) => (isPlainObject(task) ? task.urlAttachments : null));
  const total = lists.reduce<number>((sum, list) => sum + (Array.isArray(list) ? list.length : 0), 0);
  if (total > max) {
    const message = "Превышен общий лимит URL attachments в пакете.";
    const place = { path: "tasks", field: "urlAttachments", details: { total, max } };
    errors.push(createIssue("AI_TASK_IMPORT_ARRAY_LIMIT_EXCEEDED", message, place));
  }
  if (selectedTaskCount === 0) {
    const message = "Для Preview должна быть выбрана хотя бы одна задача.";
    errors.push(createIssue("AI_TASK_IMPORT_SELECTION_EMPTY", message, { path: "taskDecisions" }));
  }
  return errors;
}

function createDocumentWarnings({ importMode }: TaskImportRequest, fenceRemoved: boolean): ImportIssue[] {
  const warnings: ImportIssue[] = [];
  const warn = (code: string, message: string, path: string) =>
    warnings.push(createIssue(`AI_TASK_IMPORT_${code}`, message, { severity: "warning", path }));
  if (importMode === "replace") {
    const message =
      "Replace all tasks удалит все существующие задачи и их связи после отдельного подтверждения на Stage 5.";
    warn("REPLACE_DESTRUCTIVE", message, "importMode");
  }
  if (fenceRemoved) warn("FENCE_REMOVED", "Один внешний JSON code fence был безопасно удалён.", "jsonText");
  return warnings;
}

function stateOf({ warnings, tasks }: { warnings: ImportIssue[]; tasks: readonly TaskImportRow[] }) {
  const isChanged = tasks.some((row) => row.warnings.length > 0 || row.normalizedValues.length > 0);
  return warnings.length > 0 || isChanged ? "warning" : "ready";
}
