import type { AiBridgeOverview, OverviewDomain } from "../../model/ai-bridge/overview.ts";
import { createButton } from "../ui/buttons.ts";
import { element, setAttributes } from "../ui/element.ts";
import { createNote } from "./note.ts";

const MANUAL_CYCLE = [
  ["Quillet готовит запрос", "Вы выбираете направление и нужный контекст."],
  ["Вы обращаетесь к нейросети", "Скопируйте запрос в удобный вам сервис."],
  ["Вы вставляете ответ", "Верните полученный JSON в Quillet."],
  ["Quillet проверяет импорт", "Изменения применятся только после подтверждения."],
] as const;

/** How the AI bridge works, and the directions to choose from. */
export function createOverview(overview: AiBridgeOverview, openAction: (actionId: string) => void): HTMLElement {
  return element(
    "div",
    { class: "page-column" },
    createNoticeNote(overview.notice),
    element(
      "section",
      { class: "panel section-card", "data-onboarding-id": "ai-bridge-manual-cycle" },
      createHeading("Общая схема", "Как это работает"),
      element(
        "ol",
        { class: "steps" },
        ...MANUAL_CYCLE.map(([title, text], index) =>
          createStep(index + 1, "step step-explained", element("b", {}, title), element("br"), text),
        ),
      ),
    ),
    createHeading(
      "Первый шаг",
      "Что вы хотите подготовить?",
      "Выберите направление. Внутри будут два связанных шага: подготовка запроса и проверка ответа.",
    ),
    element("div", { class: "columns" }, ...overview.domains.map((domain) => createDirection(domain, openAction))),
  );
}

/** The promise that nothing leaves the computer by itself. */
export function createNoticeNote(notice: string): HTMLElement {
  return createNote("⌂", "Quillet ничего не отправляет автоматически", notice);
}

function createHeading(eyebrow: string, title: string, text = ""): HTMLElement {
  return element(
    "div",
    {},
    element("p", { class: "eyebrow" }, eyebrow),
    element("h2", { class: "section-title" }, title),
    text && element("p", { class: "section-text" }, text),
  );
}

function createDirection(domain: OverviewDomain, openAction: (actionId: string) => void): HTMLElement {
  const isCards = domain.id === "cards";
  const prompt = domain.actions.find(({ kind }) => kind === "prompt");
  const answer = domain.actions.find(({ kind }) => kind === "import");
  const start = createButton("button button-primary", isCards ? "Начать с карточек и ссылок" : "Начать с задач");
  setAttributes(start, { "data-ai-bridge-domain-start": domain.id });
  start.addEventListener("click", () => prompt && openAction(prompt.id));
  const goOn = createButton("button", "У меня уже есть ответ");
  setAttributes(goOn, { "data-ai-bridge-domain-import": domain.id });
  goOn.addEventListener("click", () => answer && openAction(answer.id));

  return element(
    "section",
    {
      class: "panel section-card bridge-direction",
      "data-ai-bridge-domain": domain.id,
      "data-onboarding-id": isCards ? "ai-bridge-overview-cards" : "ai-bridge-overview-tasks",
    },
    element(
      "div",
      {},
      element("h3", { class: "section-title" }, domain.title),
      element("p", { class: "section-text" }, domain.description),
    ),
    element(
      "ol",
      { class: "steps" },
      prompt && createStep(1, "step", "Подготовить запрос"),
      answer && createStep(2, "step", "Проверить и импортировать"),
    ),
    element("div", { class: "actions" }, start, goOn),
  );
}

function createStep(number: number, className: string, ...content: (Node | string)[]): HTMLElement {
  return element(
    "li",
    { class: className, "data-state": "upcoming" },
    element("span", { class: "step-number" }, String(number)),
    element("span", {}, ...content),
  );
}
