/** Small rules for plain JSON values. */

export type JsonObject = Record<string, unknown>;

/** An object that is neither null nor a list. */
export function isPlainObject(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/**
 * An independent deep copy; members without a value are dropped. This and the comparison below go through every task at
 * every change: plain loops take half the time of list methods, and a fraction of writing and parsing a text.
 */
export function cloneJson<Value>(value: Value): Value {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    for (const item of value) list.push(cloneJson(item ?? null));
    return list as Value;
  }
  const copy = { ...value } as JsonObject;
  for (const name in copy) {
    const member = copy[name];
    if (member === undefined) delete copy[name];
    else if (typeof member === "object" && member !== null) copy[name] = cloneJson(member);
  }
  return copy as Value;
}

/** Whether two JSON values are equal, whatever the order of their members. What isn't JSON is never equal. */
export function isSameJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left)) {
    if (!Array.isArray(right) || left.length !== right.length) return false;
    for (let index = 0; index < left.length; index += 1) if (!isSameJson(left[index], right[index])) return false;
    return true;
  }
  if (!isPlainObject(left) || !isPlainObject(right)) return false;
  let unmatched = 0;
  for (const _name in right) unmatched += 1;
  for (const name in left) {
    if (left[name] === undefined || !isSameJson(left[name], right[name])) return false;
    unmatched -= 1;
  }
  return unmatched === 0;
}

/** What should be a list; anything else counts as an empty one. */
export function listOf<Entry>(value: Entry[] | undefined): Entry[];
export function listOf(value: unknown): unknown[];
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The member of that name if the object itself has it: names from outside never reach the prototype. */
export function ownMember<Value>(record: Readonly<Record<string, Value>>, name: string): Value | undefined {
  return Object.hasOwn(record, name) ? record[name] : undefined;
}

/** The text form of a JSON value; nothing gives the empty text. A stored object can't make this fail by its members. */
export function toText(value: unknown): string {
  if (typeof value === "string") return value;
  if (value === undefined || value === null) return "";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

/** Compact JSON text that is equal for equal values: the members of every object stand in the order of their names. */
export function stableStringify(value: unknown): string {
  const sorted = sortMembers(value);
  if (sorted) return JSON.stringify(sorted.copy);
  let text = "";
  writeSorted(value, (piece) => {
    text += piece;
  });
  return text;
}

/**
 * A copy whose own text has the right order: to write that takes a sixth of the time. Null when some object can't take
 * the order over, since it puts numbers first or would lose the member.
 */
function sortMembers(value: unknown): { copy: unknown } | null {
  let isPossible = true;
  const sort = (inner: unknown): unknown => {
    if (Array.isArray(inner)) return inner.map(sort);
    if (!isPlainObject(inner)) return inner;
    const copy: JsonObject = {};
    for (const name of Object.keys(inner).sort()) {
      if ((name >= "0" && name < ":") || name === "__proto__") isPossible = false;
      copy[name] = sort(inner[name]);
    }
    return copy;
  };
  const copy = sort(value);
  return isPossible ? { copy } : null;
}

/** Hands the same text out in pieces, each of them what stands at the given depth. */
export function writeSorted(value: unknown, write: (piece: string) => void, depth = Number.POSITIVE_INFINITY): void {
  const isList = Array.isArray(value);
  if (!isList && !isPlainObject(value)) {
    write(JSON.stringify(value));
  } else if (depth === 0) {
    write(stableStringify(value));
  } else if (isList) {
    for (const [index, item] of value.entries()) {
      write(index === 0 ? "[" : ",");
      writeSorted(item ?? null, write, depth - 1);
    }
    write(value.length === 0 ? "[]" : "]");
  } else {
    const names = Object.keys(value).filter((name) => value[name] !== undefined);
    for (const [index, name] of names.sort().entries()) {
      write(`${index === 0 ? "{" : ","}${JSON.stringify(name)}:`);
      writeSorted(value[name], write, depth - 1);
    }
    write(names.length === 0 ? "{}" : "}");
  }
}

/**
 * A deep copy with the members of every object in the order of their names, for texts that people read. Names like "10"
 * still come first, as in every object: the text to compare comes from `stableStringify`. The identifiers of older
 * dashboards follow from this order, so it can't change.
 */
export function stableClone<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map((item) => stableClone(item ?? null)) as Value;
  if (!isPlainObject(value)) return value;
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  // Unlike an assignment, this keeps a member named "__proto__".
  return Object.fromEntries(names.sort().map((name) => [name, stableClone(value[name])])) as Value;
}
