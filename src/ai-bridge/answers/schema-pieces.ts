/** What the schemas of both answers are made of. */

import type { ImportContract } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { type JsonObject, stableClone } from "../../../model/json.ts";

const { maxClientKeyLength, maxUrlLength } = AI_BRIDGE_PROMPT_LIMITS;

/** An answer: the name of its contract, and a list of proposals that is never empty. */
export function answerSchema(
  { domain, name, version }: ImportContract,
  title: string,
  items: JsonObject,
  maxItems: number,
): JsonObject {
  const list = { type: "array", minItems: 1, maxItems, items };
  return stableClone({
    $schema: "https://json-schema.org/draft/2020-12/schema",
    title,
    ...exactObject({ schema: { const: name }, version: { const: version }, [domain]: list }),
  });
}

/** An object with all of these members and no others. */
export function exactObject(properties: Record<string, JsonObject>): JsonObject {
  return { type: "object", additionalProperties: false, required: Object.keys(properties), properties };
}

export function nonEmptyText(maxLength: number, pattern?: string): JsonObject {
  return { type: "string", minLength: 1, maxLength, ...(pattern && { pattern }) };
}

export function oneOf(values: readonly string[]): JsonObject {
  return { type: "string", enum: [...values] };
}

export function orNull(schema: JsonObject): JsonObject {
  return { anyOf: [schema, { type: "null" }] };
}

export const clientKey = nonEmptyText(maxClientKeyLength, "^[A-Za-z0-9_-]+$");
/** No user name, query or fragment can pass. */
export const webAddress = nonEmptyText(maxUrlLength, "^https?://[^/?#@\\s]+(?:/[^?#\\s]*)?$");

export function wholeNumberOr(fallback: number, value: unknown): number {
  return Number.isInteger(value) ? (value as number) : fallback;
}
