import type { ContextOptions } from "../../../model/ai-bridge/context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { createButton, lockButton } from "../../ui/buttons.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { type Child, element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { type Change, createGroupView } from "./group-view.ts";
import type { Selection } from "./selection.ts";

export interface PickerSurroundings {
  domain: AiBridgeDomain;
  selection: Selection;
  /** The tasks that the board shows, or null while it does not show the same data as the catalogue. */
  collectBoardTaskIds(): string[] | null;
  /** Something else is chosen now. */
  onChange(): void;
  onContinue(): void;
}

/** Lets the user choose what an assistant is to know. It is made once: opened sections and lists stay as they are. */
export function createPicker({ domain, selection, collectBoardTaskIds, onChange, onContinue }: PickerSurroundings) {
  const isForCards = domain === "cards";
  const change: Change = (apply) => () => {
    apply();
    onChange();
  };
  const groups = selection.groups.map((group) => ({ ...group, view: createGroupView(group, selection, change) }));
  const [first] = groups;
  if (first) first.view.element.open = true;
  const elementsOf = (isExtra: boolean) =>
    groups.filter((group) => Boolean(group.isExtra) === isExtra).map(({ view }) => view.element);

  const toolbar = createToolbar(selection, isForCards ? null : collectBoardTaskIds, change);
  const related = createCheckbox("Также добавить проекты, связанные с выбранными задачами", false, (isTicked) =>
    change(() => selection.includeRelatedProjects(isTicked))(),
  );
  const relatedBox = related.querySelector("input");
  const next = createButton("button button-primary", "Продолжить к настройкам");
  next.addEventListener("click", onContinue);

  return {
    elements: [
      toolbar.element,
      isForCards ? createOptions(selection, change) : related,
      element(
        "div",
        { class: "panel rows", "data-onboarding-id": "ai-bridge-context-selection" },
        ...elementsOf(false),
        createSection(
          "Дополнительные данные",
          "Добавляйте их только тогда, когда они действительно помогут нейросети понять задачу.",
          element("div", { class: "group-more" }, ...elementsOf(true)),
        ),
      ),
      element(
        "footer",
        { class: "bridge-footer", "data-onboarding-id": "ai-bridge-context-build" },
        next,
        element(
          "p",
          { class: "field-hint" },
          "На этом этапе Quillet только подготовит данные для запроса и ничего не изменит.",
        ),
      ),
    ],
    /** Lets the user go on choosing. */
    focus: () => first?.view.element.querySelector("summary")?.focus(),

    update(): void {
      toolbar.update();
      for (const { view } of groups) view.update();
      if (relatedBox) relatedBox.checked = selection.includesRelatedProjects();
    },
  };
}

function createToolbar(selection: Selection, collectBoardTaskIds: (() => string[] | null) | null, change: Change) {
  const count = element("b");
  const addBoardTasks = createButton("button", "Добавить задачи с текущей доски");
  addBoardTasks.addEventListener(
    "click",
    change(() => selection.addTasks(collectBoardTaskIds?.() ?? [])),
  );
  const reset = createButton("button", "Сбросить выбор");
  reset.addEventListener("click", change(selection.reset));

  return {
    element: element(
      "div",
      { class: "actions" },
      element("p", {}, "Выбрано элементов: ", count),
      element("span", { class: "push-end" }),
      collectBoardTaskIds && addBoardTasks,
      reset,
    ),
    update(): void {
      count.textContent = String(selection.count());
      reset.disabled = selection.count() === 0 && !selection.includesRelatedProjects();
      const taskIds = collectBoardTaskIds?.();
      if (taskIds) {
        addBoardTasks.disabled = false;
        addBoardTasks.title = `Будет добавлено задач: ${taskIds.length}`;
      } else {
        lockButton(addBoardTasks, "Откройте актуальную доску задач или обновите данные");
      }
    },
  };
}

const OPTION_LABELS: Readonly<Record<keyof ContextOptions, string>> = {
  includeWorkspaceMetadata: "Название и значок рабочего пространства",
  includeCardMetadata: "Название, иконка и тип карточки",
  includeProjectStatuses: "Статусы проектов",
  includeProjectColors: "Цвета проектов",
  includeProjectRelationSummary: "Сводка связей проекта",
  includeLocalReferenceMetadata: "Тип и название локального источника без пути",
};

function createOptions(selection: Selection, change: Change): HTMLElement {
  const names = Object.keys(OPTION_LABELS) as (keyof ContextOptions)[];
  return element(
    "div",
    { class: "panel rows", "data-onboarding-id": "ai-bridge-cards-local-context" },
    createSection(
      "Дополнительные сведения для нейросети",
      "Базовых настроек обычно достаточно. Откройте этот раздел, только если нейросети нужны дополнительные сведения.",
      element(
        "div",
        { class: "columns group-options" },
        ...names.map((name) =>
          createCheckbox(OPTION_LABELS[name], selection.getOption(name), (isOn) =>
            change(() => selection.setOption(name, isOn))(),
          ),
        ),
      ),
      element(
        "p",
        { class: "group-text" },
        "Архивные рабочие пространства не включаются. Локальные пути, команды, учётные данные и служебные части ссылок никогда не передаются.",
      ),
    ),
  );
}

function createSection(title: string, text: string, ...content: Child[]): HTMLDetailsElement {
  return element(
    "details",
    { class: "group" },
    element("summary", {}, icon("⌄"), ` ${title}`),
    element("p", { class: "group-text" }, text),
    ...content,
  );
}
