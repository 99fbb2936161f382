import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { IMPORT_MODES, type ImportMode, type TaskDecision } from "../../../model/ai-bridge/tasks-import.ts";
import { CodedError } from "../../../model/coded-error.ts";
import { isPlainObject } from "../../../model/json.ts";
import { findOtherMembers } from "../read-request.ts";

class AiBridgeTaskImportError extends CodedError {
  static override readonly statusCode = 400;
}

export interface TaskImportRequest {
  jsonText: string;
  importMode: ImportMode;
  /** By the task's position in the answer. */
  decisions: Map<number, TaskDecision>;
}

export function validateRequestDto(body: unknown): TaskImportRequest {
  if (!isPlainObject(body)) return refuse("REQUEST_INVALID", "Request body должен быть JSON-объектом.");
  const fields = findOtherMembers(body, ["jsonText", "importMode", "taskDecisions"]);
  if (fields.length > 0) refuse("REQUEST_FIELD_FORBIDDEN", "Request содержит неподдерживаемые поля.", { fields });
  const { jsonText, importMode, taskDecisions = [] } = body;
  if (typeof jsonText !== "string") {
    return refuse("TEXT_REQUIRED", "Поле jsonText должно быть строкой.", { field: "jsonText" });
  }
  const mode = IMPORT_MODES.find((known) => known === importMode);
  if (!mode) {
    return refuse("MODE_INVALID", "importMode должен быть add или replace.", { importMode, allowed: IMPORT_MODES });
  }
  const maxItems = AI_BRIDGE_IMPORT_LIMITS.maxTaskDecisions;
  if (!Array.isArray(taskDecisions) || taskDecisions.length > maxItems) {
    return refuse("SELECTION_INVALID", "taskDecisions должен быть массивом допустимого размера.", { maxItems });
  }
  const decisions = new Map<number, TaskDecision>();
  for (const [index, value] of taskDecisions.entries()) {
    const decision = readDecision(value, index);
    const { sourceIndex } = decision;
    if (decisions.has(sourceIndex)) {
      refuse("SELECTION_INVALID", "Для одной задачи передано несколько решений.", { sourceIndex });
    }
    decisions.set(sourceIndex, decision);
  }
  return { jsonText, importMode: mode, decisions };
}

/** Known only once the answer has been read. */
export function validateDecisionIndexes(decisions: TaskImportRequest["decisions"], sourceTaskCount: number): void {
  for (const sourceIndex of decisions.keys()) {
    if (sourceIndex < sourceTaskCount) continue;
    const message = "taskDecisions содержит неизвестный sourceIndex.";
    refuse("SELECTION_INVALID", message, { sourceIndex, sourceTaskCount });
  }
}

function readDecision(value: unknown, index: number): TaskDecision {
  const refuseDecision = (message: string, details = {}) => refuse("SELECTION_INVALID", message, { index, ...details });
  if (!isPlainObject(value)) return refuseDecision("Каждое решение должно быть объектом.");
  const fields = findOtherMembers(value, ["sourceIndex", "selected", "exactDuplicateAcknowledged"]);
  if (fields.length > 0) refuseDecision("Решение содержит неподдерживаемые поля.", { fields });
  const { sourceIndex, selected, exactDuplicateAcknowledged = false } = value;
  if (!Number.isInteger(sourceIndex) || (sourceIndex as number) < 0) {
    refuseDecision("sourceIndex должен быть неотрицательным целым числом.");
  }
  if (typeof selected !== "boolean") return refuseDecision("selected должен быть boolean.", { sourceIndex });
  if (typeof exactDuplicateAcknowledged !== "boolean") {
    return refuseDecision("exactDuplicateAcknowledged должен быть boolean.", { sourceIndex });
  }
  return { sourceIndex: sourceIndex as number, selected, exactDuplicateAcknowledged };
}

function refuse(code: string, message: string, details: object | null = null): never {
  throw new AiBridgeTaskImportError(`AI_TASK_IMPORT_${code}`, message, details);
}
