import { createOnboardingButton } from "../../onboarding/replay-button.ts";
import type { Tours } from "../../onboarding/tours.ts";
import { createButton } from "../../ui/buttons.ts";
import { formatCount } from "../../ui/count.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { createScreenHeader } from "../../ui/screen-header.ts";
import type { TaskStoreState } from "../store/store.ts";

const SUBTITLES = {
  board: "Создавай и закрывай задачи, двигай их по статусам, фильтруй и настраивай доску",
  trash: "Восстанавливайте задачи или удаляйте их навсегда через защищённое меню действий.",
  workflow:
    "Настройте workflow, пользовательские статусы и привязки контрольных статусов. Все изменения защищены контролем версии.",
};

export type ViewMode = keyof typeof SUBTITLES;

/** The header of the task screens. */
export function createBoardHeader(root: HTMLElement, tours: Tours) {
  const subtitle = element("p", { class: "screen-subtitle" });
  const backButton = createButton("tasks-button tasks-board-back-button", icon("←"), " Dashboard");
  setAttributes(backButton, { "data-tasks-board-action": "back", "data-onboarding-id": "kanban-back" });
  const helpButton = createHelpButton(root, tours);
  const count = element("span", { class: "tasks-board-meta-count" });
  const badge = element("span");

  const header = createScreenHeader({
    scope: "kanban",
    backButton,
    overline: "Твой личный task tracker",
    title: "Tamsel Tasks",
    subtitle,
    controls: [helpButton, element("div", { class: "tasks-board-meta" }, count, badge)],
  });
  header.classList.add("tasks-board-header");

  return {
    element: header,
    backButton,

    /** `isWaiting` says that a load or a save takes so long that the user should know. */
    update(state: TaskStoreState, viewMode: ViewMode, isWaiting: boolean): void {
      subtitle.textContent = SUBTITLES[viewMode];
      subtitle.title = SUBTITLES[viewMode];
      if (viewMode === "board") helpButton.syncOnboardingAvailability();
      else helpButton.hidden = true;
      const isLoaded = !isWaiting && state.snapshot.revision !== null && !PHASE_TEXTS[state.phase];
      count.hidden = !isLoaded;
      count.textContent = formatCount(state.summary.keptCount, "задача");
      showBadge(badge, state, isLoaded);
    },
  };
}

function createHelpButton(root: HTMLElement, tours: Tours) {
  const button = createOnboardingButton(tours, {
    screenId: "kanban.board",
    root,
    className: "tasks-board-help-button tq-global-onboarding-button",
    title: "Запустить подсказки Kanban",
  });
  button.dataset.onboardingId = "kanban-onboarding-replay";
  return button;
}

const PHASE_TEXTS: Readonly<Partial<Record<TaskStoreState["phase"], string>>> = {
  blocked: "Хранилище заблокировано",
  error: "Ошибка подключения",
};

function showBadge(badge: HTMLElement, { phase, snapshot, mutation }: TaskStoreState, isLoaded: boolean): void {
  const { revision } = snapshot;
  const look = isLoaded ? "ready" : mutation.pending ? "saving" : phase;
  const text = mutation.pending ? "Сохранение" : (PHASE_TEXTS[phase] ?? "Загрузка");
  badge.className = `badge tasks-state-badge tasks-state-${look}`;
  badge.textContent = isLoaded ? `Версия ${revision}` : text;
  setAttributes(badge, {
    title: isLoaded ? "Версия текущего набора задач. Она пригодится, если потребуется восстановить таски" : null,
    "aria-label": isLoaded ? `Версия данных задач ${revision}. Хранилище загружено и готово к работе.` : null,
  });
}
