import type {
  CardMapping,
  CardMappingView,
  CardsImportIssue,
  CardTarget,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, DashboardConfig, WorkspaceRecord } from "../../../model/dashboard.ts";
import { cloneJson } from "../../../model/json.ts";
import { AiBridgeCardsImportError } from "./cards-import-error.ts";
import { createCardsIssue } from "./cards-issues.ts";
import type { CardsImportPayload } from "./import-payload.ts";
import { normalizeExistingUrl } from "./link-view.ts";
import { collectOwnLinks } from "./own-links.ts";
import { getLinkStrategy, type Placement, placeProposal } from "./placement.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

export interface PlacedRow {
  view: CardMappingView;
  /** Null until the proposal is included and has a place. */
  placement: Placement | null;
}

/** Puts every included proposal into its slot. The preview shows this, and the apply writes it. */
export function placeRows(
  { cards, mappings }: Pick<CardsImportPayload, "cards" | "mappings">,
  config: DashboardConfig,
): { rows: PlacedRow[]; nextConfig: DashboardConfig } {
  const nextConfig = cloneJson(config);
  const ownLinks = collectOwnLinks(config);
  const takenBy = new Map<CardRecord, string | null>();
  // There is one row for each proposal, in the same order.
  const rows = cards.map((proposal, index): PlacedRow => {
    const mapping = mappings[index] as CardMapping;
    const { included, target, clientKey } = mapping;
    const view = createEmptyView(mapping, proposal);
    if (!included) return { view, placement: null };
    if (!target) {
      view.errors.push(
        createRowIssue(clientKey, "MAPPING_INVALID", "Для включённой proposal необходимо выбрать Workspace и slot."),
      );
      return { view, placement: null };
    }

    const { workspace, card: currentCard } = findTarget(config, target);
    if (takenBy.has(currentCard)) {
      const details = { conflictingClientKey: takenBy.get(currentCard) };
      const message = "Две proposal cards назначены в один target slot.";
      view.errors.push(createRowIssue(clientKey, "TARGET_SLOT_DUPLICATE", message, { details }));
    } else {
      takenBy.set(currentCard, clientKey);
    }
    const placement = placeProposal(proposal, currentCard, target.slot, mapping, ownLinks);
    view.errors.push(
      ...findLinkIssues(mapping, proposal, currentCard),
      ...findMissingConsents(mapping, proposal, target, placement),
    );
    const nextWorkspace = nextConfig.workspaces[config.workspaces.indexOf(workspace)];
    nextWorkspace?.blocks.splice(target.slot - 1, 1, placement.card);
    return { view: { ...view, ...describePlacement(placement) }, placement };
  });
  return { rows, nextConfig };
}

function createEmptyView(mapping: CardMapping, proposal: NormalizedCardProposal): CardMappingView {
  const { status, cardRef } = proposal.reference;
  return {
    ...mapping,
    errors: [],
    warnings: [],
    currentCard: null,
    proposedCard: null,
    diff: null,
    cardIdStrategy: null,
    linkStrategy: getLinkStrategy(proposal),
    referenceRecommendation: { status, cardRef },
  };
}

function describePlacement({ currentView, view, diff }: Placement): Partial<CardMappingView> {
  return {
    currentCard: currentView,
    proposedCard: view,
    diff,
    cardIdStrategy: {
      strategy: "preserve_target_slot_card_id",
      currentTargetCardId: currentView.id,
      resultingCardId: view.id,
      referenceCardIdTransferred: false,
      newBackendCardIdWillBeCreated: false,
    },
  };
}

function findTarget(
  { workspaces }: DashboardConfig,
  { workspaceId, slot }: CardTarget,
): { workspace: WorkspaceRecord; card: CardRecord } {
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  if (!workspace) {
    const message = "Target Workspace не найден.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_WORKSPACE_NOT_FOUND", message, null, 404);
  }
  if (workspace.archived) {
    const message = "Archived Workspace запрещён для mapping.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_WORKSPACE_ARCHIVED", message, null, 409);
  }
  const card = workspace.blocks[slot - 1];
  if (card) return { workspace, card };
  const message = "Target slot должен быть 1, 2 или 3.";
  throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_SLOT_INVALID", message, null, 400);
}

/** Only links that the user has decided on are looked at. */
function findLinkIssues(
  { clientKey, linkDecisions }: CardMapping,
  proposal: NormalizedCardProposal,
  currentCard: CardRecord,
): CardsImportIssue[] {
  const chosen = proposal.links.flatMap((link) => {
    const decision = linkDecisions.find((other) => other.clientKey === link.clientKey);
    return decision?.included ? [{ ...link, isAcknowledged: decision.duplicateAcknowledged }] : [];
  });
  const report = (code: string, message: string, { clientKey: field }: ProposedLink) =>
    createRowIssue(clientKey, code, message, { field });
  const issues = chosen.flatMap((link) => {
    if (link.rejected) return report("URL_INVALID", "Rejected URL нельзя включить в mapping.", link);
    if (!link.duplicateWithinProposal || link.isAcknowledged) return [];
    return report("URL_DUPLICATE_ACK_REQUIRED", "Повторяющийся URL требует подтверждения.", link);
  });
  if (getLinkStrategy(proposal) !== "merge_append") return issues;
  const presentKeys = new Set(currentCard.links.map(normalizeExistingUrl));
  const repeated = chosen.filter(
    (link) => link.comparisonKey !== null && presentKeys.has(link.comparisonKey) && !link.isAcknowledged,
  );
  const message = "URL уже существует в target card.";
  return [...issues, ...repeated.map((link) => report("URL_DUPLICATE_ACK_REQUIRED", message, link))];
}

function findMissingConsents(
  { clientKey, acknowledgements }: CardMapping,
  { reference: { internal } }: NormalizedCardProposal,
  target: CardTarget,
  { diff, currentView, view }: Placement,
): CardsImportIssue[] {
  const staysProject = currentView.kind === "project" && view.kind === "project";
  const isElsewhere =
    internal !== null && (internal.workspaceId !== target.workspaceId || internal.slot !== target.slot);
  const consents: [isNeeded: boolean, consent: keyof CardMapping["acknowledgements"], code: string, message: string][] =
    [
      [
        isElsewhere,
        "referenceTargetMismatch",
        "REFERENCE_TARGET_MISMATCH",
        "Target slot отличается от advisory referenceCardRef.",
      ],
      [diff.destructive, "destructiveReplace", "DESTRUCTIVE", "Замена содержимого slot требует подтверждения."],
      [diff.kindChanged, "kindChange", "KIND_CHANGE", "Смена card kind требует подтверждения."],
      [
        staysProject && diff.projectStatusChanged,
        "projectStatusChange",
        "PROJECT_STATUS",
        "Смена project status требует подтверждения.",
      ],
    ];
  return consents
    .filter(([isNeeded, consent]) => isNeeded && !acknowledgements[consent])
    .map(([, , code, message]) => createRowIssue(clientKey, `${code}_ACK_REQUIRED`, message));
}

function createRowIssue(
  clientKey: string | null,
  code: string,
  message: string,
  { field, details }: { field?: string | null; details?: CardsImportIssue["details"] } = {},
): CardsImportIssue {
  return createCardsIssue(`AI_CARDS_IMPORT_${code}`, message, { clientKey, field: field ?? undefined, details });
}
