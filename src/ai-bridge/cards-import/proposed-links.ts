import type { CardsImportIssue, ProposedLink, RejectedImportValue } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { isPlainObject, type JsonObject, toText } from "../../../model/json.ts";
import { sanitizeText } from "../context/sanitize-text.ts";
import { sanitizeHttpUrl, type UrlRefusalReason } from "../context/sanitize-url.ts";
import type { PromptContextPackage } from "../prompts/prompt-contexts.ts";
import { getComparisonKey, normalizeExistingUrl } from "./card-views.ts";
import { createCardsIssue } from "./cards-issues.ts";
import { keepOwnText, type OwnLinks } from "./own-links.ts";

const { maxLinkTitleLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

type ImportUrlResult = { normalizations: string[]; warnings: CardsImportIssue[] } & (
  | { available: true; url: string; comparisonKey: string }
  | { available: false; url: null; comparisonKey: null; reason: UrlRefusalReason; error: CardsImportIssue }
);

/** What the links of an answer are read against. */
export interface LinksContext {
  /** What its prompt has promised; null when nobody knows that. */
  promised: PromptContextPackage | null;
  ownLinks: OwnLinks;
}

/** The card that the links belong to, as its issues name it. */
export type IssueOwner = Pick<CardsImportIssue, "sourceIndex" | "clientKey">;

/** The links of one proposal; `errors` are those that keep the whole answer from being used. */
export function normalizeLinks(
  rawLinks: unknown[],
  cardPath: string,
  owner: IssueOwner,
  context: LinksContext,
): { links: ProposedLink[]; errors: CardsImportIssue[] } {
  const links: ProposedLink[] = [];
  const errors: CardsImportIssue[] = [];
  for (const [index, rawLink] of rawLinks.entries()) {
    const path = `${cardPath}.links[${index}]`;
    if (isPlainObject(rawLink)) {
      const link = normalizeLink(rawLink, index, path, owner, links, context);
      links.push(link);
      errors.push(...link.errors.filter(({ blocking }) => blocking));
    } else {
      errors.push(createCardsIssue("AI_CARDS_IMPORT_TYPE_INVALID", "Link должен быть объектом.", { ...owner, path }));
    }
  }
  return { links, errors };
}

/** What the user is told of an address that was refused: everything but the address. */
export function listRejectedLinks(cards: { sourceIndex: number; links: ProposedLink[] }[]): RejectedImportValue[] {
  return cards.flatMap((card) =>
    card.links
      .filter(({ rejected }) => rejected)
      .map((link) => ({
        sourceIndex: card.sourceIndex,
        clientKey: link.clientKey,
        field: `cards[${card.sourceIndex}].links[${link.sourceIndex}].url`,
        reason: link.rejectionReason,
        rawValueOmitted: true,
      })),
  );
}

function normalizeLink(
  rawLink: JsonObject,
  sourceIndex: number,
  path: string,
  owner: IssueOwner,
  earlierLinks: ProposedLink[],
  { promised, ownLinks }: LinksContext,
): ProposedLink {
  const clientKey = readClientKey(rawLink.clientKey);
  const errors: CardsImportIssue[] = [];
  const addError = (code: string, message: string, member: string, details: JsonObject | null = null) =>
    errors.push(createCardsIssue(code, message, { ...owner, path: `${path}.${member}`, details }));

  const namesake = clientKey ? earlierLinks.find((link) => link.clientKey === clientKey) : undefined;
  if (namesake) {
    const details = { firstIndex: namesake.sourceIndex };
    const message = "Link clientKey повторяется внутри proposal.";
    addError("AI_CARDS_IMPORT_LINK_CLIENT_KEY_DUPLICATE", message, "clientKey", details);
  }
  if (rawLink.linkType !== "url") {
    addError("AI_CARDS_IMPORT_LINK_TYPE_INVALID", "AI import поддерживает только linkType=url.", "linkType");
  }
  const textOptions = { maxLength: maxLinkTitleLength };
  const title = typeof rawLink.title === "string" ? sanitizeText(rawLink.title, textOptions) : null;
  if (!title) addError("AI_CARDS_IMPORT_REQUIRED_FIELD_MISSING", "Link title обязателен.", "title");

  const address = sanitizeImportUrl(rawLink.url, `${path}.url`);
  if (!address.available) errors.push(address.error);
  const { url, comparisonKey, normalizations } = address;
  // Only the name and the address together make it one of the user's own links; all others are taken as they stand.
  const namedLink = ownLinks.get(clientKey ?? "");
  const own = address.available && namedLink && normalizeExistingUrl(namedLink) === comparisonKey ? namedLink : null;
  const isGone = !namedLink && /^own_[\da-f]{10}$/.test(clientKey ?? "");
  const isShortened = promised?.shortenedUrls.includes(url ?? "") ?? false;
  const original = earlierLinks.find((link) => comparisonKey !== null && link.comparisonKey === comparisonKey);
  const duplicateOf = own ? null : (original?.clientKey ?? null);
  const duplicateWarning = createCardsIssue(
    "AI_CARDS_IMPORT_URL_DUPLICATE",
    "URL повторяется внутри proposal и по умолчанию исключён.",
    { ...owner, severity: "warning", path: `${path}.url`, details: { duplicateOf } },
  );
  return {
    sourceIndex,
    clientKey,
    title: own ? keepOwnText(own.label, title, maxLinkTitleLength) : title,
    linkType: rawLink.linkType === "url" ? "url" : null,
    url: own ? own.value : url,
    comparisonKey,
    isOwn: own !== null,
    isPartial: !own && (isGone || isShortened),
    omittedEnd: own ? "" : findOmittedEnd(rawLink.url, normalizations),
    rejected: !address.available,
    rejectionReason: address.available ? null : address.reason,
    duplicateWithinProposal: duplicateOf !== null,
    duplicateOf,
    normalizations,
    errors,
    warnings: [...(duplicateOf === null ? [] : [duplicateWarning]), ...address.warnings],
  };
}

export function readClientKey(value: unknown): string | null {
  return typeof value === "string" ? value.trim() : null;
}

/** Drops what may be private in an address, and says so; an address that can't be used at all is refused by itself. */
function sanitizeImportUrl(rawValue: unknown, path: string): ImportUrlResult {
  const address = sanitizeHttpUrl(rawValue);
  if (!address.available) {
    const { reason } = address;
    const code = `AI_CARDS_IMPORT_URL_${REFUSAL_CODES[reason]}`;
    const message = "URL отклонён политикой безопасного импорта.";
    const error = createCardsIssue(code, message, { blocking: false, path, field: "url" });
    return { available: false, url: null, comparisonKey: null, normalizations: [], warnings: [], reason, error };
  }
  const kinds: [kind: string, isRemoved: boolean][] = [
    ["credentials_removed", address.credentialsOmitted],
    ["query_removed", address.queryOmitted],
    ["fragment_removed", address.fragmentOmitted],
    ["pathname_omitted", address.pathOmitted],
  ];
  const normalizations = kinds.filter(([, isRemoved]) => isRemoved).map(([kind]) => kind);
  const warnings = normalizations.map((kind) =>
    createCardsIssue(
      "AI_CARDS_IMPORT_URL_SANITIZED",
      "URL безопасно нормализован; скрытые компоненты не будут импортированы.",
      { severity: "warning", path, field: "url", details: { kind } },
    ),
  );
  const { displayUrl: url } = address;
  return { available: true, url, comparisonKey: getComparisonKey(address), normalizations, warnings };
}

function findOmittedEnd(rawUrl: unknown, normalizations: string[]): string {
  if (normalizations.length === 0) return "";
  const { pathname, search, hash } = new URL(toText(rawUrl).trim());
  return sanitizeText(`${normalizations.includes("pathname_omitted") ? pathname : ""}${search}${hash}`);
}

const REFUSAL_CODES: Record<UrlRefusalReason, string> = {
  url_empty: "INVALID",
  url_invalid: "INVALID",
  url_too_long: "TOO_LONG",
  display_url_too_long: "TOO_LONG",
  protocol_forbidden: "PROTOCOL_FORBIDDEN",
  non_standard_port: "PORT_FORBIDDEN",
  private_host: "PRIVATE_HOST_FORBIDDEN",
};
