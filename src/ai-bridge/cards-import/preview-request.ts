import type { CardsImportPreviewRequest } from "../../../model/ai-bridge/cards-import.ts";
import { isPlainObject, type JsonObject } from "../../../model/json.ts";
import { findOtherMembers } from "../request-walk.ts";
import { isToken } from "../token-registry.ts";
import { AiBridgeCardsImportError } from "./cards-import-error.ts";

export function validateCardsPreviewRequest(body: unknown): Required<CardsImportPreviewRequest> {
  if (!isPlainObject(body)) {
    const message = "Request body должен быть JSON-объектом.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_REQUEST_INVALID", message, null, 400);
  }
  assertAllowedFields(body, ["jsonText", "promptContextToken"], "AI_CARDS_IMPORT_REQUEST_FIELD_FORBIDDEN");
  const { jsonText, promptContextToken = null } = body;
  if (typeof jsonText !== "string") {
    const message = "Поле jsonText должно быть строкой.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_TEXT_REQUIRED", message, null, 400);
  }
  if (promptContextToken !== null && !isToken(promptContextToken)) {
    const message = "Prompt Context token имеет недопустимый формат.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_PROMPT_CONTEXT_TOKEN_NOT_FOUND", message, null, 404);
  }
  return { jsonText, promptContextToken };
}

export function assertAllowedFields(record: JsonObject, allowed: readonly string[], code: string): void {
  const fields = findOtherMembers(record, allowed);
  if (fields.length === 0) return;
  throw new AiBridgeCardsImportError(code, "Request содержит неподдерживаемые поля.", { fields }, 400);
}
