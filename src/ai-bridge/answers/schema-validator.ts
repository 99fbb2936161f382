import { isPlainObject, type JsonObject, ownMember, stableStringify } from "../../../model/json.ts";

/** The part of an import issue that can be told without knowing the document's tasks or cards. */
export interface SchemaIssue {
  code: string;
  severity: "error";
  /** "tasks[0].title"; empty for the document itself. */
  path: string;
  message: string;
  details: JsonObject | null;
}

const DEFAULT_MAX_ERRORS = 500;

/** Tests a document against a JSON Schema of the few keywords below, and goes on after each fault. */
export function validateJsonSchema(
  value: unknown,
  schema: unknown,
  { maxErrors = DEFAULT_MAX_ERRORS }: { maxErrors?: number } = {},
): SchemaIssue[] {
  const issues: SchemaIssue[] = [];
  for (const issue of findIssues(value, schema, "")) if (issues.push(issue) >= maxErrors) break;
  return issues;
}

function* findIssues(value: unknown, schema: unknown, path: string): Generator<SchemaIssue, void> {
  if (schema === false) {
    yield createIssue("FIELD_FORBIDDEN", path, "Поле или значение запрещено текущим контрактом импорта.");
    return;
  }
  if (!isPlainObject(schema)) return;
  const mismatch = findMismatch(value, schema, path);
  if (mismatch) yield mismatch;
  if (mismatch || Array.isArray(schema.anyOf)) return;
  if (typeof value === "string") yield* findTextIssues(value, schema, path);
  else if (typeof value === "number") yield* findNumberIssues(value, schema, path);
  else if (Array.isArray(value)) yield* findListIssues(value, schema, path);
  else if (isPlainObject(value)) yield* findMemberIssues(value, schema, path);
}

/** The one fault of a value that is another thing than the schema asks for: nothing more can be said of it. */
function findMismatch(value: unknown, schema: JsonObject, path: string): SchemaIssue | null {
  const { anyOf, enum: allowed, type } = schema;
  if (Array.isArray(anyOf)) {
    if (anyOf.some((branch) => findIssues(value, branch, "").next().done)) return null;
    return createIssue("TYPE_INVALID", path, "Значение не соответствует ни одному разрешённому варианту.");
  }
  if (Object.hasOwn(schema, "const") && !isSameScalar(value, schema.const)) {
    const code = ownMember(CONST_CODES, path) ?? "VALUE_INVALID";
    return createIssue(code, path, "Значение не соответствует контракту импорта.");
  }
  if (Array.isArray(allowed) && !allowed.some((member) => isSameScalar(value, member))) {
    const message = "Значение отсутствует среди разрешённых вариантов.";
    return createIssue("VALUE_INVALID", path, message, { allowed: [...allowed] });
  }
  if (typeof type === "string" && !ownMember(TYPE_TESTS, type)?.(value)) {
    return createIssue("TYPE_INVALID", path, `Ожидался тип ${type}.`, { expectedType: type });
  }
  return null;
}

const CONST_CODES: Record<string, string> = { schema: "SCHEMA_INVALID", version: "VERSION_INVALID" };

const TYPE_TESTS: Record<string, (value: unknown) => boolean> = {
  null: (value) => value === null,
  boolean: (value) => typeof value === "boolean",
  number: (value) => typeof value === "number",
  integer: Number.isInteger,
  string: (value) => typeof value === "string",
  array: Array.isArray,
  object: isPlainObject,
};

function* findTextIssues(text: string, schema: JsonObject, path: string): Generator<SchemaIssue, void> {
  const { minLength, maxLength, pattern } = schema;
  if (isInteger(minLength) && text.length < minLength) {
    yield createIssue("STRING_TOO_SHORT", path, `Минимальная длина: ${minLength}.`);
  }
  if (isInteger(maxLength) && text.length > maxLength) {
    yield createIssue("STRING_TOO_LONG", path, `Максимальная длина: ${maxLength}.`);
  }
  if (typeof pattern === "string" && compilePattern(pattern)?.test(text) === false) {
    yield createIssue("FORMAT_INVALID", path, "Строка имеет недопустимый формат.");
  }
}

function* findNumberIssues(
  value: number,
  { minimum, maximum }: JsonObject,
  path: string,
): Generator<SchemaIssue, void> {
  if (Number.isFinite(minimum) && value < (minimum as number)) {
    yield createIssue("NUMBER_INVALID", path, "Число меньше допустимого.");
  }
  if (Number.isFinite(maximum) && value > (maximum as number)) {
    yield createIssue("NUMBER_INVALID", path, "Число больше допустимого.");
  }
}

function* findListIssues(list: unknown[], schema: JsonObject, path: string): Generator<SchemaIssue, void> {
  const { minItems, maxItems, uniqueItems, items } = schema;
  if (isInteger(minItems) && list.length < minItems) {
    yield createIssue("ARRAY_LIMIT_EXCEEDED", path, `Минимальное количество элементов: ${minItems}.`);
  }
  if (isInteger(maxItems) && list.length > maxItems) {
    yield createIssue("ARRAY_LIMIT_EXCEEDED", path, `Максимальное количество элементов: ${maxItems}.`);
  }
  if (uniqueItems === true) {
    const seen = new Set<string>();
    for (const [index, item] of list.entries()) {
      const text = stableStringify(item);
      if (seen.has(text)) {
        yield createIssue("ARRAY_DUPLICATE_VALUE", `${path}[${index}]`, "Значение повторяется в массиве.");
      }
      seen.add(text);
    }
  }
  for (const [index, item] of list.entries()) yield* findIssues(item, items, `${path}[${index}]`);
}

function* findMemberIssues(record: JsonObject, schema: JsonObject, path: string): Generator<SchemaIssue, void> {
  const { required, additionalProperties } = schema;
  const properties = isPlainObject(schema.properties) ? schema.properties : {};
  const pathOf = (name: string) => (path === "" ? name : `${path}.${name}`);
  for (const name of Array.isArray(required) ? required : []) {
    if (Object.hasOwn(record, name)) continue;
    yield createIssue("REQUIRED_FIELD_MISSING", pathOf(name), "Обязательное поле отсутствует.");
  }
  for (const [name, value] of Object.entries(record)) {
    if (Object.hasOwn(properties, name)) yield* findIssues(value, properties[name], pathOf(name));
    else if (additionalProperties === false) {
      yield createIssue("FIELD_FORBIDDEN", pathOf(name), "Неизвестное поле запрещено контрактом импорта.");
    }
  }
}

function createIssue(code: string, path: string, message: string, details: JsonObject | null = null): SchemaIssue {
  return { code: `AI_TASK_IMPORT_${code}`, severity: "error", path, message, details };
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

function isSameScalar(left: unknown, right: unknown): boolean {
  return left === right && (left === null || typeof left !== "object");
}

/** The schemas hold a handful of patterns, and each is tested against hundreds of texts. */
const compiledPatterns = new Map<string, RegExp | null>();

/** Null for a pattern that can't be compiled: it tests nothing. */
function compilePattern(pattern: string): RegExp | null {
  let compiled = compiledPatterns.get(pattern);
  if (compiled === undefined) {
    try {
      compiled = new RegExp(pattern, "u");
    } catch {
      compiled = null;
    }
    compiledPatterns.set(pattern, compiled);
  }
  return compiled;
}
