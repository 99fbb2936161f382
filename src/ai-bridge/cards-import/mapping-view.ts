import type {
  CardAcknowledgements,
  CardMapping,
  CardMappingView,
  CardsImportIssue,
} from "../../../model/ai-bridge/cards-import.ts";
import type { TaskState } from "../../../model/tasks/state.ts";
import { collectAffectedTasks } from "../../tasks/project-resolutions.ts";
import { isSameLink, viewCard } from "./card-views.ts";
import { createCardsIssue } from "./cards-issues.ts";
import { toRecord } from "./next-links.ts";
import { getLinkStrategy, type PlacedCard } from "./placement.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

/** What the user is shown of one proposal's row: its effect on the chosen place, and what it still lacks. */
export function viewMapping(
  proposal: NormalizedCardProposal,
  mapping: CardMapping,
  placed: PlacedCard[],
  state: TaskState,
): CardMappingView {
  const { status, cardRef, card } = proposal.reference;
  const view: CardMappingView = {
    ...mapping,
    errors: [],
    warnings: [],
    currentCard: null,
    proposedCard: null,
    diff: null,
    cardIdStrategy: null,
    linkStrategy: getLinkStrategy(proposal),
    referenceRecommendation: { status, cardRef, card },
    inheritedTasks: [],
  };
  const place = placed.find((other) => other.mapping === mapping);
  if (place) return { ...view, ...viewPlace(place, state), errors: findIssues(place, placed) };
  const message = "Для включённой proposal необходимо выбрать Workspace и slot.";
  return { ...view, errors: mapping.included ? [reportRow(mapping, "MAPPING_INVALID", message)] : [] };
}

function viewPlace({ proposal, target, occupant, card, diff }: PlacedCard, state: TaskState) {
  const { id = "" } = occupant;
  const areProjects = occupant.kind === "project" && card.kind === "project";
  const isSameProject = proposal.reference.cardId === id || getLinkStrategy(proposal) === "merge_append";
  return {
    currentCard: viewCard(occupant, target.slot),
    proposedCard: viewCard(card, target.slot),
    diff,
    cardIdStrategy: {
      strategy: "preserve_target_slot_card_id",
      currentTargetCardId: id,
      resultingCardId: id,
      referenceCardIdTransferred: false,
      newBackendCardIdWillBeCreated: false,
    },
    inheritedTasks: areProjects && !isSameProject ? collectAffectedTasks(state, [{ id }]).affectedTasks : [],
  } as const;
}

function findIssues(place: PlacedCard, placed: PlacedCard[]): CardsImportIssue[] {
  const earlier = placed.slice(0, placed.indexOf(place)).find(({ occupant }) => occupant === place.occupant);
  const details = { conflictingClientKey: earlier?.mapping.clientKey };
  const message = "Две proposal cards назначены в один target slot.";
  const conflict = earlier ? [reportRow(place.mapping, "TARGET_SLOT_DUPLICATE", message, { details })] : [];
  return [...conflict, ...findLinkIssues(place), ...findMissingConsents(place)];
}

/** Only links that the user has decided on are looked at. */
function findLinkIssues({ proposal, mapping, occupant }: PlacedCard): CardsImportIssue[] {
  const keptLinks = getLinkStrategy(proposal) === "merge_append" ? occupant.links : [];
  return proposal.links.flatMap((proposed) => {
    const { clientKey, rejected, duplicateWithinProposal } = proposed;
    const decision = mapping.linkDecisions.find((known) => known.clientKey === clientKey);
    if (!decision?.included) return [];
    const report = (code: string, message: string) => reportRow(mapping, code, message, { field: decision.clientKey });
    if (rejected) return report("URL_INVALID", "Rejected URL нельзя включить в mapping.");
    if (decision.duplicateAcknowledged) return [];
    if (duplicateWithinProposal) {
      return report("URL_DUPLICATE_ACK_REQUIRED", "Повторяющийся URL требует подтверждения.");
    }
    if (!keptLinks.some((link) => isSameLink(link, toRecord(proposed)))) return [];
    return report("URL_DUPLICATE_ACK_REQUIRED", "URL уже существует в target card.");
  });
}

function findMissingConsents({ mapping, proposal, occupant, diff }: PlacedCard): CardsImportIssue[] {
  const { cardId } = proposal.reference;
  const { destructive, kindChanged, projectStatusChanged } = diff;
  const consents: [isNeeded: boolean, consent: keyof CardAcknowledgements, code: string, message: string][] = [
    [
      cardId !== null && cardId !== occupant.id,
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

function reportRow(
  { clientKey }: CardMapping,
  code: string,
  message: string,
  options: Partial<Pick<CardsImportIssue, "field" | "details">> = {},
): CardsImportIssue {
  return createCardsIssue(`AI_CARDS_IMPORT_${code}`, message, { ...options, clientKey });
}
