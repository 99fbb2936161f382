import type { CardOperation } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { type CardsPromptSettings, DEFAULT_CARD_OPERATIONS } from "../../../model/ai-bridge/prompts.ts";
import type { CardsArtifacts, CardsContextPreview } from "../../../model/ai-bridge/safe-context.ts";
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
  { context }: CardsContextPreview,
  texts: TypedTexts,
  onChange: () => void,
): PromptForm<CardsFormSettings> {
  const settings: CardsFormSettings = {
    ...texts,
    ...countRoom(context.artifacts),
    allowedOperations: [],
    allowEmptyCardProposal: false,
  };
  const allowedOperations = new Set<CardOperation>(DEFAULT_CARD_OPERATIONS);
  const room = element("span");
  const showRoom = () => {
    const most = countLinksThatFit(settings.maxCards);
    room.textContent = `При таком числе карточек подходит не больше ${most}.`;
    room.classList.toggle("form-error", settings.maxLinksPerCard > most);
  };
  showRoom();
  const createCount = (name: "maxCards" | "maxLinksPerCard", caption: string, hint?: HTMLElement) =>
    createNumberField({
      caption,
      name,
      hint,
      value: settings[name],
      onChange(count) {
        settings[name] = count;
        showRoom();
        onChange();
        return count;
      },
    });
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
      element("div", { class: "columns" }, createCount("maxCards", "Сколько карточек подготовить")),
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
        createCount("maxLinksPerCard", "Сколько ссылок добавлять в карточку", room),
        createOperations(settings, allowedOperations, onChange),
      ),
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

/** Room for all that is to be sorted, as far as an answer may hold it. */
function countRoom({ cards, cardUrls }: CardsArtifacts) {
  const maxCards = Math.max(LIMITS.defaultCardCount, cards.length);
  const linkCounts = cards.map(({ cardRef }) => cardUrls.filter((link) => link.sourceCardRef === cardRef).length);
  const wanted = Math.max(LIMITS.defaultLinksPerCard, ...linkCounts);
  return { maxCards, maxLinksPerCard: Math.min(wanted, countLinksThatFit(maxCards)) };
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
