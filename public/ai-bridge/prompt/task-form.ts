import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type {
  DateMode,
  DECOMPOSITION_MODES,
  DETAIL_LEVELS,
  LANGUAGES,
  TaskPromptSettings,
} from "../../../model/ai-bridge/prompts.ts";
import type { TasksContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { element } from "../../ui/element.ts";
import type { PromptForm, TypedTexts } from "./composer.ts";
import { createChoiceField, createDateField, createLongText, createNumberField, createTicks } from "./form-fields.ts";

const LIMITS = AI_BRIDGE_PROMPT_LIMITS;

const DETAIL_LABELS: [(typeof DETAIL_LEVELS)[number], string][] = [
  ["concise", "Кратко"],
  ["balanced", "Сбалансированно"],
  ["detailed", "Подробно"],
];
const DECOMPOSITION_LABELS: [(typeof DECOMPOSITION_MODES)[number], string][] = [
  ["none", "Не разбивать на подзадачи"],
  ["when-helpful", "Разбивать, когда это полезно"],
  ["always", "Всегда разбивать на подзадачи"],
];
const LANGUAGE_LABELS: [(typeof LANGUAGES)[number], string][] = [
  ["same-as-goal", "Как в цели"],
  ["ru", "Русский"],
  ["en", "Английский"],
];
const DATE_LABELS: [DateMode, string][] = [
  ["none", "Не использовать даты"],
  ["when-helpful", "Когда полезно"],
  ["planned", "Планировать даты"],
];
const PRIORITY_LABELS: Readonly<Record<string, string>> = { low: "Низкий", normal: "Обычный", high: "Высокий" };

/** What the context lets an assistant use. */
function readOffer({ context }: TasksContextPreview) {
  const { workflow, priorities, dateFields } = context.quilletModel;
  return {
    statuses: workflow.statuses.filter((status) => status.allowedAsImportTarget === true),
    defaultStatusRef: workflow.defaultStatusRef,
    priorities,
    projectCount: context.artifacts.projects.filter((project) => project.assignable === true).length,
    dateFields: dateFields.map(({ field }) => field),
  };
}

type Offer = ReturnType<typeof readOffer>;

export type TaskFormSettings = Required<TaskPromptSettings>;

function createDefaults(offer: Offer): TaskFormSettings {
  const statusRefs = offer.statuses.map(({ statusRef }) => statusRef);
  return {
    goal: "",
    maxTasks: LIMITS.defaultTaskCount,
    detailLevel: "balanced",
    decomposition: "when-helpful",
    includeAcceptanceCriteria: true,
    language: "same-as-goal",
    useSelectedProjects: offer.projectCount > 0,
    allowedStatusRefs: statusRefs,
    defaultStatusRef: chooseDefault(statusRefs, offer.defaultStatusRef),
    allowedPriorities: [...offer.priorities],
    defaultPriority: chooseDefault(offer.priorities, "normal"),
    dateMode: offer.dateFields.length > 0 ? "when-helpful" : "none",
    dateReference: null,
    additionalGuidance: "",
  };
}

function createSettings(offer: Offer, texts: TypedTexts) {
  const defaults = createDefaults(offer);
  return {
    ...defaults,
    ...texts,
    allowedStatusRefs: new Set(defaults.allowedStatusRefs),
    allowedPriorities: new Set(defaults.allowedPriorities),
  };
}

type Settings = ReturnType<typeof createSettings>;

/** The wanted value while it is allowed, else the first one that is. */
function chooseDefault(allowed: readonly string[], wanted: string): string {
  return allowed.includes(wanted) ? wanted : (allowed[0] ?? "");
}

/** The settings of a request for tasks. */
export function createTaskForm(
  preview: TasksContextPreview,
  texts: TypedTexts,
  onChange: () => void,
): PromptForm<TaskFormSettings> {
  const offer = readOffer(preview);
  const settings = createSettings(offer, texts);
  function set<Name extends keyof Settings>(name: Name) {
    return (value: Settings[Name]): void => {
      settings[name] = value;
      onChange();
    };
  }

  const detail = createChoiceField("Насколько подробно описывать задачи", set("detailLevel"));
  detail.show(DETAIL_LABELS, settings.detailLevel);
  return {
    basic: [
      createLongText({
        caption: "Что нужно сделать?",
        value: settings.goal,
        rows: 4,
        placeholder: "Например: подготовить задачи для выпуска новой версии Quillet",
        hint: "Коротко опишите результат, который хотите получить от нейросети.",
        maxLength: LIMITS.maxGoalLength,
        onInput: set("goal"),
      }),
      element(
        "div",
        { class: "columns" },
        createNumberField({
          caption: "Сколько задач подготовить",
          name: "maxTasks",
          value: settings.maxTasks,
          onChange(value) {
            set("maxTasks")(Math.min(LIMITS.maxTaskCount, Math.max(1, value || LIMITS.defaultTaskCount)));
            return settings.maxTasks;
          },
        }).element,
        detail.element,
      ),
    ],
    advanced: [
      element(
        "p",
        { class: "section-text" },
        "Обычно достаточно настроек выше. Здесь можно уточнить структуру, статусы, приоритеты и даты.",
      ),
      element(
        "div",
        { class: "columns" },
        ...createStructureFields(offer, settings, set),
        createStatusFields(offer, settings, onChange),
        createPriorityFields(offer, settings, onChange),
        ...createDateFields(offer, settings, onChange),
      ),
      createLongText({
        caption: "Дополнительные пожелания",
        value: settings.additionalGuidance,
        rows: 3,
        placeholder: "Необязательные пожелания к результату.",
        maxLength: LIMITS.maxAdditionalGuidanceLength,
        onInput: set("additionalGuidance"),
      }),
    ],
    isComplete: () =>
      settings.goal.trim() !== "" && settings.allowedStatusRefs.size > 0 && settings.allowedPriorities.size > 0,
    read: () => ({
      ...settings,
      allowedStatusRefs: [...settings.allowedStatusRefs],
      allowedPriorities: [...settings.allowedPriorities],
    }),
  };
}

type Setter = <Name extends keyof Settings>(name: Name) => (value: Settings[Name]) => void;

function createStructureFields({ projectCount }: Offer, settings: Settings, set: Setter): HTMLElement[] {
  const decomposition = createChoiceField("Разбиение больших задач", set("decomposition"));
  decomposition.show(DECOMPOSITION_LABELS, settings.decomposition);
  const language = createChoiceField("Язык задач", set("language"));
  language.show(LANGUAGE_LABELS, settings.language);
  return [
    decomposition.element,
    language.element,
    createCheckbox(
      "Добавлять признаки готового результата",
      settings.includeAcceptanceCriteria,
      set("includeAcceptanceCriteria"),
    ),
    createCheckbox(
      `Связывать задачи с выбранными проектами (${projectCount})`,
      settings.useSelectedProjects,
      set("useSelectedProjects"),
      { disabled: projectCount === 0 },
    ),
  ];
}

function createStatusFields({ statuses }: Offer, settings: Settings, onChange: () => void): HTMLElement {
  return createAllowance({
    legend: "Разрешённые статусы",
    caption: "Статус по умолчанию",
    options: statuses.map(({ statusRef, label }) => [statusRef, label]),
    allowed: settings.allowedStatusRefs,
    getDefault: () => settings.defaultStatusRef,
    setDefault(statusRef) {
      settings.defaultStatusRef = statusRef;
    },
    onChange,
  });
}

function createPriorityFields({ priorities }: Offer, settings: Settings, onChange: () => void): HTMLElement {
  return createAllowance({
    legend: "Разрешённые приоритеты",
    caption: "Приоритет по умолчанию",
    options: priorities.map((priority) => [priority, PRIORITY_LABELS[priority] ?? (priority || "Не указан")]),
    allowed: settings.allowedPriorities,
    getDefault: () => settings.defaultPriority,
    setDefault(priority) {
      settings.defaultPriority = priority;
    },
    onChange,
  });
}

interface Allowance {
  legend: string;
  caption: string;
  options: [value: string, label: string][];
  allowed: Set<string>;
  getDefault(): string;
  setDefault(value: string): void;
  onChange(): void;
}

/** What new tasks may have, and which of it they have unless the assistant decides otherwise. */
function createAllowance({ legend, caption, options, allowed, getDefault, setDefault, onChange }: Allowance) {
  const choice = createChoiceField<string>(caption, (value) => {
    setDefault(value);
    onChange();
  });
  function showDefault(): void {
    const offered = options.filter(([value]) => allowed.has(value));
    setDefault(
      chooseDefault(
        offered.map(([value]) => value),
        getDefault(),
      ),
    );
    choice.show(offered, getDefault(), offered.length === 0);
  }
  const ticks = createTicks(legend, options, allowed, () => {
    showDefault();
    onChange();
  });
  showDefault();
  return element("div", { class: "bridge-part" }, ticks, choice.element);
}

function createDateFields({ dateFields }: Offer, settings: Settings, onChange: () => void): HTMLElement[] {
  const reference = createDateField("Дата, от которой строить план", settings.dateReference ?? "", (date) => {
    settings.dateReference = date || null;
    onChange();
  });
  const syncReference = () => {
    reference.field.disabled = settings.dateMode === "none";
  };
  const mode = createChoiceField<DateMode>(
    "Добавление дат",
    (value) => {
      settings.dateMode = value;
      syncReference();
      onChange();
    },
    dateFields.length > 0 ? `Доступные поля: ${dateFields.join(", ")}` : "Поля дат отключены в Quillet.",
  );
  mode.show(DATE_LABELS, settings.dateMode, dateFields.length === 0);
  syncReference();
  return [mode.element, reference.element];
}
