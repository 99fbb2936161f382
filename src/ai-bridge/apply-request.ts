import type { ApplyRequest } from "../../model/ai-bridge/imports.ts";
import { CodedError } from "../../model/coded-error.ts";
import { isPlainObject } from "../../model/json.ts";
import { isChecksum } from "../storage/checksum.ts";
import { findOtherMembers } from "./read-request.ts";
import { isToken } from "./token-registry.ts";

/** What an import that was to be applied is refused or fails with. */
export class ImportApplyError extends CodedError {
  static override readonly statusCode = 409;
}

/** How the codes and messages of one kind of import begin. */
export interface ApplyWords {
  subject: "Task Apply" | "Cards Apply";
  previewName: "Task Preview" | "Preview";
  applyCode: "AI_TASK_IMPORT_APPLY" | "AI_CARDS_APPLY";
  previewCode: "AI_TASK_IMPORT_PREVIEW" | "AI_CARDS_APPLY_PREVIEW";
}

const FIELDS = ["previewToken", "expectedPreviewChecksum", "confirmApply", "confirmDestructiveChanges"];

/** Checks forms only; whether the preview exists and is the latest one is judged where it is read. */
export function assertUnifiedApplyRequest(
  body: unknown,
  { subject, applyCode, previewCode }: ApplyWords,
): Readonly<ApplyRequest> {
  const refuse = (code: string, message: string, details: object | null = null): never => {
    throw new ImportApplyError(code, message, details, 400);
  };
  if (!isPlainObject(body)) {
    return refuse(`${applyCode}_REQUEST_INVALID`, `${subject} request должен быть JSON-объектом.`);
  }
  const fields = findOtherMembers(body, FIELDS);
  if (fields.length > 0) {
    refuse(`${applyCode}_FIELD_FORBIDDEN`, `${subject} request содержит запрещённые поля.`, { fields });
  }
  const { expectedPreviewChecksum, confirmApply, confirmDestructiveChanges } = body;
  const previewToken = typeof body.previewToken === "string" ? body.previewToken.trim() : null;
  if (!isToken(previewToken)) {
    return refuse(`${previewCode}_TOKEN_REQUIRED`, "previewToken обязателен и должен быть opaque token.");
  }
  if (!isChecksum(expectedPreviewChecksum)) {
    return refuse(`${previewCode}_CHECKSUM_MISMATCH`, "expectedPreviewChecksum должен быть SHA-256.");
  }
  if (confirmApply !== true) {
    return refuse(`${applyCode}_CONFIRMATION_REQUIRED`, "Для Apply требуется явное подтверждение.");
  }
  if (typeof confirmDestructiveChanges !== "boolean") {
    const details = { field: "confirmDestructiveChanges" };
    return refuse(`${applyCode}_REQUEST_INVALID`, "confirmDestructiveChanges должен быть boolean.", details);
  }
  return {
    previewToken,
    expectedPreviewChecksum: expectedPreviewChecksum.toLowerCase(),
    confirmApply,
    confirmDestructiveChanges,
  };
}
