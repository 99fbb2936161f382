import {
  CARD_ACKNOWLEDGEMENTS,
  type CardAcknowledgements,
  type CardMapping,
  type CardsImportPreviewRequest,
  type CardsMappingRequest,
  LIFECYCLE_ACTIONS,
  type LifecycleResolution,
  type LinkDecision,
} from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { CodedError } from "../../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../../model/json.ts";
import { isChecksum } from "../../storage/checksum.ts";
import { findOtherMembers } from "../read-request.ts";
import { isToken } from "../token-registry.ts";

const { maxMappings, maxLinksPerCard } = AI_BRIDGE_CARDS_IMPORT_LIMITS;
const MAPPING_INVALID = "AI_CARDS_IMPORT_MAPPING_INVALID";
const RESOLUTION_INVALID = "AI_CARDS_IMPORT_LIFECYCLE_RESOLUTION_INVALID";

/** A request for a cards import that can't be carried out; what is wrong with the answer itself are issues. */
export class AiBridgeCardsImportError extends CodedError {
  static override readonly statusCode = 422;
}

export function validateCardsPreviewRequest(body: unknown): Required<CardsImportPreviewRequest> {
  assertObject(body, "Request body должен быть JSON-объектом.", null, "AI_CARDS_IMPORT_REQUEST_INVALID");
  assertAllowedFields(body, ["jsonText", "promptContextToken"], "AI_CARDS_IMPORT_REQUEST_FIELD_FORBIDDEN");
  const { jsonText, promptContextToken = null } = body;
  if (typeof jsonText !== "string") {
    return refuse("Поле jsonText должно быть строкой.", null, "AI_CARDS_IMPORT_TEXT_REQUIRED");
  }
  if (promptContextToken !== null && !isToken(promptContextToken)) {
    const code = "AI_CARDS_IMPORT_PROMPT_CONTEXT_TOKEN_NOT_FOUND";
    return refuse("Prompt Context token имеет недопустимый формат.", null, code, 404);
  }
  return { jsonText, promptContextToken };
}

export interface ValidatedMappingRequest extends CardsMappingRequest {
  mappings: (CardMapping & { clientKey: string })[];
  lifecycleResolutions: LifecycleResolution[];
}

/** Checks forms only; whether the preview has what the rows name is judged where it is read. */
export function validateCardsMappingRequest(body: unknown): ValidatedMappingRequest {
  assertObject(body, "Request body должен быть JSON-объектом.", null);
  const members = ["previewToken", "expectedPreviewChecksum", "mappings", "lifecycleResolutions"];
  assertAllowedFields(body, members, MAPPING_INVALID);
  const { previewToken, expectedPreviewChecksum, mappings, lifecycleResolutions = [] } = body;
  if (!isToken(previewToken)) {
    return refuse("Preview token не найден.", null, "AI_CARDS_IMPORT_PREVIEW_TOKEN_NOT_FOUND", 404);
  }
  if (!isChecksum(expectedPreviewChecksum)) {
    const message = "expectedPreviewChecksum должен быть SHA-256.";
    return refuse(message, null, "AI_CARDS_IMPORT_PREVIEW_STALE", 409);
  }
  if (!isListUpTo(maxMappings, mappings)) {
    const code = "AI_CARDS_IMPORT_MAPPING_LIMIT_EXCEEDED";
    return refuse("Mappings имеет недопустимый размер.", { maxMappings }, code);
  }
  const earlierKeys = new Set<string>();
  const rows = mappings.map((row, index) => validateMapping(row, index, earlierKeys));
  if (!isListUpTo(maxMappings, lifecycleResolutions)) {
    return refuse("lifecycleResolutions имеет недопустимый размер.", null, RESOLUTION_INVALID);
  }
  return {
    previewToken,
    expectedPreviewChecksum: expectedPreviewChecksum.toLowerCase(),
    mappings: rows,
    lifecycleResolutions: lifecycleResolutions.map(validateResolution),
  };
}

function validateMapping(
  row: unknown,
  index: number,
  earlierKeys: Set<string>,
): ValidatedMappingRequest["mappings"][0] {
  const place = { index };
  assertObject(row, "Mapping должен быть объектом.", place);
  assertAllowedFields(row, ["clientKey", "included", "target", "acknowledgements", "linkDecisions"], MAPPING_INVALID);
  const clientKey = readNewKey(row.clientKey, "Mapping", place, earlierKeys);
  const { included, target = null, acknowledgements = {}, linkDecisions = [] } = row;
  if (typeof included !== "boolean") return refuse("Mapping included должен быть boolean.", place);
  return {
    clientKey,
    included,
    target: target === null ? null : validateTarget(target, place),
    acknowledgements: validateAcknowledgements(acknowledgements, index),
    linkDecisions: validateLinkDecisions(linkDecisions, index),
  };
}

function validateTarget(target: unknown, place: { index: number }): CardMapping["target"] {
  assertObject(target, "Mapping target должен быть объектом.", place);
  assertAllowedFields(target, ["workspaceId", "slot"], MAPPING_INVALID);
  const { workspaceId, slot } = target;
  if (!isFilledText(workspaceId)) return refuse("target.workspaceId обязателен.", place);
  if (!Number.isInteger(slot)) {
    return refuse("target.slot должен быть целым числом.", place, "AI_CARDS_IMPORT_SLOT_INVALID");
  }
  return { workspaceId: workspaceId.trim(), slot: slot as number };
}

function validateAcknowledgements(value: unknown, index: number): CardAcknowledgements {
  assertObject(value, "acknowledgements должен быть объектом.", { index });
  assertAllowedFields(value, CARD_ACKNOWLEDGEMENTS, MAPPING_INVALID);
  const given = CARD_ACKNOWLEDGEMENTS.map((field): [string, boolean] => {
    const { [field]: isGiven = false } = value;
    return [
      field,
      typeof isGiven === "boolean" ? isGiven : refuse("Acknowledgement должен быть boolean.", { index, field }),
    ];
  });
  return Object.fromEntries(given) as CardAcknowledgements;
}

function validateLinkDecisions(value: unknown, index: number): LinkDecision[] {
  if (!isListUpTo(maxLinksPerCard, value)) return refuse("linkDecisions имеет недопустимый размер.", { index });
  const earlierKeys = new Set<string>();
  return value.map((decision, linkIndex) => {
    const place = { index, linkIndex };
    assertObject(decision, "Link decision должен быть объектом.", place);
    assertAllowedFields(decision, ["clientKey", "included", "duplicateAcknowledged"], MAPPING_INVALID);
    const clientKey = readNewKey(decision.clientKey, "Link decision", place, earlierKeys);
    const { included, duplicateAcknowledged = false } = decision;
    if (typeof included !== "boolean") return refuse("Link decision included должен быть boolean.", place);
    if (typeof duplicateAcknowledged !== "boolean") return refuse("duplicateAcknowledged должен быть boolean.", place);
    return { clientKey, included, duplicateAcknowledged };
  });
}

function validateResolution(resolution: unknown, index: number): LifecycleResolution {
  const place = { index };
  assertObject(resolution, "Lifecycle resolution должен быть объектом.", place, RESOLUTION_INVALID);
  assertAllowedFields(resolution, ["resolutionRef", "action", "replacementProjectRef"], RESOLUTION_INVALID);
  const { resolutionRef, replacementProjectRef } = resolution;
  if (!isFilledText(resolutionRef)) return refuse("resolutionRef обязателен.", place, RESOLUTION_INVALID);
  const action = LIFECYCLE_ACTIONS.find((allowed) => allowed === resolution.action);
  if (!action) return refuse("Lifecycle action недопустим.", place, RESOLUTION_INVALID);
  const decision = { resolutionRef: resolutionRef.trim(), action };
  if (action !== "replace") return { ...decision, replacementProjectRef: null };
  if (!isFilledText(replacementProjectRef)) {
    return refuse("replacementProjectRef обязателен для replace.", place, RESOLUTION_INVALID);
  }
  return { ...decision, replacementProjectRef: replacementProjectRef.trim() };
}

function assertAllowedFields(record: JsonObject, allowed: readonly string[], code: string): void {
  const fields = findOtherMembers(record, allowed);
  if (fields.length > 0) refuse("Request содержит неподдерживаемые поля.", { fields }, code);
}

function readNewKey(value: unknown, owner: string, place: object, earlierKeys: Set<string>): string {
  if (!isFilledText(value)) return refuse(`${owner} clientKey обязателен.`, place);
  if (earlierKeys.has(value)) refuse(`${owner} clientKey повторяется.`, place);
  earlierKeys.add(value);
  return value;
}

function assertObject(
  value: unknown,
  message: string,
  place: object | null,
  code = MAPPING_INVALID,
): asserts value is JsonObject {
  if (!isPlainObject(value)) refuse(message, place, code);
}

function isListUpTo(most: number, value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length <= most;
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

function refuse(message: string, details: object | null, code = MAPPING_INVALID, statusCode = 400): never {
  throw new AiBridgeCardsImportError(code, message, details, statusCode);
}
