import type { DuplicateFinding, ImportMode, TaskImportRow } from "../../../model/ai-bridge/imports.ts";
import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { DateField, TaskRecord } from "../../../model/tasks/state.ts";
import { compareTexts, createIssue } from "../answers/issues.ts";
import { checksumValue } from "../stable-json.ts";
import { collectPairs, diceScore, normalizeTitle } from "./title-similarity.ts";

type CandidatePlace = Pick<
  DuplicateFinding,
  "candidateType" | "candidateSourceIndex" | "candidateTaskId" | "candidateTaskNumber" | "candidateTitle"
>;

/** A task as far as another one can be the same. */
interface ComparedTask {
  normalizedTitle: string;
  titlePairs: Uint32Array;
  projectIds: string[];
  /** Of the enabled fields, in their order; empty for none. */
  dates: string[];
  place: CandidatePlace;
}

const { similarTitleThreshold, maxSimilarFindings, maxSimilarFindingsPerTask } = AI_BRIDGE_IMPORT_LIMITS;

/** Compares every sound task of the answer with those before it and with all stored ones. */
export function detectDuplicates(
  rows: TaskImportRow[],
  existingTasks: TaskRecord[],
  enabledDateFields: DateField[],
): DuplicateFinding[] {
  const prepare = (
    title: string,
    projectIds: string[],
    dates: Partial<Record<DateField, string | null>>,
    place: Partial<CandidatePlace> & Pick<CandidatePlace, "candidateType">,
  ): ComparedTask => {
    const normalizedTitle = normalizeTitle(title);
    return {
      normalizedTitle,
      titlePairs: collectPairs(normalizedTitle),
      projectIds,
      dates: enabledDateFields.map((field) => dates[field] ?? ""),
      place: {
        candidateSourceIndex: null,
        candidateTaskId: null,
        candidateTaskNumber: null,
        candidateTitle: title,
        ...place,
      },
    };
  };
  const existing = existingTasks.map(({ id, number, title, projectIds, dates }) =>
    prepare(title, projectIds, dates, {
      candidateType: "existing",
      candidateTaskId: id,
      candidateTaskNumber: number,
    }),
  );
  const earlier: ComparedTask[] = [];
  const findings: DuplicateFinding[] = [];
  let similarCount = 0;
  for (const { normalized, errors, sourceIndex } of rows) {
    if (!normalized || errors.length > 0) continue;
    const place = { candidateType: "package", candidateSourceIndex: sourceIndex } as const;
    const task = prepare(normalized.title, normalized.projectRefs, normalized.dates, place);
    const candidates = [...earlier, ...existing];
    const exact = candidates.filter((candidate) => isSame(task, candidate));
    const similar = findSimilar(task, candidates, maxSimilarFindings - similarCount);
    similarCount += similar.length;
    findings.push(...exact.map(({ place }) => createFinding(sourceIndex, place, 1)));
    findings.push(...similar.map(({ candidate, score }) => createFinding(sourceIndex, candidate.place, score)));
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

function isSame(left: ComparedTask, right: ComparedTask): boolean {
  return (
    left.normalizedTitle === right.normalizedTitle &&
    left.dates.join() === right.dates.join() &&
    left.projectIds.toSorted().join() === right.projectIds.toSorted().join()
  );
}

function findSimilar(task: ComparedTask, candidates: ComparedTask[], limit: number) {
  const found: { candidate: ComparedTask; score: number }[] = [];
  for (const candidate of candidates) {
    if (found.length >= Math.min(limit, maxSimilarFindingsPerTask)) break;
    if (!isCompatible(task, candidate)) continue;
    const score = diceScore(task.titlePairs, candidate.titlePairs, similarTitleThreshold);
    // The same pairs without the same title differ in punctuation only, which says nothing.
    if (score > 0 && score < 1) found.push({ candidate, score });
  }
  return found;
}

/** Both belong to some common project, or to none, and no date of theirs differs. */
function isCompatible(left: ComparedTask, right: ComparedTask): boolean {
  const haveNone = left.projectIds.length === 0 && right.projectIds.length === 0;
  if (!haveNone && !left.projectIds.some((id) => right.projectIds.includes(id))) return false;
  return left.dates.every((date, index) => !date || !right.dates[index] || date === right.dates[index]);
}

function createFinding(sourceIndex: number, place: CandidatePlace, similarity: number): DuplicateFinding {
  const { candidateTitle, ...candidate } = place;
  const exact = similarity === 1;
  const score = Math.round(similarity * 10_000) / 10_000;
  const kind = `${exact ? "exact" : "similar"}_${place.candidateType}` as const;
  const identity = { kind, sourceIndex, ...candidate, score };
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
