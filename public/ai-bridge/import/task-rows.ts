import type {
  DuplicateFinding,
  ImportMode,
  TaskDecision,
  TaskImportRow,
} from "../../../model/ai-bridge/tasks-import.ts";
import type { TaskSnapshot } from "../../tasks/snapshot.ts";
import { createCheckbox, createTickBox } from "../../ui/checkbox.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { createIssues } from "../issues.ts";
import { createDecisionList } from "./preview-view.ts";
import { describeTask } from "./task-in-words.ts";

type Decide = (sourceIndex: number, change: Partial<TaskDecision>) => void;

/** The tasks of an answer; null when there is none. Those that want something of the user are unfolded. */
export function createTaskList(rows: TaskImportRow[], snapshot: TaskSnapshot, decide: Decide): HTMLElement | null {
  if (rows.length === 0) return null;
  return createDecisionList(
    "Задачи для импорта",
    "ai-bridge-tasks-preview-items",
    ...rows.map((row) => createTaskRow(row, snapshot, decide)),
  );
}

function createTaskRow(row: TaskImportRow, snapshot: TaskSnapshot, decide: Decide): HTMLElement {
  const { sourceIndex, normalized, clientKey, errors, warnings } = row;
  const number = sourceIndex + 1;
  const needsConsent = warnings.some(({ code }) => code === "AI_TASK_IMPORT_DUPLICATE_ACK_REQUIRED");
  const box = createTickBox(`Выбрать задачу ${number}`, row.selected, (selected) => decide(sourceIndex, { selected }));
  const title = normalized?.title || clientKey || `Задача ${number}`;
  /** A faulty task may hold anything. */
  const sound = errors.length === 0 ? normalized : null;

  const made = element(
    "details",
    { class: "item", "data-row": number },
    element(
      "summary",
      { class: "row" },
      icon("⌄"),
      box,
      element("span", { class: "item-number" }, String(number)),
      element(
        "span",
        { class: "row-main" },
        element("span", { class: "row-title" }, title),
        sound && element("span", { class: "pick-meta" }, describeTask(sound, snapshot)),
      ),
      createWorth(errors.length, warnings.length),
    ),
    element(
      "div",
      { class: "item-body" },
      createIssues("Что нужно исправить", errors, "red"),
      createIssues("На что обратить внимание", warnings, "amber"),
      (needsConsent || row.exactDuplicateAcknowledged) &&
        createCheckbox(
          "Всё равно импортировать — точный дубликат проверен",
          row.exactDuplicateAcknowledged,
          (exactDuplicateAcknowledged) => decide(sourceIndex, { exactDuplicateAcknowledged }),
        ),
      sound?.description && element("p", { class: "import-description" }, sound.description),
      createChanges(row),
      createDisclosure(
        "Технические данные задачи",
        element("pre", { class: "input code" }, JSON.stringify(normalized, null, 2)),
      ),
    ),
  );
  made.open = errors.length > 0 || warnings.length > 0;
  return made;
}

function createWorth(errorCount: number, warningCount: number): HTMLElement {
  if (errorCount > 0) return element("span", { class: "badge", "data-tone": "red" }, `Ошибок: ${errorCount}`);
  if (warningCount > 0) {
    return element("span", { class: "badge", "data-tone": "amber" }, `Предупреждений: ${warningCount}`);
  }
  return element("span", { class: "badge", "data-tone": "green" }, "Корректно");
}

function createChanges({ normalizedValues }: TaskImportRow): HTMLElement | null {
  if (normalizedValues.length === 0) return null;
  return element(
    "div",
    {},
    element("p", { class: "field-label" }, "Quillet привёл данные к безопасному формату"),
    element(
      "ul",
      { class: "field-hint" },
      ...normalizedValues.map(({ field, kind }) => element("li", {}, `${field}: ${kind}`)),
    ),
  );
}

/** What the user may have already. Where all tasks are replaced, one that is left out would be gone altogether. */
export function createDuplicates(findings: DuplicateFinding[], importMode: ImportMode): HTMLElement | null {
  if (findings.length === 0) return null;
  const advice =
    importMode === "replace"
      ? "При полной замене текущие задачи удаляются: оставьте выбранным всё, что вам ещё нужно."
      : "Сравните названия и снимите выбор с задач, которые уже есть в Quillet.";
  return element(
    "section",
    { class: "issues matches", "data-tone": "amber", "data-onboarding-id": "ai-bridge-tasks-preview-duplicates" },
    element("h4", {}, `Возможные совпадения · ${findings.length}`),
    element("p", {}, advice),
    element("ul", {}, ...findings.map(createDuplicate)),
  );
}

function createDuplicate({ exact, sourceIndex, candidateTitle, score }: DuplicateFinding): HTMLElement {
  const title = candidateTitle || "Без названия";
  return element(
    "li",
    {},
    element("b", {}, `${exact ? "Точное совпадение" : "Похожая задача"} · Задача ${sourceIndex + 1}`),
    element("span", {}, exact ? title : `${title} · сходство ${Math.round(score * 100)}%`),
  );
}
