import { createButton } from "../../ui/buttons.ts";
import { element, setAttributes, setText } from "../../ui/element.ts";
import { emoji, icon } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { ShownWidgetSummary } from "../query/widget-summary.ts";
import type { TaskStoreState } from "../store/store.ts";
import { formatDateOnly } from "../task-dates.ts";
import { createAttentionLists } from "./attention-lists.ts";
import { createWidgetSkeleton, createWidgetStatePanel, type WidgetState } from "./state-panel.ts";
import { VIEW_NAMES, VIEWS, type WidgetView } from "./views.ts";

export interface WidgetOptions {
  title?: string;
  icon?: string;
}

export interface WidgetContent {
  state: TaskStoreState;
  summary: ShownWidgetSummary;
  view: WidgetView;
  /** A change takes so long to save that nothing more can be begun meanwhile. */
  isWaiting: boolean;
  canComplete: boolean;
}

/** What the card says beside its title and its lists. */
interface Frame {
  /** Null while no tasks are known. */
  count: number | null;
  note: string;
  openLabel?: string;
  canOpen?: boolean;
  /** Null where no task can be made. */
  canCreate: boolean | null;
}

/** The widget itself. All its pieces stay: only what it shows changes. */
export function createWidgetCard({ title, icon: sign }: WidgetOptions) {
  const header = createHeader(title || "Tamsel Tasks", sign || "✓");
  const footer = createFooter();
  const lists = createAttentionLists();
  const content = element("div", { class: "workspace-content tasks-widget-content", "aria-live": "polite" });
  const card = element(
    "article",
    {
      class:
        "panel card placeholder brand-placeholder workspace-placeholder task-tracker-placeholder tasks-widget-shell",
      "data-tasks-title": title || "Tamsel Tasks",
      "data-tasks-icon": sign || "✓",
      "data-tasks-widget": true,
      "data-onboarding-id": "dashboard-tasks-widget",
    },
    content,
  );
  let body: { kind: string; element: HTMLElement } | null = null;

  function showFrame(frame: Frame, ...pieces: HTMLElement[]): void {
    header.update(frame);
    footer.update(frame);
    placeChildren(content, [header.element, ...pieces, footer.element]);
  }

  /** In place of the lists. */
  function showInstead(frame: Frame, kind: string, create: () => HTMLElement): void {
    if (body?.kind !== kind) body = { kind, element: create() };
    showFrame(frame, body.element);
  }

  return {
    element: card,
    update({ state, summary, view, isWaiting, canComplete }: WidgetContent): void {
      const { phase, snapshot, mutation } = state;
      content.ariaBusy = String(phase === "loading" || mutation.pending);
      card.classList.toggle("is-mutation-pending", mutation.pending);

      if (phase === "blocked" || phase === "error") {
        const { frame, panel } = UNAVAILABLE[phase];
        showInstead(frame, phase, () => createWidgetStatePanel(panel));
      } else if (snapshot.revision === null) {
        showInstead(LOADING, "loading", createWidgetSkeleton);
      } else if (state.summary.keptCount === 0) {
        const { trashCount } = state.summary;
        const { note, text } = describeEmptyStore(trashCount);
        const panel: WidgetState = { tone: "neutral", title: "Активных задач пока нет", text };
        const frame: Frame = { count: 0, note, canCreate: !isWaiting };
        showInstead(frame, `empty ${text}`, () => createWidgetStatePanel(panel));
      } else {
        card.dataset.tasksWidgetView = view;
        lists.update(summary, view, { isResting: isWaiting, canComplete });
        const frame: Frame = { count: summary.activeCount, note: describeLists(summary, view), canCreate: !isWaiting };
        showFrame(frame, ...lists.elements);
      }
    },
  };
}

function createHeader(title: string, sign: string) {
  const picture = sign === "✓" ? icon(sign) : emoji(sign);
  picture.ariaHidden = "true";
  picture.classList.add("card-icon", "tasks-widget-icon");
  const heading = element("h2", { class: "card-title workspace-title tasks-widget-title", title }, title);
  const count = element("p", { class: "tasks-widget-total-count" });
  const header = element(
    "header",
    { class: "tasks-widget-header" },
    element(
      "div",
      { class: "tasks-widget-identity" },
      picture,
      element("div", { class: "tasks-widget-heading" }, heading, count),
    ),
  );
  return {
    element: header,
    update({ count: tasks }: Frame): void {
      count.hidden = tasks === null;
      setText(count, `Задач всего: ${tasks}`);
      count.ariaLabel = `Активных задач, кроме Done и Trash: ${tasks}`;
    },
  };
}

function createFooter() {
  const note = element("span", { class: "tasks-widget-footer-note" });
  const createTaskButton = createButton("tasks-button tasks-button-primary", icon("+"), " Новый task");
  createTaskButton.dataset.tasksAction = "create-task";
  const openButton = createButton("");
  openButton.dataset.tasksAction = "open";
  const actions = element("div", { class: "tasks-widget-actions" }, openButton);
  return {
    element: element("footer", { class: "tasks-widget-footer" }, note, actions),
    update({ note: text, openLabel = "Открыть Kanban", canOpen = true, canCreate }: Frame): void {
      setText(note, text);
      createTaskButton.disabled = canCreate === false;
      setText(openButton, openLabel);
      openButton.disabled = !canOpen;
      const look = canCreate === null ? "primary" : "secondary";
      setAttributes(openButton, { class: `tasks-button tasks-button-${look}` });
      placeChildren(actions, [canCreate !== null && createTaskButton, openButton]);
    },
  };
}

const LOADING: Frame = {
  count: null,
  note: "Подключаем актуальное хранилище Task",
  canOpen: false,
  canCreate: null,
};

const UNAVAILABLE: Readonly<Record<"blocked" | "error", { frame: Frame; panel: WidgetState }>> = {
  blocked: {
    frame: { count: null, note: "Изменения отключены", openLabel: "Открыть диагностику", canCreate: null },
    panel: {
      tone: "danger",
      glyph: "!",
      title: "Хранилище Task заблокировано",
      text: "Защитный режим предотвращает запись потенциально повреждённых данных. Dashboard продолжает работать.",
    },
  },
  error: {
    frame: { count: null, note: "Данные задач не загружены", canCreate: null },
    panel: {
      tone: "warning",
      glyph: "↻",
      title: "Task Tracker недоступен",
      text: "Не удалось получить актуальное состояние Task. Можно открыть доску для диагностики или повторить загрузку.",
    },
  },
};

function describeEmptyStore(trashCount: number): { note: string; text: string } {
  if (trashCount > 0) {
    return { note: `В Trash: ${trashCount}`, text: "Хранилище Task готово. Задачи в Trash сохранены отдельно." };
  }
  return {
    note: "Единый Task store подключён",
    text: "Хранилище Task готово. Создайте первую задачу кнопкой ниже или откройте Kanban.",
  };
}

function describeLists(summary: ShownWidgetSummary, view: WidgetView): string {
  const date = `Дата: ${formatDateOnly(summary.date)}`;
  if (summary[view].count > 0) return `${VIEWS[view].label}: ${summary[view].count} · ${date}`;
  const isNothingDue = VIEW_NAMES.every((name) => summary[name].count === 0);
  return isNothingDue ? `Нет задач на сегодня и просроченных · ${date}` : date;
}
