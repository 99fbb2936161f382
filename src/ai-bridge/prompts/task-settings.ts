/*
 * Checks task-generation settings in two stages. readTaskSettings looks at the request alone and
 * leaves allowed statuses, allowed priorities and date mode undefined where the user said nothing;
 * normalizeTaskGenerationSettings later settles them with the workflow, priorities, projects and
 * date fields of a Safe Context. In the second stage a wish that contradicts the data is refused
 * with an AiBridgePromptError, not silently dropped. An absent wish is filled from the data
 * instead.
 */
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import {
  DATE_MODES,
  type DateMode,
  DECOMPOSITION_MODES,
  DETAIL_LEVELS,
  LANGUAGES,
  type TaskPromptSettings,
} from "../../../model/ai-bridge/prompts.ts";
import type { TasksSafeContext } from "../../../model/ai-bridge/safe-context.ts";
import { type JsonObject, toText } from "../../../model/json.ts";
import { isValidDateOnly } from "../../../model/tasks/forms.ts";
import { AiBridgePromptError, CODE_PREFIXES } from "./prompt-error.ts";
import type { SettingRules } from "./setting-rules.ts";

/** What stays open until the data are known. */
type OpenSetting = "allowedStatusRefs" | "allowedPriorities" | "dateMode";

/** The user's settings, checked as far as that goes without the data. An empty default names none. */
export type CheckedTaskSettings = Required<Omit<TaskPromptSettings, OpenSetting>> &
  Pick<TaskPromptSettings, OpenSetting>;

/**
 * The settings that pass through unchanged. The others are replaced by the resolved groups of
 * TaskGenerationSettings.
 */
type TaskWishes = Pick<
  CheckedTaskSettings,
  | "goal"
  | "maxTasks"
  | "detailLevel"
  | "decomposition"
  | "includeAcceptanceCriteria"
  | "language"
  | "additionalGuidance"
>;

/** The same, settled with what the workflow and the selected projects offer. */
export interface TaskGenerationSettings extends TaskWishes {
  /**
   * With do-not-assign the list is empty. It can also be empty in the other mode, when no selected
   * project is assignable.
   */
  projects: { mode: "use-selected-when-relevant" | "do-not-assign"; allowedRefs: string[] };
  /**
   * The list has at least one entry and defaultRef is one of them; otherwise settling has thrown.
   */
  statuses: { allowedRefs: string[]; defaultRef: string };
  priorities: { allowedValues: string[]; defaultValue: string };
  /**
   * Without enabled fields the mode is none. The reverse doesn't hold: none may stand beside
   * enabled fields, which must then all be null in the answer.
   */
  dates: { mode: DateMode; referenceDate: string | null; enabledFields: string[] };
}

const LIMITS = AI_BRIDGE_PROMPT_LIMITS;

/** The first setting at fault, in this order, decides. */
export function readTaskSettings(settings: JsonObject, rules: SettingRules): CheckedTaskSettings {
  // Members are evaluated from top to bottom, so moving one can change which error the user sees.
  // The two defaults are trimmed, and a missing or blank one ends as "", which chooseDefault reads
  // as not named. dateMode gets undefined as its fallback, so that chooseDates can still tell
  // silence from a choice.
  return {
    maxTasks: rules.count("maxTasks", LIMITS.defaultTaskCount, LIMITS.maxTaskCount),
    goal: rules.goal("Укажите цель генерации задач."),
    detailLevel: rules.word("detailLevel", DETAIL_LEVELS, "balanced"),
    decomposition: rules.word("decomposition", DECOMPOSITION_MODES, "when-helpful"),
    includeAcceptanceCriteria: rules.flag("includeAcceptanceCriteria", true),
    language: rules.word("language", LANGUAGES, "same-as-goal"),
    useSelectedProjects: rules.flag("useSelectedProjects", true),
    allowedStatusRefs: rules.identifiers("allowedStatusRefs", LIMITS.maxStatuses),
    defaultStatusRef: toText(settings.defaultStatusRef || "").trim(),
    allowedPriorities: rules.identifiers("allowedPriorities", LIMITS.maxPriorities),
    defaultPriority: toText(settings.defaultPriority || "").trim(),
    dateMode: rules.word("dateMode", DATE_MODES, undefined),
    dateReference: readReferenceDate(settings.dateReference, rules),
    additionalGuidance: rules.text("additionalGuidance", LIMITS.maxAdditionalGuidanceLength),
  };
}

/**
 * The type rejects a misspelt name but not a forgotten one: a new setting must be added both here
 * and in readTaskSettings.
 */
export const TASK_SETTING_NAMES: readonly (keyof TaskPromptSettings)[] = [
  "goal",
  "maxTasks",
  "detailLevel",
  "decomposition",
  "includeAcceptanceCriteria",
  "language",
  "useSelectedProjects",
  "allowedStatusRefs",
  "defaultStatusRef",
  "allowedPriorities",
  "defaultPriority",
  "dateMode",
  "dateReference",
  "additionalGuidance",
];

function readReferenceDate(value: unknown, rules: SettingRules): string | null {
  if (value === undefined || value === null || value === "") return null;
  if (isValidDateOnly(value)) return value;
  // Only picks the message. A rejected value shaped like 2025-02-30 is called a date that doesn't
  // exist, while 30.02.2025 or a number is told the expected form.
  const hasForm = typeof value === "string" && /^\d{4}-\d\d-\d\d$/.test(value);
  const problem = hasForm ? "содержит несуществующую дату." : "должен быть null или датой YYYY-MM-DD.";
  // {field} has no dollar sign on purpose: it stays in the text as a placeholder for rules.refuse.
  return rules.refuse("dateReference", `{field} ${problem}`);
}

/** The lists keep the order of the data, whatever the order of the request. */
export function normalizeTaskGenerationSettings(
  settings: CheckedTaskSettings,
  { quilletModel, artifacts }: TasksSafeContext,
): TaskGenerationSettings {
  // The members are named one by one, not spread, because the result is written into the prompt. A
  // spread would also carry the unresolved settings there, such as defaultStatusRef beside the
  // settled statuses.
  const { goal, maxTasks, detailLevel, decomposition, includeAcceptanceCriteria, language } = settings;
  return {
    goal,
    maxTasks,
    detailLevel,
    decomposition,
    includeAcceptanceCriteria,
    language,
    additionalGuidance: settings.additionalGuidance,
    statuses: chooseStatuses(settings, quilletModel.workflow),
    priorities: choosePriorities(settings, quilletModel.priorities),
    projects: settings.useSelectedProjects
      ? {
          mode: "use-selected-when-relevant",
          allowedRefs: artifacts.projects.filter(({ assignable }) => assignable).map(({ projectRef }) => projectRef),
        }
      : { mode: "do-not-assign", allowedRefs: [] },
    dates: chooseDates(
      settings,
      quilletModel.dateFields.map(({ field }) => field),
    ),
  };
}

function chooseStatuses(
  { allowedStatusRefs, defaultStatusRef }: CheckedTaskSettings,
  workflow: TasksSafeContext["quilletModel"]["workflow"],
): TaskGenerationSettings["statuses"] {
  // A status that exists but isn't an import target is left out here, so asking for it is refused
  // just like an unknown one.
  const targets = workflow.statuses.filter(({ allowedAsImportTarget }) => allowedAsImportTarget);
  // Checked before the user's list. Otherwise a workflow without targets would be reported as a
  // wrong value in that list.
  if (targets.length === 0) {
    refuse("STATUS_TARGET_MISSING", "В текущем workflow нет доступного статуса для новых задач.");
  }
  const field = "settings.allowedStatusRefs";
  const allowedRefs = keepWanted(
    targets.map(({ statusRef }) => statusRef),
    allowedStatusRefs,
    field,
  );
  // Only an explicitly empty list gets here: no list means all targets, and an unknown entry has
  // already thrown.
  if (allowedRefs.length === 0) {
    refuse("STATUS_TARGET_MISSING", "Выберите хотя бы один разрешённый статус.", { field });
  }
  // With s1 and s2 allowed and nothing named, a workflow default of s3 isn't allowed, so s1 is
  // taken. If the user names s3, the result is null and the next lines refuse it.
  const defaultRef = chooseDefault(allowedRefs, defaultStatusRef, workflow.defaultStatusRef);
  const message = "Статус по умолчанию должен входить в список разрешённых статусов.";
  return { allowedRefs, defaultRef: defaultRef ?? refuse("DEFAULT_STATUS_INVALID", message, { defaultStatusRef }) };
}

function choosePriorities(
  { allowedPriorities, defaultPriority }: CheckedTaskSettings,
  known: readonly string[],
): TaskGenerationSettings["priorities"] {
  const field = "settings.allowedPriorities";
  const allowedValues = keepWanted(known, allowedPriorities, field);
  // Reached by an empty selection, or by a context without priorities when the user gave no list.
  if (allowedValues.length === 0) {
    refuse("PRIORITY_MISSING", "Выберите хотя бы один разрешённый priority.", { field });
  }
  const defaultValue = chooseDefault(allowedValues, defaultPriority, "normal");
  const message = "Priority по умолчанию должен входить в список разрешённых priorities.";
  return {
    allowedValues,
    defaultValue: defaultValue ?? refuse("DEFAULT_PRIORITY_INVALID", message, { defaultPriority }),
  };
}

function chooseDates(
  { dateMode, dateReference }: CheckedTaskSettings,
  enabledFields: string[],
): TaskGenerationSettings["dates"] {
  // Silence adapts to the data, so only a mode that the user chose can fail the next check.
  const mode = dateMode ?? (enabledFields.length > 0 ? "when-helpful" : "none");
  if (enabledFields.length === 0 && mode !== "none") {
    const message = "Использование дат недоступно: в Quillet нет включённых date fields.";
    refuse("DATES_DISABLED", message, { dateMode });
  }
  return { mode, referenceDate: dateReference, enabledFields };
}

/**
 * Filters the known entries, not the wanted ones: known a, b, c with wanted c, a, c gives a, c, in
 * the order of the data and without the repeat.
 */
function keepWanted(known: readonly string[], wanted: readonly string[] | undefined, field: string): string[] {
  // Stops at the first unknown entry, which alone is named in the refusal.
  const value = wanted?.find((entry) => !known.includes(entry));
  if (value !== undefined) {
    refuse("SETTING_NOT_ALLOWED", `${field} содержит значение, отсутствующее в актуальном Safe Context.`, {
      field,
      value,
    });
  }
  // An undefined list keeps everything, an empty one keeps nothing.
  return known.filter((entry) => !wanted || wanted.includes(entry));
}

/** The one that the user named, else the usual one, else the first. Null when the named one is not allowed. */
function chooseDefault(allowed: readonly string[], named: string, usual: string): string | null {
  // The usual value is tried only when none was named, so a wrong name never turns quietly into
  // the usual one.
  const wanted = allowed.find((entry) => entry === (named || usual));
  return wanted ?? (named ? null : (allowed[0] ?? null));
}

/**
 * The never return type lets callers use this on the right of ?? and still get a plain string.
 */
function refuse(code: string, message: string, details?: object): never {
  throw new AiBridgePromptError(CODE_PREFIXES.tasks + code, message, details);
}
