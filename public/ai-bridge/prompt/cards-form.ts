import type { CardOperation } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { type CardsPromptSettings, DEFAULT_CARD_OPERATIONS } from "../../../model/ai-bridge/prompts.ts";
import type { CardsContextPreview } from "../../../model/ai-bridge/safe-context.ts";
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

const LIMITS = AI_BRIDGE_PROMPT_LIMITS;

/** The settings of a request for cards and links. */
export function createCardsForm(
  { context: { artifacts } }: CardsContextPreview,
  texts: TypedTexts,
  onChange: () => void,
): PromptForm<CardsFormSettings> {
  const settings: CardsFormSettings = {
    ...texts,
    maxCards: Math.max(LIMITS.defaultCardCount, artifacts.cards.length),
    maxLinksPerCard: LIMITS.defaultLinksPerCard,
    allowedOperations: [],
    allowEmptyCardProposal: false,
  };
  const allowedOperations = new Set<CardOperation>(DEFAULT_CARD_OPERATIONS);
  const room = element("span");
  const createCount = (name: "maxCards" | "maxLinksPerCard", caption: string, hint?: HTMLElement) =>
    createNumberField({
      caption,
      name,
      hint,
      value: settings[name],
      onChange(count) {
        settings[name] = count;
        makeRoom();
        onChange();
        return count;
      },
    });
  const cards = createCount("maxCards", "Сколько карточек подготовить");
  const links = createCount("maxLinksPerCard", "Сколько ссылок добавлять в карточку", room);
  /** For all that is to be sorted, also in one card and beside new links. What the user has entered stays. */
  function makeRoom(): void {
    const most = countLinksThatFit(settings.maxCards);
    links.field.defaultValue = String(Math.min(most, artifacts.cardUrls.length + LIMITS.defaultLinksPerCard));
    settings.maxLinksPerCard = Number(links.field.value);
    room.textContent = `При таком числе карточек подходит не больше ${most}.`;
    room.classList.toggle("form-error", settings.maxLinksPerCard > most);
  }
  makeRoom();
  const setText = (name: "goal" | "additionalGuidance") => (text: string) => {
    settings[name] = text;
    onChange();
  };

  return {
    basic: [
      createLongText({
        caption: "Что нужно подготовить?",
        value: settings.goal,
        rows: 4,
        placeholder: "Например: подготовить карточки и полезные публичные ссылки для нового продукта",
        hint: "Опишите назначение карточек и какие ссылки будут полезны.",
        maxLength: LIMITS.maxGoalLength,
        onInput: setText("goal"),
      }),
      element("div", { class: "columns" }, cards.element),
    ],
    advanced: [
      element(
        "p",
        { class: "section-text" },
        "Обычно достаточно настроек выше. Здесь можно ограничить ссылки и разрешить отдельные виды изменений.",
      ),
      element("div", { class: "columns" }, links.element, createOperations(settings, allowedOperations, onChange)),
      createLongText({
        caption: "Дополнительные пожелания",
        value: settings.additionalGuidance,
        rows: 3,
        placeholder: "Например: использовать только официальные сайты и документацию",
        maxLength: LIMITS.maxAdditionalGuidanceLength,
        onInput: setText("additionalGuidance"),
      }),
    ],
    isComplete: () => settings.goal.trim() !== "" && allowedOperations.size > 0,
    read: () => ({ ...settings, allowedOperations: [...allowedOperations] }),
  };
}

function countLinksThatFit(cardCount: number): number {
  return Math.min(LIMITS.maxLinksPerCard, Math.floor(LIMITS.maxTotalCardLinks / Math.max(1, cardCount)));
}

function createOperations(settings: CardsFormSettings, allowed: Set<CardOperation>, onChange: () => void): HTMLElement {
  const operations = createTicks("Что нейросеть может предложить", OPERATIONS, allowed, onChange);
  operations.classList.add("choices-stacked");
  operations.append(
    createCheckbox("Разрешить пустую карточку без ссылок", settings.allowEmptyCardProposal, (isAllowed) => {
      settings.allowEmptyCardProposal = isAllowed;
      if (isAllowed) allowed.add("propose_empty_card");
      else allowed.delete("propose_empty_card");
      onChange();
    }),
  );
  return operations;
}
