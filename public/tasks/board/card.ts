import { collectTaskAttentionReasons } from "../../../model/tasks/attention.ts";
import { findRestoreTarget } from "../../../model/tasks/moves.ts";
import { DATE_FIELDS, type TaskRecord } from "../../../model/tasks/state.ts";
import { createIconButton, labelButton } from "../../ui/buttons.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { createProjectChip } from "../project-chip.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { DATE_ICONS, DATE_LABELS, formatTaskDate } from "../task-dates.ts";
import { formatTaskKey, formatTaskTitle, PRIORITY_LABELS } from "../task-texts.ts";

/** What cards show beside their own tasks; the same object as long as nothing in it has changed. */
export interface CardSurroundings extends Pick<TaskSnapshot, "statuses" | "settings" | "projects"> {
  /** The local day, "YYYY-MM-DD". */
  today: string;
  /** Under a temporary sort a task can change its status, but not its place. */
  isSorted: boolean;
}

export interface TaskCard {
  element: HTMLElement;
  update(task: TaskRecord, surroundings: CardSurroundings): void;
  /** Marks the card whose change is being saved. */
  setPending(isPending: boolean): void;
}

/** The card of a task. It stays the same element as long as the task is on the board, wherever it moves. */
export function createTaskCard(isInTrash: boolean): TaskCard {
  const card = copyBlankCard(isInTrash);
  const find = (part: string) => card.querySelector(part) as HTMLElement;
  const key = find(".tasks-task-key");
  const priority = find(".tasks-priority");
  const handle = isInTrash ? null : find(".tasks-task-drag-handle");
  const menuButton = find(".tasks-card-action-button");
  const title = find(".tasks-kanban-card-title");

  let shown: { task: TaskRecord; surroundings: CardSurroundings } | null = null;

  function update(task: TaskRecord, surroundings: CardSurroundings): void {
    if (shown?.task === task && shown.surroundings === surroundings) return;
    shown = { task, surroundings };
    const taskKey = formatTaskKey(task);
    const level = task.priority || "normal";
    setAttributes(card, {
      "data-task-id": task.id,
      "data-priority": level,
      "aria-label": `Открыть ${taskKey}: ${formatTaskTitle(task)}`,
    });
    key.textContent = taskKey;
    priority.className = `tasks-priority tasks-priority-${level}`;
    priority.textContent = PRIORITY_LABELS[level] ?? PRIORITY_LABELS.normal;
    labelButton(menuButton, `Действия ${taskKey}`);
    menuButton.dataset.taskId = task.id;
    if (handle) labelHandle(handle, task, surroundings.isSorted);
    title.textContent = formatTaskTitle(task);
    while (title.nextSibling) title.nextSibling.remove();
    const attention = createAttentionBadge(task, surroundings);
    const facts = [
      attention,
      createDateBadges(task, surroundings.settings, attention !== null),
      isInTrash && createRestoreHint(task, surroundings),
      createProjectChips(task, surroundings),
    ];
    card.append(...facts.filter((fact) => fact !== null && fact !== false));
  }

  function setPending(isPending: boolean): void {
    card.dataset.pending = String(isPending);
    key.parentElement?.replaceChildren(
      key,
      ...(isPending ? [element("span", { class: "tasks-task-saving" }, "Сохраняем…")] : []),
    );
  }

  return { element: card, update, setPending };
}

const blankCards = new Map<boolean, HTMLElement>();

/** What all cards have in common. With thousands on the board, copies cost a fraction of what making each part does. */
function copyBlankCard(isInTrash: boolean): HTMLElement {
  const blank = blankCards.get(isInTrash) ?? createBlankCard(isInTrash);
  blankCards.set(isInTrash, blank);
  return blank.cloneNode(true) as HTMLElement;
}

function createBlankCard(isInTrash: boolean): HTMLElement {
  const menuButton = createIconButton("⋯", "", "tasks-card-action-button");
  menuButton.dataset.tasksBoardAction = "task-actions";
  const handle = isInTrash ? null : createDragHandle();
  const controls = element(
    "div",
    { class: "tasks-kanban-card-controls" },
    element("span", { class: "tasks-priority" }),
    handle,
    menuButton,
  );
  const meta = element("div", { class: "tasks-kanban-card-top-meta" }, element("span", { class: "tasks-task-key" }));
  const card = element(
    "article",
    {
      class: "panel panel-raised tasks-kanban-card",
      "data-pending": false,
      "data-task-drag-enabled": !isInTrash,
      "data-task-open": true,
      "data-onboarding-id": isInTrash ? null : "kanban-task-card",
      role: "button",
    },
    element("div", { class: "tasks-kanban-card-top" }, meta, controls),
    element("h3", { class: "tasks-kanban-card-title" }),
  );
  card.tabIndex = 0;
  return card;
}

/** For the pointer alone: the keyboard moves a task through its menu. */
function createDragHandle(): HTMLButtonElement {
  const handle = createIconButton("⠿", "", "tasks-task-drag-handle");
  handle.removeAttribute("aria-label");
  handle.setAttribute("aria-hidden", "true");
  handle.dataset.taskDragHandle = "true";
  handle.tabIndex = -1;
  return handle;
}

function labelHandle(handle: HTMLElement, task: TaskRecord, isSorted: boolean): void {
  const key = formatTaskKey(task);
  const title = isSorted
    ? `Переместить ${key} в другой статус. Изменение порядка недоступно при временной сортировке.`
    : `Перетащить ${key}`;
  handle.title = title;
  handle.dataset.taskId = task.id;
}

/** The most urgent reason to look at the task; the others are counted, and all stand in the tooltip. */
function createAttentionBadge(task: TaskRecord, surroundings: CardSurroundings): HTMLElement | null {
  const { overdue, today: dueToday } = collectTaskAttentionReasons(surroundings, task, surroundings.today);
  const reasons = [...overdue, ...dueToday];
  const [primary] = reasons;
  if (!primary) return null;
  const isOverdue = overdue.length > 0;
  return element(
    "div",
    {
      class: `tasks-attention-badge tasks-attention-${isOverdue ? "overdue" : "today"}`,
      "data-attention-code": primary.code,
      title: reasons.map(({ label, date }) => `${label}: ${date}`).join("\n"),
    },
    icon(isOverdue ? "!" : "●"),
    element("span", { class: "tasks-attention-label" }, primary.label),
    reasons.length > 1 && element("span", { class: "tasks-attention-more" }, `+${reasons.length - 1}`),
  );
}

/** Beside a warning, or three in a row, dates do without their words. */
function createDateBadges(
  task: TaskRecord,
  settings: TaskSnapshot["settings"],
  isBesideWarning: boolean,
): HTMLElement | null {
  const badges = DATE_FIELDS.flatMap((field) => {
    const date = task.dates[field];
    if (!date || settings.dateFields?.[field]?.enabled === false) return [];
    const label = DATE_LABELS[field];
    return element(
      "span",
      { class: "tasks-task-date", "data-date-field": field, title: `${label}: ${date}` },
      icon(DATE_ICONS[field]),
      element("span", { class: "tasks-task-date-label" }, label),
      element("b", {}, formatTaskDate(date)),
    );
  });
  const isTerse = isBesideWarning || badges.length === DATE_FIELDS.length;
  const look = `tasks-kanban-card-dates${isTerse ? " is-terse" : ""}`;
  return badges.length > 0 ? element("div", { class: look }, ...badges) : null;
}

function createRestoreHint(task: TaskRecord, workflow: CardSurroundings): HTMLElement {
  const isPreviousThere = workflow.statuses.some(({ id }) => id === task.previousStatusId);
  const target = isPreviousThere && findRestoreTarget(workflow, task); // another one if that is switched off
  const place = target ? `«${target.label}»` : "статус по умолчанию";
  return element("p", { class: "tasks-trash-restore-hint" }, icon("↩"), `Вернётся в ${place}`);
}

const SHOWN_PROJECTS = 2;

function createProjectChips({ projectIds }: TaskRecord, surroundings: CardSurroundings): HTMLElement | null {
  const projects = projectIds.flatMap((id) => surroundings.projects.find((project) => project.id === id) ?? []);
  const others = projects.length - SHOWN_PROJECTS;
  if (projects.length === 0) return null;
  return element(
    "div",
    { class: "tasks-kanban-card-projects" },
    ...projects.slice(0, SHOWN_PROJECTS).map(createProjectChip),
    others > 0 && element("span", { class: "tasks-project-more" }, `+${others}`),
  );
}
