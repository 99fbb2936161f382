import type { PromptResult } from "../../../model/ai-bridge/prompts.ts";
import { createButton } from "../../ui/buttons.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { type Child, element, setAttributes, setText } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { copyText, saveTextFile } from "../../ui/take-text-away.ts";
import { createIssues } from "../issues.ts";
import { shortChecksum } from "../preview-metadata.ts";
import type { PromptStatus } from "./status.ts";

/** What is said of a finished request, by direction. */
export interface ResultTexts<Result extends PromptResult> {
  fileName: string;
  promptRows: number;
  schemaCopyFailure: string;
  summarize(result: Result): string;
  /** For support, before and after the schema. */
  technicalFacts(result: Result): [before: string, after?: string];
}

const NEXT_STEPS = [
  "Скопируйте готовый запрос.",
  "Откройте выбранную нейросеть и отправьте ей запрос.",
  "Дождитесь ответа и скопируйте его целиком.",
  "Вернитесь сюда и выберите наверху шаг «Проверить и импортировать».",
];

const BADGES: Readonly<Record<PromptStatus, [text: string, tone: string | null]>> = {
  idle: ["не готов", null],
  ready: ["готов", "green"],
  warning: ["нужно проверить", "amber"],
  stale: ["нужно обновить", "red"],
  loading: ["подготовка", null],
  blocked: ["недоступно", "red"],
  error: ["ошибка", "red"],
};

/** The finished text, and the ways to take it along. It can be used only while it matches the settings. */
export function createPromptResult<Result extends PromptResult>(
  texts: ResultTexts<Result>,
  result: Result,
  tourId: string,
  onAcknowledge: () => void,
) {
  const badge = element("span", { class: "badge" });
  const feedback = element("p", { class: "feedback", role: "status" });
  const prompt = createReadOnlyText(result.prompt, texts.promptRows, "Готовый запрос для нейросети");
  const schema = createReadOnlyText(result.jsonSchemaText, 14, "Схема ожидаемого ответа нейросети");
  const copyButton = createButton("button button-primary", icon("⧉"), " Скопировать запрос");
  const saveButton = createButton("button", "Сохранить в файл");
  const copySchemaButton = createButton("button button-small", "Скопировать схему ответа");
  const actions = [copyButton, saveButton, copySchemaButton];
  let isAcknowledged = false;
  const acknowledgement = createCheckbox(
    "Запрос получился больше рекомендуемого размера. Я проверил предупреждение и хочу использовать полный текст.",
    false,
    (isTicked) => {
      isAcknowledged = isTicked;
      onAcknowledge();
    },
  );

  function say(message: string, isError = false): void {
    setText(feedback, message);
    feedback.classList.toggle("is-error", isError);
  }

  copyButton.addEventListener("click", async () => {
    if (await copyOrMark(result.prompt, prompt)) {
      say("Запрос скопирован. Отправьте его выбранной нейросети, затем вернитесь с полным ответом.");
    } else say("Не удалось скопировать автоматически. Текст выделен — скопируйте его вручную.", true);
  });
  copySchemaButton.addEventListener("click", async () => {
    if (await copyOrMark(result.jsonSchemaText, schema)) {
      say("Схема ответа скопирована. Добавьте её в диалог с нейросетью только при необходимости.");
    } else say(texts.schemaCopyFailure, true);
  });
  saveButton.addEventListener("click", () => {
    try {
      saveTextFile(texts.fileName, result.prompt);
      say("Запрос сохранён в файл. Его можно открыть и отправить выбранной нейросети.");
    } catch {
      say("Не удалось сохранить текстовый файл.", true);
    }
  });

  const view = element(
    "section",
    { class: "panel section-card", "data-onboarding-id": tourId },
    element(
      "div",
      { class: "section-heading" },
      element(
        "div",
        {},
        element("h3", { class: "section-title" }, "Запрос готов"),
        element("p", { class: "section-text" }, texts.summarize(result)),
      ),
      badge,
    ),
    createNextSteps(),
    createIssues("Что нужно проверить", result.warnings, "amber"),
    result.softLimitExceeded && acknowledgement,
    element("div", { class: "actions" }, copyButton, saveButton, feedback),
    prompt,
    createTechnicalFacts(result, texts, schema, copySchemaButton),
  );

  return {
    element: view,

    acknowledge(isTicked: boolean): void {
      isAcknowledged = isTicked;
      const box = acknowledgement.querySelector("input");
      if (box) box.checked = isTicked;
    },

    /** `isRefused` says that not the settings have changed, but the data. */
    update(status: PromptStatus, isRefused: boolean): void {
      const [text, tone] = BADGES[status];
      badge.textContent = text;
      setAttributes(badge, { "data-tone": tone, "data-status": status });
      const isCurrent = status === "ready" || status === "warning";
      const isUsable = isCurrent && (!result.softLimitExceeded || isAcknowledged);
      for (const button of actions) button.disabled = !isUsable;
      copyButton.classList.toggle("button-primary", isCurrent);
      const cause = isRefused ? "Данные изменились" : "Настройки изменились";
      say(status === "stale" ? `${cause}. Подготовьте новый запрос перед копированием.` : "");
    },

    bringIntoView(): void {
      view.scrollIntoView({ block: "start" });
      const next = result.softLimitExceeded ? acknowledgement.querySelector("input") : copyButton;
      next?.focus({ preventScroll: true });
    },
  };
}

function createNextSteps(): HTMLElement {
  return element(
    "div",
    {},
    element("h4", { class: "bridge-list-title" }, "Что делать дальше"),
    element(
      "ol",
      { class: "steps" },
      ...NEXT_STEPS.map((text, index) =>
        element(
          "li",
          { class: "step step-explained", "data-state": "upcoming" },
          element("span", { class: "step-number" }, String(index + 1)),
          text,
        ),
      ),
    ),
  );
}

function createTechnicalFacts<Result extends PromptResult>(
  result: Result,
  texts: ResultTexts<Result>,
  schema: HTMLElement,
  copySchemaButton: HTMLElement,
): HTMLElement {
  const [before, after] = texts.technicalFacts(result);
  const hint = (text: string, title: string | null = null): Child => element("p", { class: "field-hint", title }, text);
  const { promptChecksum } = result;
  return createDisclosure(
    "Технические сведения",
    element(
      "div",
      { class: "bridge-part" },
      hint(before),
      element(
        "div",
        { class: "section-heading" },
        element("h4", { class: "field-label" }, "Схема ожидаемого ответа"),
        copySchemaButton,
      ),
      schema,
      hint(
        `Контрольная сумма SHA-256: ${shortChecksum(promptChecksum)}`,
        `Полная контрольная сумма SHA-256: ${promptChecksum}`,
      ),
      after && hint(after),
    ),
  );
}

function createReadOnlyText(text: string, rows: number, label: string): HTMLTextAreaElement {
  const field = element("textarea", { class: "input code", "aria-label": label, spellcheck: "false" });
  field.readOnly = true;
  field.rows = rows;
  field.value = text;
  return field;
}

/** Where the browser does not let the page copy, the text is marked, so that the user can. */
async function copyOrMark(text: string, field: HTMLTextAreaElement): Promise<boolean> {
  if (await copyText(text)) return true;
  field.focus();
  field.select();
  return document.execCommand("copy");
}
