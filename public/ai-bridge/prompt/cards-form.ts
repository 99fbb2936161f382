import type { CardOperation } from "../../../model/ai-bridge/cards-import.ts";
import { type CardsPromptSettings, DEFAULT_CARD_OPERATIONS } from "../../../model/ai-bridge/prompts.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { element } from "../../ui/element.ts";
import type { PromptForm, TypedTexts } from "./composer.ts";
import { createLongText, createNumberField, createTicks } from "./form-fields.ts";

const OPERATIONS: [CardOperation, string][] = [
  ["propose_new_card", "Создавать новые карточки"],
  ["update_existing_card", "Обновлять существующие карточки"],
  ["add_links_to_existing_card", "Добавлять веб-ссылки в существующие карточки"],
];

export type CardsFormSettings = Required<CardsPromptSettings>;

/** The settings of a request for cards and links. */
export function createCardsForm(
  _preview: ContextPreview,
  typed: TypedTexts,
  onChange: () => void,
): PromptForm<CardsFormSettings> {
  const settings = {
    goal: typed.goal,
    maxCards: 3,
    maxLinksPerCard: 20,
    allowedOperations: new Set<CardOperation>(DEFAULT_CARD_OPERATIONS),
    allowEmptyCardProposal: false,
    additionalGuidance: typed.additionalGuidance,
  };
  const setText = (name: "goal" | "additionalGuidance") => (text: string) => {
    settings[name] = text;
    onChange();
  };
  const setNumber = (name: "maxCards" | "maxLinksPerCard") => (value: number) => {
    settings[name] = value;
    onChange();
    return value;
  };
  const operations = createTicks("Что нейросеть может предложить", OPERATIONS, settings.allowedOperations, onChange);
  operations.classList.add("choices-stacked");
  operations.append(
    createCheckbox("Разрешить пустую карточку без ссылок", false, (isAllowed) => {
      settings.allowEmptyCardProposal = isAllowed;
      if (isAllowed) settings.allowedOperations.add("propose_empty_card");
      else settings.allowedOperations.delete("propose_empty_card");
      onChange();
    }),
  );

  return {
    basic: [
      createLongText({
        caption: "Что нужно подготовить?",
        value: settings.goal,
        rows: 4,
        placeholder: "Например: подготовить карточки и полезные публичные ссылки для нового продукта",
        hint: "Опишите назначение карточек и какие ссылки будут полезны.",
        onInput: setText("goal"),
      }),
      element(
        "div",
        { class: "columns" },
        createNumberField("Сколько карточек подготовить", settings.maxCards, [1, 60], setNumber("maxCards")),
      ),
    ],
    advanced: [
      element(
        "p",
        { class: "section-text" },
        "Обычно достаточно настроек выше. Здесь можно ограничить ссылки и разрешить отдельные виды изменений.",
      ),
      element(
        "div",
        { class: "columns" },
        createNumberField(
          "Сколько ссылок добавлять в карточку",
          settings.maxLinksPerCard,
          [0, 50],
          setNumber("maxLinksPerCard"),
        ),
        operations,
      ),
      createLongText({
        caption: "Дополнительные пожелания",
        value: settings.additionalGuidance,
        rows: 3,
        placeholder: "Например: использовать только официальные сайты и документацию",
        onInput: setText("additionalGuidance"),
      }),
    ],
    isComplete: () => settings.goal.trim() !== "" && settings.allowedOperations.size > 0,
    read: () => ({ ...settings, allowedOperations: [...settings.allowedOperations] }),
  };
}
