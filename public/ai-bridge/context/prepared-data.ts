import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { createButton } from "../../ui/buttons.ts";
import { formatCount } from "../../ui/count.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { createIssues } from "../issues.ts";

/** Says what the request will tell of the user's data, and shows it word for word to whoever asks. */
export function createPreparedData(
  { context, metrics, warnings }: ContextPreview,
  changeData: () => void,
): HTMLElement {
  const change = createButton("button", "Изменить данные");
  change.addEventListener("click", changeData);
  const { artifactCount, characterCount, estimatedTokens } = metrics;
  return element(
    "section",
    { class: "panel section-card", "data-onboarding-id": "ai-bridge-context-preview" },
    element(
      "div",
      { class: "section-heading" },
      element(
        "div",
        {},
        element("p", { class: "eyebrow done" }, icon("✓"), " Шаг 1 завершён"),
        element("h3", { class: "section-title" }, "Данные для запроса готовы"),
        element(
          "p",
          { class: "section-text" },
          `Выбрано элементов: ${artifactCount}. Теперь опишите желаемый результат.`,
        ),
      ),
      change,
    ),
    createIssues("Что было исключено", warnings, "amber"),
    element(
      "div",
      {},
      createDisclosure(
        "Посмотреть подготовленные данные",
        element(
          "p",
          { class: "field-hint" },
          `${formatCount(characterCount, "символ")} · примерно ${formatCount(estimatedTokens, "токен")}`,
        ),
        element("pre", { class: "input code" }, JSON.stringify(context, null, 2)),
      ),
      element("p", { class: "field-hint" }, "Перейдите к настройкам ниже: укажите, что должна подготовить нейросеть."),
    ),
  );
}
