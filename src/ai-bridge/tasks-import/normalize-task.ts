import { AI_BRIDGE_IMPORT_LIMITS, AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type {
  NormalizationChange,
  NormalizedImportTask,
  TaskImportRow,
} from "../../../model/ai-bridge/tasks-import.ts";
import { isPlainObject, type JsonObject, toText } from "../../../model/json.ts";
import { findDatesOutOfOrder } from "../../../model/tasks/dates.ts";
import { isValidDateOnly } from "../../../model/tasks/forms.ts";
import { type DateField, PRIORITIES, type TaskDates } from "../../../model/tasks/state.ts";
import { compareTexts, createIssue } from "../answers/issues.ts";
import { validateAndNormalizeUrl } from "./attachment-url.ts";
import { findProjectFault, findStatusFault, type TaskImportModel } from "./model.ts";

/** Notes what is wrong with a task, and what was changed in it. */
interface Notes {
  fail(code: string, message: string, place: string, field?: string): void;
  change(place: string, kind: NormalizationChange["kind"], before: unknown, after: unknown): void;
}

const MEMBERS = [
  "clientKey",
  "title",
  "description",
  "statusRef",
  "priority",
  "projectRefs",
  "dates",
  "urlAttachments",
] as const;

/**
 * Brings one element of the answer into the form in which it can be stored, and tests it against the stored data. It
 * only looks at members of the right type: the others are the schema's to tell, and stay as they were given.
 */
export function normalizeTask(task: unknown, sourceIndex: number, model: TaskImportModel): TaskImportRow {
  const clientKey = isPlainObject(task) && typeof task.clientKey === "string" ? task.clientKey : null;
  const path = `tasks[${sourceIndex}]`;
  const row: TaskImportRow = {
    sourceIndex,
    clientKey,
    selected: true,
    exactDuplicateAcknowledged: false,
    normalized: null,
    normalizedValues: [],
    duplicateFindingIds: [],
    errors: [],
    warnings: [],
  };
  if (!isPlainObject(task)) {
    const place = { sourceIndex, clientKey, path };
    row.errors.push(createIssue("AI_TASK_IMPORT_TYPE_INVALID", "Task должен быть JSON-объектом.", place));
    return row;
  }
  const notes: Notes = {
    fail(code, message, place, field = place) {
      const details = { sourceIndex, clientKey, path: `${path}.${place}`, field };
      row.errors.push(createIssue(`AI_TASK_IMPORT_${code}`, message, details));
    },
    change(place, kind, before, after) {
      row.normalizedValues.push({ field: `${path}.${place}`, kind, before, after });
    },
  };
  const normalized = Object.fromEntries(
    MEMBERS.filter((name) => Object.hasOwn(task, name)).map((name) => [
      name,
      normalizeMember(name, task, model, notes),
    ]),
  );
  // Tasks with errors are shown, not imported; those without have passed the schema too.
  row.normalized = normalized as unknown as NormalizedImportTask;
  return row;
}

function normalizeMember(
  name: (typeof MEMBERS)[number],
  { [name]: value }: JsonObject,
  model: TaskImportModel,
  notes: Notes,
): unknown {
  if (typeof value === "string") return normalizeTextMember(name, value, model, notes);
  if (name === "projectRefs" && Array.isArray(value)) return normalizeProjectRefs(value, model, notes);
  if (name === "dates" && isPlainObject(value)) return normalizeDates(value, model.enabledDateFields, notes);
  if (name === "urlAttachments" && Array.isArray(value)) return normalizeAttachments(value, notes);
  return value;
}

function normalizeTextMember(
  name: (typeof MEMBERS)[number],
  value: string,
  { statuses }: TaskImportModel,
  notes: Notes,
): string {
  switch (name) {
    case "title": {
      const title = normalizeText(value, name, notes);
      if (title === "") {
        const message = "После безопасной нормализации title не может быть пустым.";
        notes.fail("REQUIRED_FIELD_MISSING", message, name);
      }
      if (title.length > AI_BRIDGE_PROMPT_LIMITS.maxTaskTitleLength) {
        notes.fail("STRING_TOO_LONG", "Title превышает допустимую длину после нормализации.", name);
      }
      return title;
    }
    case "description": {
      const description = normalizeText(value, name, notes);
      if (description.length > AI_BRIDGE_PROMPT_LIMITS.maxTaskDescriptionLength) {
        notes.fail("STRING_TOO_LONG", "Description превышает допустимую длину после нормализации.", name);
      }
      return description;
    }
    case "statusRef": {
      const fault = findStatusFault(statuses.get(value));
      if (fault) notes.fail(...fault, name);
      return value;
    }
    case "priority":
      if (!PRIORITIES.some((priority) => priority === value)) {
        notes.fail("PRIORITY_INVALID", "Priority отсутствует среди разрешённых значений.", name);
      }
      return value;
    default:
      return value;
  }
}

function normalizeText(text: string, place: string, notes: Notes): string {
  const withLineFeeds = text.replace(/\r\n?/g, "\n");
  if (withLineFeeds !== text) notes.change(place, "normalized_line_breaks", text, withLineFeeds);
  const trimmed = withLineFeeds.trim();
  if (trimmed !== withLineFeeds) notes.change(place, "trimmed_outer_whitespace", withLineFeeds, trimmed);
  return trimmed;
}

function normalizeProjectRefs(refs: unknown[], { projects }: TaskImportModel, notes: Notes): unknown[] {
  const field = "projectRefs";
  const sorted = refs.toSorted((left, right) => compareTexts(toText(left), toText(right)));
  if (sorted.some((ref, index) => ref !== refs[index])) notes.change(field, "sorted_set_values", refs, sorted);
  for (const [index, ref] of refs.entries()) {
    const fault = typeof ref === "string" && findProjectFault(projects.get(ref));
    if (fault) notes.fail(...fault, `${field}[${index}]`, field);
  }
  return sorted;
}

function normalizeDates(dates: JsonObject, enabledFields: DateField[], notes: Notes): JsonObject {
  const normalized: JsonObject = {};
  const valid: TaskDates = { startDate: null, dueDate: null, releaseDate: null };
  for (const [name, value] of Object.entries(dates)) {
    const field = enabledFields.find((enabled) => enabled === name);
    if (!field) {
      notes.fail("DATE_FIELD_DISABLED", "Date field выключен в актуальных настройках Quillet.", `dates.${name}`, name);
      continue;
    }
    normalized[field] = value;
    if (isValidDateOnly(value)) valid[field] = value;
    else if (value !== null) {
      const message = "Дата должна быть существующей календарной датой YYYY-MM-DD.";
      notes.fail("DATE_INVALID", message, `dates.${name}`, name);
    }
  }
  if (findDatesOutOfOrder(valid)) {
    notes.fail("DATE_ORDER_INVALID", "Порядок дат должен быть Start Date ≤ Due Date ≤ Release Date.", "dates");
  }
  return normalized;
}

function normalizeAttachments(attachments: unknown[], notes: Notes): object[] {
  const field = "urlAttachments";
  if (attachments.length > AI_BRIDGE_IMPORT_LIMITS.maxUrlAttachmentsPerTask) {
    notes.fail("ARRAY_LIMIT_EXCEEDED", "Превышен лимит URL attachments на задачу.", field);
  }
  return attachments.flatMap((attachment, index) => {
    if (!isPlainObject(attachment)) return [];
    const { title, url } = attachment;
    const place = `${field}[${index}]`;
    return [{ title: normalizeAttachmentTitle(title, `${place}.title`), url: normalizeUrl(url, `${place}.url`) }];
  });

  function normalizeAttachmentTitle(title: unknown, place: string): unknown {
    if (typeof title !== "string") return title;
    const normalized = normalizeText(title, place, notes);
    if (normalized === "") {
      notes.fail("REQUIRED_FIELD_MISSING", "Attachment title не может быть пустым.", place, field);
    }
    return normalized;
  }

  function normalizeUrl(text: unknown, place: string): unknown {
    // A longer one is the schema's to refuse: to read the host name of a megabyte takes half a minute.
    if (typeof text !== "string" || text.length > AI_BRIDGE_PROMPT_LIMITS.maxUrlLength) return text;
    const verdict = validateAndNormalizeUrl(text);
    if ("fault" in verdict) {
      notes.fail(...verdict.fault, place, field);
      return text;
    }
    if (verdict.url !== text) notes.change(place, "canonicalized_url", text, verdict.url);
    return verdict.url;
  }
}
