import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type {
  DuplicateFinding,
  ImportMode,
  NormalizedImportTask,
  TaskImportRow,
} from "../../../model/ai-bridge/tasks-import.ts";
import type { DateField, TaskRecord } from "../../../model/tasks/state.ts";
import { compareTexts, createIssue } from "../answers/issues.ts";
import { checksumValue } from "../stable-json.ts";

interface ComparedTitle {
  /** Equal for titles that differ only in case, white space or the width of their letters. */
  normalized: string;
  /** Every two neighbouring characters, as numbers in ascending order. */
  pairs: Uint32Array;
}

/** A task as far as another one can be the same. */
interface ComparedTask {
  title: ComparedTitle;
  projectIds: string[];
  dates: Partial<Record<DateField, string | null>>;
  /** As findings name it. */
  candidate: Pick<
    DuplicateFinding,
    "candidateType" | "candidateSourceIndex" | "candidateTaskId" | "candidateTaskNumber" | "candidateTitle"
  >;
}

const { maxTasks, similarTitleThreshold, maxSimilarFindings, maxSimilarFindingsPerTask } = AI_BRIDGE_IMPORT_LIMITS;

/**
 * Compares every sound task of the answer with those before it and with all stored ones. An answer of more tasks than
 * one may hold is refused as a whole: to list all pairs of its equal tasks would keep the program busy for seconds.
 */
export function detectDuplicates(
  rows: TaskImportRow[],
  existingTasks: TaskRecord[],
  enabledDateFields: DateField[],
): DuplicateFinding[] {
  const existing = existingTasks.map(prepareExisting);
  const earlier: ComparedTask[] = [];
  const findings: DuplicateFinding[] = [];
  let room = maxSimilarFindings;
  for (const { normalized, errors, sourceIndex } of rows.slice(0, maxTasks)) {
    if (!normalized || errors.length > 0) continue;
    const task = prepareImported(normalized, sourceIndex);
    const others = [...earlier, ...existing];
    for (const other of others) {
      if (isSame(task, other, enabledDateFields)) findings.push(createFinding(sourceIndex, other, 1, true));
    }
    let roomOfTask = Math.min(room, maxSimilarFindingsPerTask);
    for (const other of others) {
      if (roomOfTask === 0) break;
      const score = rateSimilarity(task, other, enabledDateFields);
      if (score === 0) continue;
      findings.push(createFinding(sourceIndex, other, score, false));
      roomOfTask -= 1;
      room -= 1;
    }
    earlier.push(task);
  }
  return findings.sort(compareFindings);
}

/**
 * Warns of every finding in its task's row. Answers the positions of the tasks that must not be imported yet: they would
 * add a second copy that the user has neither left out nor agreed to.
 */
export function attachDuplicateWarnings(
  rows: TaskImportRow[],
  findings: DuplicateFinding[],
  importMode: ImportMode,
): Set<number> {
  const blocking = new Set<number>();
  for (const { findingId, kind, score, sourceIndex } of findings) {
    const row = rows[sourceIndex] as TaskImportRow;
    const addsCopy = kind === "exact_package" || (kind === "exact_existing" && importMode === "add");
    const [code, message] = addsCopy ? ADDS_COPY : WARNINGS[kind === "exact_existing" ? "exact" : "similar"];
    const details = { findingId, kind, score };
    const place = { sourceIndex, clientKey: row.clientKey, path: `tasks[${sourceIndex}]`, field: "duplicate" };
    row.duplicateFindingIds.push(findingId);
    row.warnings.push(createIssue(code, message, { severity: "warning", ...place, details }));
    if (addsCopy && row.selected && !row.exactDuplicateAcknowledged) blocking.add(sourceIndex);
  }
  return blocking;
}

const ADDS_COPY = [
  "AI_TASK_IMPORT_DUPLICATE_ACK_REQUIRED",
  "Найден точный дубликат. Исключите задачу или подтвердите Import anyway.",
] as const;

const WARNINGS = {
  exact: ["AI_TASK_IMPORT_EXACT_DUPLICATE_FOUND", "Найдено точное совпадение с существующей задачей."],
  similar: ["AI_TASK_IMPORT_SIMILAR_DUPLICATE_FOUND", "Найдено похожее совпадение, требующее проверки."],
} as const;

function prepareImported(task: NormalizedImportTask, sourceIndex: number): ComparedTask {
  const { title, projectRefs: projectIds, dates } = task;
  const place = { candidateSourceIndex: sourceIndex, candidateTaskId: null, candidateTaskNumber: null };
  const candidate = { candidateType: "package", ...place, candidateTitle: title } as const;
  return { title: prepareTitle(title), projectIds, dates, candidate };
}

function prepareExisting({ id, number, title, projectIds, dates }: TaskRecord): ComparedTask {
  const place = { candidateSourceIndex: null, candidateTaskId: id, candidateTaskNumber: number };
  const candidate = { candidateType: "existing", ...place, candidateTitle: title } as const;
  return { title: prepareTitle(title), projectIds, dates, candidate };
}

/** Takes a title apart once, so that it can be compared with thousands. */
function prepareTitle(title: string): ComparedTitle {
  const normalized = title.normalize("NFKC").toLowerCase().trim().replace(/\s+/g, " ");
  const text = ` ${normalized.replace(/[\p{P}\p{S}\s]+/gu, " ").trim()} `;
  const pairs = Uint32Array.from({ length: text.length - 1 }, (_, index) => {
    return text.charCodeAt(index) * 0x10000 + text.charCodeAt(index + 1);
  });
  return { normalized, pairs: pairs.sort() };
}

/** The share of pairs that two titles have in common, up to 1. */
function compareTitles({ pairs: left }: ComparedTitle, { pairs: right }: ComparedTitle): number {
  let common = 0;
  for (let leftIndex = 0, rightIndex = 0; leftIndex < left.length && rightIndex < right.length; ) {
    const difference = (left[leftIndex] as number) - (right[rightIndex] as number);
    if (difference === 0) common += 1;
    if (difference <= 0) leftIndex += 1;
    if (difference >= 0) rightIndex += 1;
  }
  return (2 * common) / (left.length + right.length);
}

function isSame(left: ComparedTask, right: ComparedTask, dateFields: DateField[]): boolean {
  return (
    left.title.normalized === right.title.normalized &&
    dateFields.every((field) => (left.dates[field] || null) === (right.dates[field] || null)) &&
    left.projectIds.toSorted().join() === right.projectIds.toSorted().join()
  );
}

/** Below 1, and 0 for what is not similar. */
function rateSimilarity(left: ComparedTask, right: ComparedTask, dateFields: DateField[]): number {
  if (!isCompatible(left, right, dateFields)) return 0;
  const score = compareTitles(left.title, right.title);
  // The same pairs are the same task, or differ in punctuation or dates only, which says nothing.
  return score < similarTitleThreshold || score === 1 ? 0 : score;
}

/** Both belong to some common project, or to none, and no date of theirs differs. */
function isCompatible(left: ComparedTask, right: ComparedTask, dateFields: DateField[]): boolean {
  const haveNone = left.projectIds.length === 0 && right.projectIds.length === 0;
  if (!haveNone && !left.projectIds.some((id) => right.projectIds.includes(id))) return false;
  return dateFields.every((field) => {
    const [leftDate, rightDate] = [left.dates[field], right.dates[field]];
    return !leftDate || !rightDate || leftDate === rightDate;
  });
}

function createFinding(
  sourceIndex: number,
  { candidate }: ComparedTask,
  similarity: number,
  exact: boolean,
): DuplicateFinding {
  const { candidateTitle, ...place } = candidate;
  const kind = `${exact ? "exact" : "similar"}_${place.candidateType}` as const;
  const identity = { kind, sourceIndex, ...place, score: Math.round(similarity * 10_000) / 10_000 };
  return { findingId: `dup_${checksumValue(identity).slice(0, 24)}`, ...identity, candidateTitle, exact };
}

function compareFindings(left: DuplicateFinding, right: DuplicateFinding): number {
  const last = Number.POSITIVE_INFINITY;
  const compare = (leftNumber: number | null, rightNumber: number | null) =>
    leftNumber === rightNumber ? 0 : (leftNumber ?? last) - (rightNumber ?? last);
  return (
    Number(right.exact) - Number(left.exact) ||
    right.score - left.score ||
    left.sourceIndex - right.sourceIndex ||
    compare(left.candidateSourceIndex, right.candidateSourceIndex) ||
    compare(left.candidateTaskNumber, right.candidateTaskNumber) ||
    compareTexts(left.candidateTaskId ?? "", right.candidateTaskId ?? "")
  );
}
