import {
  CARD_OPERATIONS,
  type CardProposal,
  type CardReferenceView,
  type CardsImportIssue,
  PROPOSED_CARD_TYPES,
} from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { AdvisoryCardReference, ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import { ALLOWED_PROJECT_STATUSES, type DashboardConfig } from "../../../model/dashboard.ts";
import { isPlainObject, type JsonObject, listOf, ownMember } from "../../../model/json.ts";
import { sanitizeText } from "../context/sanitize-text.ts";
import type { PromptContextPackage } from "../prompts/prompt-contexts.ts";
import { createCardsIssue } from "./cards-issues.ts";
import { type LinksContext, normalizeLinks, readClientKey } from "./proposed-links.ts";

const { maxCardTitleLength, maxCardIconLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** A proposal as the server keeps it, with the identifier of the card that its reference stands for. */
export interface NormalizedCardProposal extends CardProposal {
  reference: CardProposal["reference"] & { cardId: string | null; shownLinks: string[] };
}

export interface CardProposalEntry {
  sourceIndex: number;
  clientKey: string | null;
  /** Null for what is no card at all. A faulty card stands here with its faulty values. */
  normalized: NormalizedCardProposal | null;
  errors: CardsImportIssue[];
  warnings: CardsImportIssue[];
}

type AddError = (code: string, message: string, member?: string) => void;

/** What an answer is read against. */
export interface AnswerContext extends LinksContext {
  config: DashboardConfig;
}

/** Cleans one element of the answer's cards and lists everything wrong with it. */
export function normalizeCard(rawCard: unknown, sourceIndex: number, context: AnswerContext): CardProposalEntry {
  const cardPath = `cards[${sourceIndex}]`;
  if (!isPlainObject(rawCard)) {
    const place = { sourceIndex, path: cardPath };
    const error = createCardsIssue("AI_CARDS_IMPORT_TYPE_INVALID", "Proposal card должен быть объектом.", place);
    return { sourceIndex, clientKey: null, normalized: null, errors: [error], warnings: [] };
  }
  const clientKey = readClientKey(rawCard.clientKey);
  const owner = { sourceIndex, clientKey };
  const errors: CardsImportIssue[] = [];
  const addError: AddError = (code, message, member) => {
    const path = member ? `${cardPath}.${member}` : cardPath;
    errors.push(createCardsIssue(`AI_CARDS_IMPORT_${code}`, message, { ...owner, path }));
  };

  checkKind(rawCard, context.promised, addError);
  const reference = resolveReference(rawCard, context, addError);
  const textWarnings: ContextWarning[] = [];
  const cleanText = (member: "title" | "icon", maxLength: number) => {
    const value = rawCard[member];
    const options = { field: `${cardPath}.${member}`, maxLength, warnings: textWarnings };
    return typeof value === "string" ? sanitizeText(value, options) : value;
  };
  const title = cleanText("title", maxCardTitleLength);
  const icon = cleanText("icon", maxCardIconLength);
  checkContents(rawCard, { title, icon }, addError);
  const project = readProject(rawCard, addError);
  const { links, errors: linkErrors } = normalizeLinks(listOf(rawCard.links), cardPath, owner, context);
  errors.push(...linkErrors);
  const warnings = [
    ...textWarnings.map(({ code, message, field: path }) =>
      createCardsIssue(code, message, { ...owner, severity: "warning", path }),
    ),
    ...links.flatMap((link) => link.warnings),
  ];
  if (rawCard.intendedOperation === "add_links_to_existing_card") {
    const message = "Для add_links_to_existing_card title, icon, cardType и project metadata не изменяют target card.";
    if (links.length === 0) {
      addError("REQUIRED_FIELD_MISSING", "add_links_to_existing_card требует хотя бы одну ссылку.", "links");
    }
    const place = { ...owner, path: cardPath };
    warnings.push(createCardsIssue("AI_CARDS_IMPORT_METADATA_IGNORED", message, { ...place, severity: "warning" }));
  }
  const normalized = {
    ...owner,
    intendedOperation: rawCard.intendedOperation,
    referenceCardRef: rawCard.referenceCardRef ?? null,
    reference,
    cardType: rawCard.cardType,
    title,
    icon,
    project,
    links,
  };
  // Wherever a value is not what the type says, there is an error that keeps the card from being used.
  return { ...owner, normalized: normalized as NormalizedCardProposal, errors, warnings };
}

function checkKind(
  { intendedOperation, cardType }: JsonObject,
  promptContext: PromptContextPackage | null,
  addError: AddError,
): void {
  const { allowedOperations, allowEmptyCardProposal } = promptContext?.constraints ?? {
    allowedOperations: CARD_OPERATIONS,
    allowEmptyCardProposal: true,
  };
  if (!isOneOf(CARD_OPERATIONS, intendedOperation) || !isOneOf(allowedOperations, intendedOperation)) {
    const message = "intendedOperation не поддерживается текущим import contract.";
    addError("OPERATION_INVALID", message, "intendedOperation");
  }
  if (!isOneOf(PROPOSED_CARD_TYPES, cardType)) {
    addError("CARD_TYPE_INVALID", "cardType не поддерживается текущим import contract.", "cardType");
  } else if (cardType === "empty" && allowEmptyCardProposal !== true) {
    addError("CARD_TYPE_INVALID", "Empty proposal не разрешена Prompt Context Package.", "cardType");
  }
}

function resolveReference(
  { intendedOperation, referenceCardRef: cardRef }: JsonObject,
  { promised, config }: AnswerContext,
  addError: AddError,
): NormalizedCardProposal["reference"] {
  const isText = typeof cardRef === "string" && cardRef !== "";
  const needsCard = intendedOperation === "update_existing_card" || intendedOperation === "add_links_to_existing_card";
  const shown = needsCard && isText ? ownMember(promised?.cardReferences ?? {}, cardRef) : undefined;
  if (shown) {
    const { cardId, shownLinks } = shown;
    return { status: "resolved", cardRef: cardRef as string, cardId, shownLinks, card: viewShownCard(shown, config) };
  }

  if (!needsCard) {
    const message = "Для новой или empty proposal referenceCardRef должен быть null.";
    if (cardRef !== null) addError("REFERENCE_INVALID", message, "referenceCardRef");
  } else if (!isText) {
    addError("REFERENCE_INVALID", "Existing-card operation требует referenceCardRef.", "referenceCardRef");
  } else if (!promised) {
    const message = "Для existing-card operation требуется Prompt Context token.";
    addError("PROMPT_CONTEXT_REQUIRED", message, "referenceCardRef");
  } else {
    addError("REFERENCE_UNKNOWN", "referenceCardRef отсутствует в Prompt Context Package.", "referenceCardRef");
  }
  return {
    status: isText ? "unresolved" : "not_required",
    cardRef: (cardRef ?? null) as string | null,
    cardId: null,
    shownLinks: [],
    card: null,
  };
}

/** The card is still where it was: a request ends with the next change of the dashboard. */
function viewShownCard(
  { workspaceId, slot }: AdvisoryCardReference,
  { workspaces }: DashboardConfig,
): CardReferenceView["card"] {
  const card = workspaces.find(({ id }) => id === workspaceId)?.blocks[slot - 1];
  return card ? { title: card.title, icon: card.icon, workspaceId, slot } : null;
}

function checkContents(
  { intendedOperation, cardType, title: givenTitle, icon: givenIcon, project, links }: JsonObject,
  { title, icon }: { title: unknown; icon: unknown },
  addError: AddError,
): void {
  if (cardType !== "empty") {
    const isFilled = (value: unknown) => typeof value === "string" && value !== "";
    if (!isFilled(title)) addError("REQUIRED_FIELD_MISSING", "Card title обязателен.", "title");
    if (!isFilled(icon)) addError("REQUIRED_FIELD_MISSING", "Card icon обязателен.", "icon");
    return;
  }
  const isEmpty = [givenTitle, givenIcon, project].every((value) => value === null) && listOf(links).length === 0;
  if (isEmpty && intendedOperation === "propose_empty_card") return;
  const message = "Empty proposal должна содержать null title/icon/project и пустой links.";
  addError("EMPTY_CONSTRAINT_INVALID", message);
}

function readProject({ cardType, project }: JsonObject, addError: AddError): CardProposal["project"] {
  if (cardType !== "project") {
    const message = "Project metadata разрешены только для project card.";
    if (project !== null) addError("PROJECT_METADATA_INVALID", message, "project");
    return null;
  }
  const given = isPlainObject(project) ? project.status : null;
  const status = ALLOWED_PROJECT_STATUSES.find((allowed) => allowed === given);
  if (status) return { status };
  addError("PROJECT_STATUS_INVALID", "Project proposal требует допустимый project.status.", "project.status");
  return null;
}

function isOneOf(values: readonly string[] | undefined, value: unknown): boolean {
  return values?.includes(value as string) ?? false;
}
