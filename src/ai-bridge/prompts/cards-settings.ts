import { CARD_OPERATIONS, type CardOperation } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import {
  type CardsPromptSettings,
  concernsNewCard,
  DEFAULT_CARD_OPERATIONS,
} from "../../../model/ai-bridge/prompts.ts";
import type { CardsSafeContext } from "../../../model/ai-bridge/safe-context.ts";
import type { JsonObject } from "../../../model/json.ts";
import { AiBridgePromptError, CODE_PREFIXES } from "./prompt-error.ts";
import type { SettingRules } from "./setting-rules.ts";

export type CheckedCardsSettings = Required<CardsPromptSettings>;

export interface CardsGenerationSettings extends CheckedCardsSettings {
  slotMapping: "manual-preview";
  cardIdAssignment: "backend-only";
}

const LIMITS = AI_BRIDGE_PROMPT_LIMITS;

/** The first setting at fault, in this order, decides. */
export function readCardsSettings(settings: JsonObject, rules: SettingRules): CheckedCardsSettings {
  const maxCards = rules.count("maxCards", LIMITS.defaultCardCount, LIMITS.maxCardCount);
  const maxLinksPerCard = readLinksPerCard(settings, maxCards, rules);
  const allowEmptyCardProposal = rules.flag("allowEmptyCardProposal", false);
  return {
    maxCards,
    maxLinksPerCard,
    allowEmptyCardProposal,
    allowedOperations: readOperations(settings, allowEmptyCardProposal, rules),
    goal: rules.goal("Укажите цель генерации карточек и ссылок."),
    additionalGuidance: rules.text("additionalGuidance", LIMITS.maxAdditionalGuidanceLength),
  };
}

export const CARDS_SETTING_NAMES: readonly (keyof CardsPromptSettings)[] = [
  "goal",
  "maxCards",
  "maxLinksPerCard",
  "allowedOperations",
  "allowEmptyCardProposal",
  "additionalGuidance",
];

function readLinksPerCard(settings: JsonObject, maxCards: number, rules: SettingRules): number {
  const { maxLinksPerCard: count = LIMITS.defaultLinksPerCard } = settings;
  const limit = Math.min(LIMITS.maxLinksPerCard, LIMITS.maxTotalCardLinks / maxCards);
  if (Number.isInteger(count) && (count as number) >= 0 && (count as number) <= limit) return count as number;
  const message = "{field} превышает безопасный лимит.";
  return rules.refuse("maxLinksPerCard", message, { code: "SETTING_LIMIT_EXCEEDED" });
}

/** Each once, in the order in which prompts list them. */
function readOperations(settings: JsonObject, allowsEmpty: boolean, rules: SettingRules): CardOperation[] {
  const { allowedOperations: wanted = DEFAULT_CARD_OPERATIONS } = settings;
  const refuse = (message: string) => rules.refuse("allowedOperations", message);
  if (!Array.isArray(wanted) || wanted.length < 1 || wanted.length > CARD_OPERATIONS.length) {
    return refuse("{field} должен содержать поддерживаемые операции.");
  }
  for (const operation of wanted) {
    if (!CARD_OPERATIONS.includes(operation)) refuse("{field} содержит неподдерживаемую операцию.");
    if (operation === "propose_empty_card" && !allowsEmpty) {
      refuse("propose_empty_card требует allowEmptyCardProposal=true.");
    }
  }
  return CARD_OPERATIONS.filter((operation) => wanted.includes(operation));
}

/** Without a card to refer to, existing cards can't be changed. */
export function normalizeCardsGenerationSettings(
  settings: CheckedCardsSettings,
  { artifacts }: CardsSafeContext,
): CardsGenerationSettings {
  const allowedOperations = settings.allowedOperations.filter(
    (operation) => artifacts.cards.length > 0 || concernsNewCard(operation),
  );
  if (allowedOperations.length === 0) {
    const message = "Нет доступной операции для выбранного Cards Safe Context.";
    throw new AiBridgePromptError(`${CODE_PREFIXES.cards}OPERATION_MISSING`, message);
  }
  return { ...settings, allowedOperations, slotMapping: "manual-preview", cardIdAssignment: "backend-only" };
}
