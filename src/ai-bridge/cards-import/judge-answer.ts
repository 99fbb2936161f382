import type { CardsImportIssue } from "../../../model/ai-bridge/cards-import.ts";
import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { ALLOWED_PROJECT_STATUSES } from "../../../model/dashboard.ts";
import { isPlainObject, type JsonObject } from "../../../model/json.ts";
import { type CardsImportConstraints, createCardsImportSchema, SYSTEM_FIELDS } from "../answers/cards-schema.ts";
import { compareIssues } from "../answers/issues.ts";
import { validateJsonSchema } from "../answers/schema-validator.ts";
import type { StrictJsonResult } from "../answers/strict-json.ts";
import type { PromptContextPackage } from "../prompts/prompt-contexts.ts";
import { checksumValue } from "../stable-json.ts";
import { createCardsIssue, isUrlSchemaNoise, mapSchemaIssue } from "./cards-issues.ts";
import { type AnswerContext, type CardProposalEntry, normalizeCard } from "./proposals.ts";

const LIMITS = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** What an answer may propose when nobody knows the prompt that it was made for: new cards only. */
const DEFAULT_CONSTRAINTS: CardsImportConstraints = {
  maxCards: LIMITS.maxCards,
  maxLinksPerCard: LIMITS.maxLinksPerCard,
  allowedOperations: ["propose_new_card"],
  allowEmptyCardProposal: false,
  cardRefs: [],
  projectStatuses: ALLOWED_PROJECT_STATUSES,
};

export interface JudgedAnswer {
  /** One for each element of the answer's cards. */
  entries: CardProposalEntry[];
  /** Any of them keeps the whole answer from being used. */
  errors: CardsImportIssue[];
  warnings: CardsImportIssue[];
  counts: { proposalCardCount: number; proposalLinkCount: number };
  schemaChecksum: string;
}

/** Finds everything wrong with an answer, given what its prompt has promised. */
export function judgeAnswer({ parsed, facts }: StrictJsonResult, context: AnswerContext): JudgedAnswer {
  const { promised } = context;
  const schema = createAnswerSchema(promised);
  const rawCards = Array.isArray(parsed.cards) ? parsed.cards : [];
  const counts = { proposalCardCount: rawCards.length, proposalLinkCount: countLinks(rawCards) };
  const documentErrors = [...findSchemaIssues(parsed, schema), ...findDocumentErrors(parsed, counts)];
  const documentWarnings = facts.fenceRemoved ? [FENCE_WARNING] : [];

  const entries = rawCards.map((card, index) => normalizeCard(card, index, context));
  markRepeatedKeys(entries);
  markRepeatedAddresses(entries);
  for (const { errors, warnings } of entries) {
    errors.sort(compareIssues);
    warnings.sort(compareIssues);
  }
  return {
    entries,
    errors: [...documentErrors, ...entries.flatMap(({ errors }) => errors)].sort(compareIssues),
    warnings: [...documentWarnings, ...entries.flatMap(({ warnings }) => warnings)].sort(compareIssues),
    counts,
    schemaChecksum: checksumValue(schema),
  };
}

/** Whoever has asked for no links at all may get some all the same. */
function createAnswerSchema(promised: PromptContextPackage | null): JsonObject {
  const constraints = promised?.constraints ?? DEFAULT_CONSTRAINTS;
  return createCardsImportSchema({
    ...constraints,
    maxLinksPerCard: constraints.maxLinksPerCard || LIMITS.maxLinksPerCard,
  });
}

function findSchemaIssues(document: JsonObject, schema: JsonObject): CardsImportIssue[] {
  const issues = validateJsonSchema(document, schema, { maxErrors: LIMITS.maxValidationIssues });
  return issues.filter((issue) => !isUrlSchemaNoise(issue)).map(mapSchemaIssue);
}

function findDocumentErrors(
  document: JsonObject,
  { proposalCardCount, proposalLinkCount }: JudgedAnswer["counts"],
): CardsImportIssue[] {
  const { name, version } = CONTRACTS.cards;
  const errors: [isWrong: boolean, code: string, message: string, path: string][] = [
    [document.schema !== name, "SCHEMA_MISMATCH", `Поддерживается только schema ${name}.`, "schema"],
    [document.version !== version, "VERSION_MISMATCH", `Поддерживается только version ${version}.`, "version"],
    [proposalCardCount === 0, "SELECTION_EMPTY", "Package должен содержать хотя бы одну proposal card.", "cards"],
    [proposalCardCount > LIMITS.maxCards, "CARD_LIMIT_EXCEEDED", "Превышен лимит proposal cards.", "cards"],
    [proposalLinkCount > LIMITS.maxTotalLinks, "TOTAL_LINK_LIMIT_EXCEEDED", "Превышен общий лимит ссылок.", "cards"],
  ];
  return [
    ...errors
      .filter(([isWrong]) => isWrong)
      .map(([, code, message, path]) => createCardsIssue(`AI_CARDS_IMPORT_${code}`, message, { path })),
    ...findSystemFields(document).map((path) =>
      createCardsIssue("AI_CARDS_IMPORT_SYSTEM_FIELD_FORBIDDEN", "System-controlled field запрещён.", { path }),
    ),
  ];
}

/** Where an answer has members that only the program may set. */
function findSystemFields(value: unknown, path = "$"): string[] {
  if (Array.isArray(value)) return value.flatMap((item, index) => findSystemFields(item, `${path}[${index}]`));
  if (!isPlainObject(value)) return [];
  return Object.entries(value).flatMap(([name, member]) => {
    const place = `${path}.${name}`;
    return [...(SYSTEM_FIELDS.includes(name) ? [place] : []), ...findSystemFields(member, place)];
  });
}

const FENCE_WARNING = createCardsIssue(
  "AI_CARDS_IMPORT_FENCE_REMOVED",
  "Один внешний ```json code fence был безопасно удалён.",
  { severity: "warning", path: "jsonText" },
);

function markRepeatedKeys(entries: CardProposalEntry[]): void {
  const firstIndexes = new Map<string, number>();
  for (const { sourceIndex, clientKey, errors } of entries) {
    if (!clientKey) continue;
    const firstIndex = firstIndexes.get(clientKey);
    if (firstIndex === undefined) {
      firstIndexes.set(clientKey, sourceIndex);
      continue;
    }
    const place = { sourceIndex, clientKey, path: `cards[${sourceIndex}].clientKey`, details: { firstIndex } };
    const message = "Card clientKey повторяется внутри package.";
    errors.push(createCardsIssue("AI_CARDS_IMPORT_CLIENT_KEY_DUPLICATE", message, place));
  }
}

function markRepeatedAddresses(entries: CardProposalEntry[]): void {
  const firstUses = new Map<string, { firstCardClientKey: string | null; firstLinkClientKey: string | null }>();
  for (const { sourceIndex, clientKey, normalized, warnings } of entries) {
    for (const link of normalized?.links ?? []) {
      const { comparisonKey, isOwn } = link;
      if (comparisonKey === null || isOwn) continue;
      const details = firstUses.get(comparisonKey);
      if (!details) {
        firstUses.set(comparisonKey, { firstCardClientKey: clientKey, firstLinkClientKey: link.clientKey });
      } else if (details.firstCardClientKey !== clientKey) {
        const path = `cards[${sourceIndex}].links[${link.sourceIndex}].url`;
        const options = { severity: "warning", sourceIndex, clientKey, path, details } as const;
        const message = "URL повторяется в другой proposal card.";
        warnings.push(createCardsIssue("AI_CARDS_IMPORT_URL_DUPLICATE_ACROSS_PROPOSALS", message, options));
      }
    }
  }
}

function countLinks(rawCards: unknown[]): number {
  const lists = rawCards.map((card) => (isPlainObject(card) ? card.links : null));
  return lists.reduce((total: number, links) => total + (Array.isArray(links) ? links.length : 0), 0);
}
