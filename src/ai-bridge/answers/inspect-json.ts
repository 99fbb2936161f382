import type { AnswerFacts } from "../../../model/ai-bridge/imports.ts";
import { DANGEROUS_NAMES } from "../read-request.ts";

export interface AnswerLimits {
  /** The root is at depth 1. */
  maxJsonDepth: number;
  maxParsedNodes: number;
  maxObjectKeys: number;
}

/** Raises. "SURROUNDING_TEXT" has a code of its own in each kind of import. */
export type FailAnswer = (code: string, message: string, details?: object | null) => never;

/**
 * Walks over a JSON text without building anything from it, and refuses what a parser lets pass: members that repeat,
 * dangerous names, and more of anything than an answer needs. The first fault from the left is told.
 */
export function inspectJson(
  text: string,
  { maxJsonDepth, maxParsedNodes, maxObjectKeys }: AnswerLimits,
  fail: FailAnswer,
): Pick<AnswerFacts, "maxDepth" | "nodeCount" | "keyCount"> {
  let position = 0;
  const counts = { maxDepth: 0, nodeCount: 0, keyCount: 0 };
  const failAt = (path: string, message: string) => fail("JSON_INVALID", message, { path });

  /** Goes past what the pattern finds here, and answers the character behind it; empty at the end. */
  function skip(pattern: RegExp): string {
    pattern.lastIndex = position;
    if (pattern.test(text)) position = pattern.lastIndex;
    return text.charAt(position);
  }

  const peek = () => skip(WHITE_SPACE);

  function readValue(depth: number, path: string): void {
    const first = peek();
    if (depth > maxJsonDepth) {
      fail("DEPTH_EXCEEDED", "JSON превышает допустимую глубину.", { maxDepth: maxJsonDepth });
    }
    counts.maxDepth = Math.max(counts.maxDepth, depth);
    counts.nodeCount += 1;
    if (counts.nodeCount > maxParsedNodes) {
      fail("NODE_LIMIT_EXCEEDED", "JSON превышает лимит узлов.", { maxNodes: maxParsedNodes });
    }
    if (first === "{") readObject(depth, path);
    else if (first === "[") readList(depth, path);
    else if (first === '"') readString(path);
    else readLiteral();
  }

  function readObject(depth: number, path: string): void {
    const names = new Set<string>();
    readEntries("}", path, "object", () => {
      const name = readString(path);
      const memberPath = `${path}.${name}`;
      counts.keyCount += 1;
      if (counts.keyCount > maxObjectKeys) {
        fail("KEY_LIMIT_EXCEEDED", "JSON превышает лимит object keys.", { maxKeys: maxObjectKeys });
      }
      if (DANGEROUS_NAMES.includes(name)) {
        fail("DANGEROUS_KEY", "JSON содержит запрещённый служебный ключ.", { path: memberPath });
      }
      if (names.has(name)) {
        fail("DUPLICATE_OBJECT_KEY", "JSON содержит повторяющийся object key.", { path: memberPath });
      }
      names.add(name);
      if (peek() !== ":") failAt(path, "JSON object содержит недопустимый синтаксис.");
      position += 1;
      readValue(depth + 1, memberPath);
    });
  }

  function readList(depth: number, path: string): void {
    let index = 0;
    readEntries("]", path, "array", () => {
      readValue(depth + 1, `${path}[${index}]`);
      index += 1;
    });
  }

  /** From the opening bracket to the closing one. */
  function readEntries(end: string, path: string, kind: "object" | "array", readEntry: () => void): void {
    position += 1;
    if (peek() !== end) {
      do {
        if (peek() === "") failAt(path, `JSON ${kind} не закрыт.`);
        readEntry();
        if (peek() === "") failAt(path, `JSON ${kind} не закрыт.`);
        if (peek() !== end && peek() !== ",") failAt(path, `JSON ${kind} содержит недопустимый синтаксис.`);
      } while (text.charAt(position) === "," && ++position);
    }
    position += 1;
  }

  function readString(path: string): string {
    if (peek() !== '"') failAt(path, "JSON содержит недопустимую строку.");
    const start = position;
    let isEscaped = false;
    position += 1;
    while (skip(PLAIN_CHARACTERS) === "\\") {
      isEscaped = true;
      position += 2;
    }
    if (position >= text.length) failAt(path, "JSON string не закрыта.");
    if (text.charAt(position) !== '"') failAt(path, "JSON содержит управляющий символ.");
    position += 1;
    if (!isEscaped) return text.slice(start + 1, position - 1);
    try {
      return JSON.parse(text.slice(start, position));
    } catch {
      return failAt(path, "JSON содержит недопустимую строку.");
    }
  }

  function readLiteral(): void {
    const start = position;
    skip(LITERAL);
    if (position === start) fail("JSON_INVALID", "JSON содержит недопустимое значение.");
  }

  readValue(1, "$");
  if (peek() !== "") fail("SURROUNDING_TEXT", "После JSON обнаружены дополнительные данные.");
  return counts;
}

const WHITE_SPACE = /\s*/y;
const LITERAL = /true|false|null|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y;
/** Inside of a string: all but quotation marks, backslashes and what stands before the space. */
const PLAIN_CHARACTERS = /[ !#-[\]-\uffff]*/y;
