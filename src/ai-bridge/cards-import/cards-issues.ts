import type { CardsImportIssue } from "../../../model/ai-bridge/cards-import.ts";
import { createIssue } from "../answers/issues.ts";
import type { SchemaIssue } from "../answers/schema-validator.ts";

type IssueOptions = Partial<Omit<CardsImportIssue, "code" | "message">>;

/** An error blocks unless it says otherwise, a warning never does. */
export function createCardsIssue(code: string, message: string, options: IssueOptions = {}): CardsImportIssue {
  const { blocking = options.severity !== "warning", ...rest } = options;
  return { ...createIssue(code, message, rest), blocking };
}

/** The schema's fault in the words of this import. */
export function mapSchemaIssue({ code, path, message, details }: SchemaIssue): CardsImportIssue {
  const [, position] = /^cards\[(\d+)\]/.exec(path) ?? [];
  return createCardsIssue(code.replace(/^AI_TASK_IMPORT_/, "AI_CARDS_IMPORT_"), message, {
    sourceIndex: position === undefined ? null : Number(position),
    path: path || "$",
    details,
  });
}

/** Whether an address can be used is judged by its own rules: they can clean what the schema would refuse. */
export function isUrlSchemaNoise({ code, path }: SchemaIssue): boolean {
  const isOfForm = code === "AI_TASK_IMPORT_FORMAT_INVALID" || code === "AI_TASK_IMPORT_STRING_TOO_LONG";
  return isOfForm && /\.links\[\d+\]\.url$/.test(path);
}
