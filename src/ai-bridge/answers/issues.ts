import type { ImportIssue } from "../../../model/ai-bridge/imports.ts";

const collator = new Intl.Collator();

/** Orders texts for people: punctuation, digits, letters, whatever their case. */
export const compareTexts = collator.compare;

/** An issue is an error of the whole document unless it says otherwise. */
export function createIssue(
  code: string,
  message: string,
  {
    severity = "error",
    sourceIndex = null,
    clientKey = null,
    path = "$",
    field = path,
    details = null,
  }: Partial<Omit<ImportIssue, "code" | "message">> = {},
): ImportIssue {
  return { code, severity, sourceIndex, clientKey, path, field, message, details };
}

/** Every list of issues stands in this order, the document's own first: the lists enter a preview's checksum. */
export function compareIssues(left: ImportIssue, right: ImportIssue): number {
  const byPlace = (left.sourceIndex ?? -1) - (right.sourceIndex ?? -1) || compareTexts(left.path, right.path);
  return byPlace || compareTexts(left.code, right.code);
}
