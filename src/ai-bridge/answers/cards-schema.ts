import type { CardOperation, ProposedCardType } from "../../../model/ai-bridge/cards-import.ts";
import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { concernsNewCard, DEFAULT_CARD_OPERATIONS } from "../../../model/ai-bridge/prompts.ts";
import { type JsonObject, stableClone } from "../../../model/json.ts";
import {
  answerSchema,
  clientKey,
  exactObject,
  nonEmptyText,
  oneOf,
  orNull,
  webAddress,
  wholeNumberOr,
} from "./schema-pieces.ts";

/** What the cards of one answer may be and name. */
export interface CardsImportConstraints {
  allowedOperations: readonly CardOperation[];
  /** C1, C2 …: the existing cards that the prompt showed. */
  cardRefs: readonly string[];
  projectStatuses: readonly string[];
  maxCards: number;
  maxLinksPerCard: number;
  allowEmptyCardProposal: boolean;
}

/** Only the program itself gives these members their values: no answer may have one, at any depth. */
export const SYSTEM_FIELDS = [
  ["id", "cardId", "workspaceId", "workspaceRef", "slot", "slotId", "slotIndex", "blockIndex", "linkId", "rank"],
  ["createdAt", "updatedAt", "projectColor", "projectAppearance", "taskIds", "taskRelations"],
  ["path", "localPath", "target", "command", "credentials"],
].flat();

const LIMITS = AI_BRIDGE_PROMPT_LIMITS;
const STORED_TYPES: ProposedCardType[] = ["collection", "project"];

export function createCardsImportSchema(constraints: Partial<CardsImportConstraints> = {}): JsonObject {
  const { allowedOperations = DEFAULT_CARD_OPERATIONS, cardRefs = [], projectStatuses = [] } = constraints;
  const { maxCards, maxLinksPerCard, allowEmptyCardProposal } = constraints;
  const link = exactObject({
    clientKey,
    title: nonEmptyText(LIMITS.maxLinkTitleLength),
    linkType: { const: "url" },
    url: webAddress,
  });
  const card = exactObject({
    clientKey,
    intendedOperation: oneOf(allowedOperations),
    referenceCardRef: cardRefs.length > 0 ? orNull(oneOf(cardRefs)) : { type: "null" },
    cardType: oneOf(allowEmptyCardProposal === true ? [...STORED_TYPES, "empty"] : STORED_TYPES),
    title: orNull(nonEmptyText(LIMITS.maxCardTitleLength)),
    icon: orNull(nonEmptyText(LIMITS.maxCardIconLength)),
    project: orNull(exactObject({ status: oneOf(projectStatuses) })),
    links: { type: "array", maxItems: wholeNumberOr(LIMITS.defaultLinksPerCard, maxLinksPerCard), items: link },
  });
  const limit = wholeNumberOr(LIMITS.defaultCardCount, maxCards);
  return answerSchema(CONTRACTS.cards, "Tamsel Quillet Cards and Links Import v1", card, limit);
}

/** An answer with one card. */
export function createCardsImportExample(constraints: Partial<CardsImportConstraints> = {}): JsonObject {
  const { allowedOperations = [], cardRefs = [], maxLinksPerCard } = constraints;
  const [intendedOperation = "propose_new_card"] = allowedOperations;
  const link = {
    clientKey: "CARD_1_LINK_1",
    title: "Документация продукта",
    linkType: "url",
    url: "https://example.com/docs",
  };
  const card = {
    clientKey: "CARD_1",
    intendedOperation,
    referenceCardRef: concernsNewCard(intendedOperation) ? null : (cardRefs[0] ?? null),
    cardType: "collection",
    title: "Полезные материалы",
    icon: "🔗",
    project: null,
    links: maxLinksPerCard === 0 ? [] : [link],
  };
  const { name, version } = CONTRACTS.cards;
  return stableClone({ schema: name, version, cards: [card] });
}
