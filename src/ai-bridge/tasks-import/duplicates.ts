import type {
  DuplicateFinding,
  ImportMode,
  NormalizedImportTask,
  TaskImportRow,
} from "../../../model/ai-bridge/imports.ts";
import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { DateField, TaskRecord } from "../../../model/tasks/state.ts";
import { compareTexts, createIssue } from "../answers/issues.ts";
import { checksumValue } from "../stable-json.ts";
import { findCloseTitles, normalizeTitle } from "./title-similarity.ts";

/** A task as far as another one can be the same. */
interface ComparedTask {
  normalizedTitle: string;
  projectIds: string[];
  /** Of the enabled fields, in their order; empty for none. */
  dates: string[];
}

/** What a finding says of the task that was found. */
type Candidate = Pick<
  DuplicateFinding,
  "candidateType" | "candidateSourceIndex" | "candidateTaskId" | "candidateTaskNumber" | "candidateTitle"
>;

const { similarTitleThreshold, maxSimilarFindings, maxSimilarFindingsPerTask } = AI_BRIDGE_IMPORT_LIMITS;

/** Compares every sound task of the answer with those before it and with all stored ones. */
export function detectDuplicates(
  rows: TaskImportRow[],
  existingTasks: TaskRecord[],
  enabledDateFields: DateField[],
): DuplicateFinding[] {
  const imported = rows.flatMap(({ normalized, errors, sourceIndex }) =>
    normalized && errors.length === 0 ? [{ ...normalized, sourceIndex, projectIds: normalized.projectRefs }] : [],
  );
  const titles = imported.map(({ title }) => normalizeTitle(title));
  const allTitles = [...titles, ...existingTasks.map(({ title }) => normalizeTitle(title))];
  const closeTitles = findCloseTitles(titles, allTitles, similarTitleThreshold);
  const getTask = (index: number) => imported[index] ?? (existingTasks[index - imported.length] as TaskRecord);
  const prepare = (index: number): ComparedTask => {
    const { projectIds, dates } = getTask(index);
    const normalizedTitle = allTitles[index] as string;
    return { normalizedTitle, projectIds, dates: enabledDateFields.map((field) => dates[field] ?? "") };
  };

  const findings: DuplicateFinding[] = [];
  let room = maxSimilarFindings;
  for (const [position, { sourceIndex }] of imported.entries()) {
    const task = prepare(position);
    const candidates = (closeTitles[position] ?? []).filter(
      ({ index }) => index < position || index >= imported.length,
    );
    const exact = candidates.filter(({ index }) => isSame(task, prepare(index)));
    // The same pairs without the same title differ in punctuation only, which says nothing.
    const similar = candidates
      .filter(({ index, score }) => score < 1 && isCompatible(task, prepare(index)))
      .slice(0, Math.min(room, maxSimilarFindingsPerTask));
    room -= similar.length;
    for (const { index, score } of [...exact, ...similar]) {
      findings.push(createFinding(sourceIndex, describeCandidate(getTask(index)), score));
    }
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

function describeCandidate(task: TaskRecord | (NormalizedImportTask & { sourceIndex: number })): Candidate {
  const isStored = "id" in task;
  return {
    candidateType: isStored ? "existing" : "package",
    candidateSourceIndex: isStored ? null : task.sourceIndex,
    candidateTaskId: isStored ? task.id : null,
    candidateTaskNumber: isStored ? task.number : null,
    candidateTitle: task.title,
  };
}

function isSame(left: ComparedTask, right: ComparedTask): boolean {
  return (
    left.normalizedTitle === right.normalizedTitle &&
    left.dates.join() === right.dates.join() &&
    left.projectIds.toSorted().join() === right.projectIds.toSorted().join()
  );
}

/** Both belong to some common project, or to none, and no date of theirs differs. */
function isCompatible(left: ComparedTask, right: ComparedTask): boolean {
  const haveNone = left.projectIds.length === 0 && right.projectIds.length === 0;
  if (!haveNone && !left.projectIds.some((id) => right.projectIds.includes(id))) return false;
  return left.dates.every((date, index) => !date || !right.dates[index] || date === right.dates[index]);
}

function createFinding(
  sourceIndex: number,
  { candidateTitle, ...candidate }: Candidate,
  similarity: number,
): DuplicateFinding {
  const exact = similarity === 1;
  const kind = `${exact ? "exact" : "similar"}_${candidate.candidateType}` as const;
  const identity = { kind, sourceIndex, ...candidate, score: Math.round(similarity * 10_000) / 10_000 };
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
