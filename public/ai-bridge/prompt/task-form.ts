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
import { createField } from "../../ui/fields.ts";
import type { PromptForm, TypedTexts } from "./composer.ts";
import { createChoiceField, createLongText, createNumberField, createTicks } from "./form-fields.ts";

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

function createDefaults(offer: Offer, typed: TypedTexts) {
  const statusRefs = offer.statuses.map(({ statusRef }) => statusRef);
  return {
    goal: typed.goal,
    maxTasks: 10,
    detailLevel: "balanced" as (typeof DETAIL_LEVELS)[number],
    decomposition: "when-helpful" as (typeof DECOMPOSITION_MODES)[number],
    includeAcceptanceCriteria: true,
    language: "same-as-goal" as (typeof LANGUAGES)[number],
    useSelectedProjects: offer.projectCount > 0,
    allowedStatusRefs: new Set(statusRefs),
    defaultStatusRef: chooseDefault(statusRefs, offer.defaultStatusRef),
    allowedPriorities: new Set<string>(offer.priorities),
    defaultPriority: chooseDefault(offer.priorities, "normal"),
    dateMode: (offer.dateFields.length > 0 ? "when-helpful" : "none") as DateMode,
    dateReference: "",
    additionalGuidance: typed.additionalGuidance,
  };
}

type Settings = ReturnType<typeof createDefaults>;

/** The wanted value while it is allowed, else the first one that is. */
function chooseDefault(allowed: readonly string[], wanted: string): string {
  return allowed.includes(wanted) ? wanted : (allowed[0] ?? "");
}

export type TaskFormSettings = Required<TaskPromptSettings>;

/** The settings of a request for tasks. */
export function createTaskForm(
  preview: TasksContextPreview,
  typed: TypedTexts,
  onChange: () => void,
): PromptForm<TaskFormSettings> {
  const offer = readOffer(preview);
  const settings = createDefaults(offer, typed);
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
        onInput: set("goal"),
      }),
      element(
        "div",
        { class: "columns" },
        createNumberField("Сколько задач подготовить", settings.maxTasks, [1, 50], (value) => {
          set("maxTasks")(Math.min(50, Math.max(1, value || 10)));
          return settings.maxTasks;
        }),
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
        onInput: set("additionalGuidance"),
      }),
    ],
    isComplete: () =>
      settings.goal.trim() !== "" && settings.allowedStatusRefs.size > 0 && settings.allowedPriorities.size > 0,
    read: () => ({
      ...settings,
      allowedStatusRefs: [...settings.allowedStatusRefs],
      allowedPriorities: [...settings.allowedPriorities],
      dateReference: settings.dateReference || null,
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
  const reference = element("input", { type: "date", class: "input" });
  reference.max = "9999-12-31"; // the browser would take years of five digits
  reference.addEventListener("change", () => {
    settings.dateReference = reference.value;
    onChange();
  });
  const syncReference = () => {
    reference.disabled = settings.dateMode === "none";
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
  return [mode.element, createField("Дата, от которой строить план", reference)];
}
