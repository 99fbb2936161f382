/** What a project lifecycle request may hold. */

import { CodedError } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import type { LifecycleApplyRequest, LifecycleOperation, ProjectResolution } from "../../model/tasks/api.ts";
import { isChecksum } from "../storage/checksum.ts";

export const OPERATION_TYPES = {
  SET_CARD_KIND: "set_card_kind",
  DELETE_ARCHIVED_WORKSPACE: "delete_archived_workspace",
} as const;
const RESOLUTION_ACTIONS = { KEEP: "keep", UNLINK: "unlink", REPLACE: "replace" } as const;

export class ProjectLifecycleError extends CodedError {
  static override readonly statusCode = 400;
}

export function refuse(code: string, message: string, details?: unknown, statusCode?: number): never {
  throw new ProjectLifecycleError(code, message, details, statusCode);
}

export function readPreviewRequest(body: unknown): LifecycleOperation {
  assertRecord(body, "PROJECT_LIFECYCLE_PREVIEW_PAYLOAD_INVALID", "Request body");
  assertFields(body, ["operation"], "PROJECT_LIFECYCLE_PREVIEW_FIELD_FORBIDDEN");
  return normalizeOperation(body.operation);
}

/** The resolutions stay unread: they can only be judged against the projects that leave. */
export function readApplyRequest(body: unknown): Omit<LifecycleApplyRequest, "resolutions"> & { resolutions: unknown } {
  assertRecord(body, "PROJECT_LIFECYCLE_APPLY_PAYLOAD_INVALID", "Request body");
  const fields = ["operation", "resolutions", "expectedRevision", "expectedConfigChecksum", "previewToken"];
  assertFields(body, fields, "PROJECT_LIFECYCLE_APPLY_FIELD_FORBIDDEN");
  const { operation, resolutions, expectedRevision, expectedConfigChecksum, previewToken } = body;
  if (typeof expectedRevision !== "number" || !Number.isInteger(expectedRevision) || expectedRevision < 1) {
    const message = "expectedRevision должен быть положительным целым числом.";
    refuse("TASKS_EXPECTED_REVISION_INVALID", message, { expectedRevision });
  }
  if (!isChecksum(expectedConfigChecksum)) {
    const message = "expectedConfigChecksum должен быть SHA-256.";
    refuse("CONFIG_EXPECTED_CHECKSUM_INVALID", message, { expectedConfigChecksum });
  }
  if (!isChecksum(previewToken)) {
    const message = "previewToken должен быть SHA-256.";
    refuse("PROJECT_LIFECYCLE_PREVIEW_TOKEN_INVALID", message, { previewToken });
  }
  return {
    operation: normalizeOperation(operation),
    resolutions,
    expectedRevision,
    expectedConfigChecksum: expectedConfigChecksum.toLowerCase(),
    previewToken: previewToken.toLowerCase(),
  };
}

/** The order of the members counts: the operation is part of the preview token. */
function normalizeOperation(raw: unknown): LifecycleOperation {
  assertRecord(raw, "PROJECT_LIFECYCLE_OPERATION_INVALID", "operation");
  const type = requireText(raw.type, "operation.type");
  const fieldForbidden = "PROJECT_LIFECYCLE_OPERATION_FIELD_FORBIDDEN";
  if (type === OPERATION_TYPES.SET_CARD_KIND) {
    assertFields(raw, ["type", "cardId", "nextKind"], fieldForbidden);
    const cardId = requireText(raw.cardId, "operation.cardId");
    const nextKind = requireText(raw.nextKind, "operation.nextKind");
    if (nextKind === "collection" || nextKind === "project") return { type, cardId, nextKind };
    const message = "operation.nextKind должен быть collection или project.";
    return refuse("PROJECT_LIFECYCLE_CARD_KIND_INVALID", message, { nextKind }, 422);
  }
  if (type === OPERATION_TYPES.DELETE_ARCHIVED_WORKSPACE) {
    assertFields(raw, ["type", "workspaceId"], fieldForbidden);
    return { type, workspaceId: requireText(raw.workspaceId, "operation.workspaceId") };
  }
  const message = `Неподдерживаемый project lifecycle operation: ${type}.`;
  return refuse("PROJECT_LIFECYCLE_OPERATION_UNSUPPORTED", message, { type }, 422);
}

export function normalizeResolution(raw: unknown, projectId: string): ProjectResolution {
  const name = `resolutions.${projectId}`;
  assertRecord(raw, "PROJECT_LIFECYCLE_RESOLUTION_INVALID", name);
  assertFields(raw, ["action", "replacementProjectId"], "PROJECT_LIFECYCLE_RESOLUTION_FIELD_FORBIDDEN");
  const action = requireText(raw.action, `${name}.action`);
  if (action === RESOLUTION_ACTIONS.REPLACE) {
    return { action, replacementProjectId: requireText(raw.replacementProjectId, `${name}.replacementProjectId`) };
  }
  if (action !== RESOLUTION_ACTIONS.KEEP && action !== RESOLUTION_ACTIONS.UNLINK) {
    const message = `Неизвестное resolution action для ${projectId}.`;
    refuse("PROJECT_LIFECYCLE_RESOLUTION_ACTION_INVALID", message, { projectId, action }, 422);
  }
  if (raw.replacementProjectId !== undefined) {
    const message = `replacementProjectId допустим только для replace resolution (${projectId}).`;
    refuse("PROJECT_LIFECYCLE_REPLACEMENT_FORBIDDEN", message, { projectId, action }, 422);
  }
  return { action };
}

export function assertRecord(value: unknown, code: string, name: string): asserts value is JsonObject {
  if (!isPlainObject(value)) refuse(code, `${name} должен быть JSON-объектом.`);
}

function assertFields(record: JsonObject, allowed: string[], code: string): void {
  const fields = Object.keys(record).filter((name) => !allowed.includes(name));
  if (fields.length > 0) refuse(code, `Неподдерживаемые поля: ${fields.join(", ")}.`, { fields });
}

function requireText(value: unknown, fieldName: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (text !== "") return text;
  const message = `Поле ${fieldName} должно быть непустой строкой.`;
  return refuse("PROJECT_LIFECYCLE_FIELD_INVALID", message, { fieldName }, 422);
}
