import type { CardOperation } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import {
  chooseCardCount,
  chooseLinksPerCard,
  countMostLinks,
  limitLinksPerCard,
} from "../../../model/ai-bridge/links-per-card.ts";
import { type CardsPromptSettings, DEFAULT_CARD_OPERATIONS } from "../../../model/ai-bridge/prompts.ts";
import type { CardsArtifacts, CardsContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { element } from "../../ui/element.ts";
import type { PromptForm } from "./composer.ts";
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
  changes: Partial<CardsFormSettings>,
  onChange: () => void,
): PromptForm<CardsFormSettings> {
  const { artifacts } = context;
  const usualCount = chooseCardCount(artifacts);
  const createDefaults = (maxCards: number): CardsFormSettings => ({
    goal: "",
    maxCards: usualCount,
    maxLinksPerCard: chooseLinksPerCard(maxCards, artifacts.cardUrls),
    allowedOperations: [...DEFAULT_CARD_OPERATIONS],
    allowEmptyCardProposal: false,
    additionalGuidance: "",
  });
  const settings = { ...createDefaults(changes.maxCards ?? usualCount), ...changes };
  const allowedOperations = new Set(settings.allowedOperations);
  const counts = createCounts(settings, artifacts, changes.maxLinksPerCard !== undefined, onChange);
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
      element("div", { class: "columns" }, counts.cards),
      counts.shortage,
    ],
    advanced: [
      element(
        "p",
        { class: "section-text" },
        "Обычно достаточно настроек выше. Здесь можно ограничить ссылки и разрешить отдельные виды изменений.",
      ),
      element("div", { class: "columns" }, counts.links, createOperations(settings, allowedOperations, onChange)),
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
    getDefaults: () => createDefaults(settings.maxCards),
  };
}

/** The usual number of links follows the number of cards, until the user names another. */
function createCounts(
  settings: CardsFormSettings,
  artifacts: CardsArtifacts,
  isOwnLinkCount: boolean,
  onChange: () => void,
) {
  const shortage = element("p", { class: "field-hint", role: "status" });
  const showShortage = () => {
    shortage.textContent = describeShortage(settings, artifacts);
    shortage.hidden = shortage.textContent === "";
  };
  const links = createNumberField({
    caption: "Сколько ссылок добавлять в карточку",
    value: settings.maxLinksPerCard,
    range: [0, LIMITS.maxLinksPerCard],
    findFault(count) {
      const limit = limitLinksPerCard(settings.maxCards);
      if (count <= limit) return "";
      return `Всего ссылок может быть не больше ${LIMITS.maxTotalCardLinks}: когда карточек ${settings.maxCards}, в каждой до ${limit}.`;
    },
    onChange(count) {
      isOwnLinkCount = true;
      settings.maxLinksPerCard = count;
      showShortage();
      onChange();
      return count;
    },
  });
  const cards = createNumberField({
    caption: "Сколько карточек подготовить",
    value: settings.maxCards,
    range: [1, LIMITS.maxCardCount],
    onChange(count) {
      settings.maxCards = count;
      if (!isOwnLinkCount) settings.maxLinksPerCard = chooseLinksPerCard(count, artifacts.cardUrls);
      links.show(settings.maxLinksPerCard);
      showShortage();
      onChange();
      return count;
    },
  });
  showShortage();
  return { cards: cards.element, links: links.element, shortage };
}

/** An answer can't sort more than it can hold. */
function describeShortage(
  { maxCards, maxLinksPerCard }: CardsFormSettings,
  { cards, cardUrls }: CardsArtifacts,
): string {
  const mostLinks = countMostLinks(cardUrls);
  const shortages = [
    cards.length > maxCards && `Вы выбрали карточек: ${cards.length}, а в ответе их может быть не больше ${maxCards}.`,
    mostLinks > maxLinksPerCard &&
      `В одной из выбранных карточек ссылок ${mostLinks}, а в ответе их может быть не больше ${maxLinksPerCard}. Чтобы хватило на все, отметьте меньше ссылок или уменьшите число карточек.`,
  ];
  return shortages.filter(Boolean).join(" ");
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
