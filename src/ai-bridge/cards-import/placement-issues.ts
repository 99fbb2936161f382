/** What a placement still lacks: the user's consent for the most part. */

import type {
  CardAcknowledgements,
  CardDiff,
  CardMapping,
  CardsImportIssue,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import { createCardsIssue } from "./cards-issues.ts";
import { isSameLink } from "./comparison.ts";
import { type CardToPlace, getLinkStrategy } from "./placement.ts";

/** Only links that the user has decided on are looked at. */
export function findLinkIssues({ proposal, mapping, occupant }: CardToPlace): CardsImportIssue[] {
  const chosen = proposal.links.flatMap((link) => {
    const decision = mapping.linkDecisions.find(({ clientKey }) => clientKey === link.clientKey);
    return decision?.included ? [{ link, isAcknowledged: decision.duplicateAcknowledged }] : [];
  });
  const report = (code: string, message: string, { clientKey: field }: ProposedLink) =>
    reportRow(mapping, code, message, { field: field ?? undefined });
  const isPresent = ({ url }: ProposedLink) =>
    occupant.links.some((present) => isSameLink(present, { label: "", type: "url", value: url ?? "" }));
  const isAddition = getLinkStrategy(proposal) === "merge_append";
  return chosen.flatMap(({ link, isAcknowledged }) => {
    if (link.rejected) return report("URL_INVALID", "Rejected URL нельзя включить в mapping.", link);
    if (isAcknowledged) return [];
    if (link.duplicateWithinProposal) {
      return report("URL_DUPLICATE_ACK_REQUIRED", "Повторяющийся URL требует подтверждения.", link);
    }
    if (!isAddition || !isPresent(link)) return [];
    return report("URL_DUPLICATE_ACK_REQUIRED", "URL уже существует в target card.", link);
  });
}

export function findMissingConsents(
  { mapping, proposal }: CardToPlace,
  { destructive, kindChanged, projectStatusChanged }: CardDiff,
): CardsImportIssue[] {
  const { card: referenced } = proposal.reference;
  const isElsewhere =
    referenced !== null &&
    (referenced.workspaceId !== mapping.target?.workspaceId || referenced.slot !== mapping.target.slot);
  const consents: [isNeeded: boolean, consent: keyof CardAcknowledgements, code: string, message: string][] = [
    [
      isElsewhere,
      "referenceTargetMismatch",
      "REFERENCE_TARGET_MISMATCH",
      "Target slot отличается от advisory referenceCardRef.",
    ],
    [destructive, "destructiveReplace", "DESTRUCTIVE", "Замена содержимого slot требует подтверждения."],
    [kindChanged, "kindChange", "KIND_CHANGE", "Смена card kind требует подтверждения."],
    [
      projectStatusChanged && !kindChanged,
      "projectStatusChange",
      "PROJECT_STATUS",
      "Смена project status требует подтверждения.",
    ],
  ];
  return consents
    .filter(([isNeeded, consent]) => isNeeded && !mapping.acknowledgements[consent])
    .map(([, , code, message]) => reportRow(mapping, `${code}_ACK_REQUIRED`, message));
}

export function reportRow(
  { clientKey }: Pick<CardMapping, "clientKey">,
  code: string,
  message: string,
  options: Partial<Pick<CardsImportIssue, "field" | "details">> = {},
): CardsImportIssue {
  return createCardsIssue(`AI_CARDS_IMPORT_${code}`, message, { ...options, clientKey });
}
