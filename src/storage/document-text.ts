import { StoredText } from "./stored-text.ts";

/**
 * The text of a document, the same that `serializeJson` gives, put together from those of the entries of its main list.
 * A text of some hundred kilobytes takes several times longer to make in one piece, and this way a caller can keep
 * what it knows of an entry.
 */
export function serializeDocument<ListName extends string, Entry extends object>(
  document: Record<ListName, Entry[]>,
  listName: ListName,
  encode: (entry: Entry) => Buffer = encodeEntry,
): StoredText {
  const frame = `${JSON.stringify({ ...document, [listName]: [] }, null, 2)}\n`;
  const [first, ...others] = document[listName].map(encode);
  if (!first) return new StoredText(frame);
  // Inside of a text a line break is escaped, so this is the member itself.
  const emptyList = `\n  "${listName}": []`;
  const end = frame.indexOf(emptyList) + emptyList.length - 1;
  const beginning = Buffer.from(frame.slice(0, end));
  const ending = Buffer.from(`\n  ${frame.slice(end)}`);
  return new StoredText(Buffer.concat([beginning, first.subarray(1), ...others, ending]));
}

/** An entry as it stands in the file after another one: with the comma before it, and indented. */
export function encodeEntry(entry: object): Buffer {
  const withinLists = Buffer.from(JSON.stringify([[0, entry]], null, 2));
  return withinLists.subarray("[\n  [\n    0".length, -"\n  ]\n]".length);
}
