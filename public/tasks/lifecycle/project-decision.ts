import type {
  AffectedTaskEntry,
  DisappearingProjectEntry,
  ProjectResolution,
  ReplacementProjectEntry,
} from "../../../model/tasks/api.ts";
import { createDropdown, focusDropdown, syncDropdown } from "../../ui/dropdown.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { formatTaskTitle } from "../task-texts.ts";

type Action = ProjectResolution["action"];

const CHOICES: readonly { action: Action; label: string; text: string }[] = [
  {
    action: "keep",
    label: "Сохранить историческую метку",
    text: "Связь останется в Task как отсоединённая метка с названием, иконкой и цветом.",
  },
  {
    action: "unlink",
    label: "Убрать проект из задач",
    text: "Связь будет удалена из всех затронутых задач.",
  },
  {
    action: "replace",
    label: "Заменить другим проектом",
    text: "Все связи перейдут на выбранный активный проект.",
  },
];

/** One project that leaves, its tasks, and what is to become of them: at first they keep its mark. */
export function createProjectDecision(
  project: DisappearingProjectEntry,
  tasks: AffectedTaskEntry[],
  replacements: ReplacementProjectEntry[],
  onChange: () => void,
) {
  const select = createReplacementSelect(project, replacements);
  const choices = CHOICES.map((choice) => createChoice(choice, project.id, replacements.length > 0));
  const decision = element(
    "section",
    { class: "tasks-lifecycle-project", "data-project-id": project.id },
    createLinks(project, tasks),
    element(
      "div",
      { class: "tasks-lifecycle-choices" },
      ...choices.map((choice) => choice.element),
      createDropdown(select, { variant: "lifecycle" }),
    ),
  );

  const chosenAction = () => choices.find(({ radio }) => radio.checked)?.action ?? "keep";

  decision.addEventListener("change", ({ target }) => {
    const isReplaced = chosenAction() === "replace";
    select.disabled = !isReplaced;
    syncDropdown(select);
    onChange();
    if (isReplaced && target !== select) focusDropdown(select);
  });

  return {
    element: decision,
    project,
    /** Null while the project that takes over is still to be chosen. */
    read(): ProjectResolution | null {
      const action = chosenAction();
      if (action !== "replace") return { action };
      return select.value === "" ? null : { action, replacementProjectId: select.value };
    },
    markMissing: (isMissing = true): void => select.setAttribute("aria-invalid", String(isMissing)),
    focusReplacement: (): boolean => focusDropdown(select),
  };
}

const SHOWN_TASKS = 4;

function createLinks({ title, icon: sign }: DisappearingProjectEntry, tasks: AffectedTaskEntry[]): HTMLElement {
  const lines = tasks.slice(0, SHOWN_TASKS).map((task) => `#${task.number} · ${formatTaskTitle(task)}`);
  if (tasks.length > SHOWN_TASKS) lines.push(`И ещё ${tasks.length - SHOWN_TASKS}`);
  return element(
    "div",
    { class: "tasks-lifecycle-links" },
    element("h3", { class: "tasks-lifecycle-title" }, emoji(sign || "◈"), " ", title || "Без названия"),
    element("p", { class: "field-hint" }, tasks.length > 0 ? `Связано задач: ${tasks.length}` : "Связанных задач нет"),
    tasks.length > 0 && element("ul", {}, ...lines.map((line) => element("li", { title: line }, line))),
  );
}

function createChoice({ action, label, text }: (typeof CHOICES)[number], projectId: string, hasReplacements: boolean) {
  const isMissing = action === "replace" && !hasReplacements;
  const radio = element("input", { type: "radio", class: "checkbox", value: action });
  radio.name = `resolution-${projectId}`;
  radio.checked = action === "keep";
  radio.disabled = isMissing;
  const words = element("span", {}, element("b", {}, label), isMissing ? "Нет доступного проекта для замены." : text);
  return { element: element("label", { class: "tasks-lifecycle-choice" }, radio, words), radio, action };
}

function createReplacementSelect(
  { id, title }: DisappearingProjectEntry,
  replacements: ReplacementProjectEntry[],
): HTMLSelectElement {
  const select = element("select", { "aria-label": `Замена для ${title || id}` });
  select.disabled = true;
  select.append(
    new Option("Выберите проект", ""),
    ...replacements.map((project) => {
      const place = project.archived ? " · архив" : "";
      return new Option(`${project.icon || "◈"} ${project.title || project.id}${place}`, project.id);
    }),
  );
  return select;
}
