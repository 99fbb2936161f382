import type { AnswerFacts } from "../../../model/ai-bridge/imports.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS, AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { CodedError } from "../../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../../model/json.ts";
import { checksumText } from "../../storage/checksum.ts";
import { type AnswerLimits, type FailAnswer, inspectJson } from "./inspect-json.ts";

export interface StrictJsonOptions {
  limits: AnswerLimits & { maxJsonTextBytes: number };
  /** Begins the code of every refusal. */
  codePrefix: string;
  /** Ends the code of the refusal of text around the JSON. */
  surroundingTextCode: string;
}

export interface StrictJsonResult {
  parsed: JsonObject;
  facts: AnswerFacts;
}

/** What is wrong with the text of an answer; what is wrong with its contents are issues, not errors. */
class AnswerTextError extends CodedError {
  static override readonly statusCode = 400;
}

/**
 * Reads the text that the user has pasted: one JSON object and nothing else, but for one code fence around it, which
 * assistants add unasked. Its size is judged before anything is built from it.
 */
export function createStrictJsonParser({ limits, codePrefix, surroundingTextCode }: StrictJsonOptions) {
  const fail: FailAnswer = (code, message, details = null) => {
    const ending = code === "SURROUNDING_TEXT" ? surroundingTextCode : code;
    const statusCode = /TOO_LARGE$|EXCEEDED$/.test(code) ? 413 : 400;
    throw new AnswerTextError(codePrefix + ending, message, details, statusCode);
  };

  return function parse(rawText: unknown): StrictJsonResult {
    if (typeof rawText !== "string") {
      return fail("TEXT_REQUIRED", "Поле jsonText должно быть строкой.", { field: "jsonText" });
    }
    const { text, ...removals } = unwrap(rawText, limits.maxJsonTextBytes, fail);
    if (!/^["{[tfn\d-]/.test(text)) fail("SURROUNDING_TEXT", "До или после JSON обнаружен пояснительный текст.");
    const counts = inspectJson(text, limits, fail);
    const parsed = parseJson(text, fail);
    if (!isPlainObject(parsed)) return fail("ROOT_INVALID", "Корневое значение должно быть JSON-объектом.");
    const facts: AnswerFacts = {
      ...removals,
      ...counts,
      inputTextChecksum: checksumText(rawText),
      normalizedTextChecksum: checksumText(text),
      utf8Bytes: Buffer.byteLength(text),
    };
    return { parsed, facts };
  };
}

export const parseStrictJson = createStrictJsonParser({
  limits: AI_BRIDGE_IMPORT_LIMITS,
  codePrefix: "AI_TASK_IMPORT_",
  surroundingTextCode: "FENCE_INVALID",
});

export const parseCardsImportJson = createStrictJsonParser({
  limits: AI_BRIDGE_CARDS_IMPORT_LIMITS,
  codePrefix: "AI_CARDS_IMPORT_",
  surroundingTextCode: "MARKDOWN_FORBIDDEN",
});

/** The text without what may stand around the JSON. */
function unwrap(rawText: string, maxBytes: number, fail: FailAnswer) {
  if (rawText.trim() === "") fail("TEXT_REQUIRED", "Импортируемый JSON пуст.", { field: "jsonText" });
  if (Buffer.byteLength(rawText) > maxBytes) {
    fail("TEXT_TOO_LARGE", "Импортируемый JSON превышает допустимый размер.", { maxBytes });
  }
  const bomRemoved = rawText.startsWith("\uFEFF");
  const withoutBom = bomRemoved ? rawText.slice(1) : rawText;
  const trimmed = withoutBom.trim();
  const outerWhitespaceRemoved = trimmed !== withoutBom;
  if (!hasFence(trimmed)) return { text: trimmed, bomRemoved, outerWhitespaceRemoved, fenceRemoved: false };

  const fenced = /^```json[ \t]*\r?\n(.*)\n```$/is.exec(trimmed)?.[1];
  if (fenced === undefined) {
    const message = "Разрешён только один внешний ```json fenced block без текста до или после него.";
    return fail("FENCE_INVALID", message);
  }
  const text = fenced.trim();
  if (text === "" || hasFence(text)) fail("FENCE_INVALID", "Разрешён только один внешний ```json fenced block.");
  return { text, bomRemoved, outerWhitespaceRemoved, fenceRemoved: true };
}

function hasFence(text: string): boolean {
  return text.includes("```") || text.includes("~~~");
}

function parseJson(text: string, fail: FailAnswer): unknown {
  try {
    return JSON.parse(text);
  } catch {
    const message = "Импортируемый текст не является корректным strict JSON.";
    return fail("JSON_INVALID", `${message} JSON5, comments и trailing commas не поддерживаются.`);
  }
}
