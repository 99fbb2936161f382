/** The attachments that a request brings: the list replaces the task's whole list. */

import { cloneJson, isPlainObject } from "../../model/json.ts";
import { trimString } from "../../model/tasks/normalize.ts";
import { ATTACHMENT_TYPES, type AttachmentRecord } from "../../model/tasks/state.ts";
import {
  isAbsoluteWindowsPath,
  isLocalAttachmentType,
  type PathFindings,
  type TaskAttachmentService,
} from "./attachments.ts";
import { assertAllowedFields, assertObject, createAttachmentId, requireString, serviceError } from "./input.ts";

export interface AttachmentContext {
  /** The task's current attachments: an entry that names one keeps what it leaves out. */
  existing: AttachmentRecord[];
  timestamp: string;
  service: Pick<TaskAttachmentService, "validateTarget">;
  findings: PathFindings;
}

export function normalizeAttachmentsInput(value: unknown, context: AttachmentContext): AttachmentRecord[] {
  if (value === undefined) return cloneJson(context.existing);
  if (!Array.isArray(value)) serviceError("attachments должен быть массивом.", "TASK_ATTACHMENTS_INVALID", null, 422);
  const usedIds = new Set<string>();
  return value.map((entry, index) => normalizeAttachment(entry, index, usedIds, context));
}

/** The paths that judging the list will ask about, so that they can be looked up before its turn in the write queue. */
export function collectLocalTargets(value: unknown, existing: AttachmentRecord[]): string[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isPlainObject).flatMap((entry) => {
    const base = existing.find(({ id }) => id === trimString(entry.id));
    const target = trimString(entry.target ?? base?.target);
    return isLocalAttachmentType(trimString(entry.type ?? base?.type)) && isAbsoluteWindowsPath(target) ? [target] : [];
  });
}

/** Whether an entry leaves its type or target to the attachment that it names. */
export function needsExistingAttachments(value: unknown): boolean {
  if (!Array.isArray(value)) return false;
  return value.filter(isPlainObject).some(({ type, target }) => type == null || target == null);
}

function normalizeAttachment(
  entry: unknown,
  index: number,
  usedIds: Set<string>,
  { existing, timestamp, service, findings }: AttachmentContext,
): AttachmentRecord {
  assertObject(entry, "TASK_ATTACHMENT_INVALID");
  assertAllowedFields(entry, ["id", "type", "title", "target"], "TASK_ATTACHMENT_FIELD_FORBIDDEN");
  const textOf = (name: string, value: unknown, required = true) =>
    requireString(value, `attachments[${index}].${name}`, { required });

  const id = entry.id === undefined ? createAttachmentId() : textOf("id", entry.id);
  const base = existing.find((attachment) => attachment.id === id);
  if (entry.id !== undefined && !base) {
    serviceError("Нельзя изменить неизвестный attachment ID.", "TASK_ATTACHMENT_NOT_FOUND", { id, index }, 404);
  }
  if (usedIds.has(id)) {
    serviceError("Attachment ID повторяется в запросе.", "TASK_ATTACHMENT_ID_DUPLICATE", { id }, 422);
  }
  usedIds.add(id);

  const typeText = textOf("type", entry.type ?? base?.type);
  // Reserved for later: the attachment rules say so better than "unknown type" would.
  if (typeText === "managed_file") service.validateTarget(typeText, "reserved", findings);
  const type = ATTACHMENT_TYPES.find((known) => known === typeText);
  if (!type) {
    const details = { type: typeText, index };
    serviceError("Неизвестный attachment type.", "TASK_ATTACHMENT_TYPE_INVALID", details, 422);
  }
  const target = textOf("target", entry.target ?? base?.target);
  const title = textOf("title", entry.title ?? base?.title ?? "", false);
  service.validateTarget(type, target, findings);
  return { id, type, title, target, createdAt: base?.createdAt ?? timestamp };
}
