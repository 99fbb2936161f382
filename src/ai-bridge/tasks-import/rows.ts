import type { ImportIssue } from "../../../model/ai-bridge/imports.ts";
import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { TaskImportRow } from "../../../model/ai-bridge/tasks-import.ts";
import type { JsonObject } from "../../../model/json.ts";
import { createIssue } from "../answers/issues.ts";
import { type SchemaIssue, validateJsonSchema } from "../answers/schema-validator.ts";
import { createTaskImportSchema } from "../answers/task-schema.ts";
import { createConstraints, type TaskImportModel } from "./model.ts";
import { normalizeTask } from "./normalize-task.ts";

/** One row for each element of the answer's list with all that is wrong with it, and the errors of no single one. */
export function readRows(
  document: JsonObject,
  sourceTasks: unknown[],
  model: TaskImportModel,
): { rows: TaskImportRow[]; errors: ImportIssue[] } {
  const { maxTasks, maxValidationErrors } = AI_BRIDGE_IMPORT_LIMITS;
  const schema = createTaskImportSchema({ ...createConstraints(model), maxTasks });
  const rows = sourceTasks.map((task, sourceIndex) => normalizeTask(task, sourceIndex, model));
  const errors: ImportIssue[] = [];
  const issues = validateJsonSchema(document, schema, { maxErrors: Number.POSITIVE_INFINITY });
  for (const [count, issue] of issues.entries()) {
    const row = rows[Number(/^tasks\[(\d+)\]/.exec(issue.path)?.[1])];
    // Beyond the limit one error is enough for each task: without any it would pass for a sound one.
    if (count >= maxValidationErrors && (row?.errors ?? errors).length > 0) continue;
    if (!row) errors.push(createDocumentIssue(issue));
    else if (!isExplained(issue, row)) row.errors.push(createDocumentIssue(issue, row));
  }
  refuseRepeatedKeys(rows);
  return { rows, errors };
}

function createDocumentIssue({ code, message, path, details }: SchemaIssue, row?: TaskImportRow): ImportIssue {
  const { sourceIndex = null, clientKey = null } = row ?? {};
  return createIssue(code, message, { sourceIndex, clientKey: clientKey || null, path: path || "$", details });
}

/** What the schema can only call wrong, the test against the stored data has explained. */
function isExplained({ code, path }: SchemaIssue, { errors }: TaskImportRow): boolean {
  return /_(?:VALUE_INVALID|FIELD_FORBIDDEN)$/.test(code) && errors.some((error) => error.path === path);
}

function refuseRepeatedKeys(rows: TaskImportRow[]): void {
  const firstRows = new Map<string, number>();
  for (const { clientKey, sourceIndex, errors } of rows) {
    if (clientKey === null) continue;
    const firstSourceIndex = firstRows.get(clientKey);
    if (firstSourceIndex === undefined) {
      firstRows.set(clientKey, sourceIndex);
      continue;
    }
    const message = "clientKey повторяется внутри импортируемого пакета.";
    const place = { sourceIndex, clientKey, path: `tasks[${sourceIndex}].clientKey`, field: "clientKey" };
    const details = { firstSourceIndex };
    errors.push(createIssue("AI_TASK_IMPORT_CLIENT_KEY_DUPLICATE", message, { ...place, details }));
  }
}
