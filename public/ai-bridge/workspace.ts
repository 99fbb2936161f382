import type { AiBridgeOverview, OverviewAction, OverviewDomain } from "../../model/ai-bridge/overview.ts";
import { createButton } from "../ui/buttons.ts";
import { element, setAttributes } from "../ui/element.ts";
import { icon } from "../ui/icons.ts";
import { createNote } from "./note.ts";
import { createNoticeNote } from "./overview.ts";

interface Ways {
  openAction(actionId: string): void;
  returnToOverview(): void;
}

/** A chosen direction: its two steps, which stay in view, and beside them the work of the one that is open. */
export function createWorkspace(
  { notice }: AiBridgeOverview,
  domain: OverviewDomain,
  action: OverviewAction,
  ways: Ways,
): HTMLElement {
  const back = createButton("button", icon("←"), " К выбору направления");
  back.dataset.aiBridgeDirectionBack = "true";
  back.addEventListener("click", ways.returnToOverview);
  return element(
    "div",
    { class: "page-column bridge-columns" },
    element(
      "aside",
      { class: "bridge-rail" },
      back,
      element(
        "div",
        {},
        element("p", { class: "eyebrow" }, "Выбранное направление"),
        element("h2", { class: "section-title" }, domain.title),
        element("p", { class: "field-hint" }, domain.description),
      ),
      element(
        "div",
        { class: "bridge-steps" },
        ...domain.actions.map((step, index) => createStepButton(step, index + 1, step === action, ways.openAction)),
      ),
      createNoticeNote(notice),
    ),
    createStepDetails(domain, action),
  );
}

function createStepButton(
  { id, kind, description }: OverviewAction,
  position: number,
  isChosen: boolean,
  openAction: (actionId: string) => void,
): HTMLElement {
  const isPrompt = kind === "prompt";
  const button = createButton(
    "bridge-step",
    element("span", { class: "step-number", "data-icon": isPrompt ? "edit" : "inbox" }, String(position)),
    element("span", { class: "bridge-step-title" }, isPrompt ? "Подготовить запрос" : "Проверить и импортировать"),
    element("span", {}, description),
  );
  setAttributes(button, { "data-ai-bridge-action": id, "aria-pressed": isChosen });
  button.addEventListener("click", () => openAction(id));
  return button;
}

const STEP_TEXTS = {
  prompt: {
    cards: "Выберите полезный контекст, опишите нужные карточки и ссылки, затем подготовьте запрос для нейросети.",
    tasks: "Выберите полезный контекст, опишите будущие задачи и подготовьте запрос для нейросети.",
    safety: "Quillet только подготовит текст запроса. Вы сами решаете, в какую нейросеть его отправить.",
  },
  import: {
    cards: "Вставьте ответ нейросети, проверьте карточки и выберите для них места перед подтверждением.",
    tasks:
      "Вставьте ответ нейросети, проверьте задачи и возможные повторы, затем подтвердите добавление или полную замену.",
    safety: "До вашего подтверждения Quillet только показывает будущие изменения и ничего не применяет.",
  },
} as const;

function createStepDetails(domain: OverviewDomain, action: OverviewAction): HTMLElement {
  const texts = STEP_TEXTS[action.kind];
  const details = element(
    "section",
    {
      class: "bridge-flow",
      "aria-label": action.title,
      "data-ai-bridge-action-details": action.id,
      "data-onboarding-id": "ai-bridge-current-flow",
    },
    element(
      "div",
      { class: "bridge-heading" },
      element("p", { class: "visually-hidden" }, `${domain.title} · Шаг ${action.kind === "prompt" ? 1 : 2} из 2`),
      element("h2", { class: "section-title" }, action.title),
      element("p", { class: "section-text" }, texts[domain.id]),
      createNote("i", null, texts.safety, { "data-onboarding-id": "ai-bridge-flow-safety" }),
    ),
  );
  details.tabIndex = -1;
  return details;
}
