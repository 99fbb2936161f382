import type { CardMapping, CardMappingView, CardProposal } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, DashboardConfig } from "../../../model/dashboard.ts";
import { ownMember } from "../../../model/json.ts";
import type { TaskState } from "../../../model/tasks/state.ts";
import { checksumValue } from "../stable-json.ts";
import type { ShownCards } from "./own-links.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

/** A proposal that the user has included, and the card that stands in the chosen place until then. */
export interface CardToPlace {
  proposal: NormalizedCardProposal;
  mapping: CardMapping;
  occupant: CardRecord;
  slot: number;
}

/** What a placement starts from. */
export interface PlacementData {
  config: DashboardConfig;
  configChecksum: string;
  state: Pick<TaskState, "projectAppearance">;
  shownCards: ShownCards;
}

export function getLinkStrategy({ intendedOperation }: CardProposal): CardMappingView["linkStrategy"] {
  return intendedOperation === "add_links_to_existing_card" ? "merge_append" : "replace_ordered";
}

/** The card that a proposal refers to, wherever it is now; null when it has gone. */
export function findReferencedCard(
  { workspaces }: DashboardConfig,
  { reference: { cardId } }: Pick<NormalizedCardProposal, "reference">,
): CardRecord | null {
  if (cardId === null) return null;
  return workspaces.flatMap(({ blocks }) => blocks).find(({ id }) => id === cardId) ?? null;
}

/**
 * The cards that live on in the placed ones, with their identifier, their note and whatever else no assistant has seen.
 * A card that is updated in another place moves there when its old place is filled. Else it stays where it is, and the
 * other place gets a copy of what was shown of it.
 */
export function findContinuedCards(rows: CardToPlace[], config: DashboardConfig): Map<CardToPlace, CardRecord> {
  const isReplacing = ({ proposal }: CardToPlace) => getLinkStrategy(proposal) === "replace_ordered";
  const continued = new Map<CardToPlace, CardRecord>();
  for (const row of rows) {
    if (!isReplacing(row) || findReferencedCard(config, row.proposal) === row.occupant) {
      continued.set(row, row.occupant);
    }
  }
  for (const row of rows) {
    const card = findReferencedCard(config, row.proposal);
    const isFilled = card && rows.some((other) => other.occupant === card && isReplacing(other));
    if (isFilled && !continued.has(row) && ![...continued.values()].includes(card)) continued.set(row, card);
  }
  return continued;
}

/**
 * The identifier of a card that is new in its place: that of the place, unless the card there takes it along or tasks
 * know another project by it. The apply finds the same one again.
 */
export function chooseCardId(
  { kind, title }: Pick<CardRecord, "kind" | "title">,
  { occupant, proposal }: CardToPlace,
  isOccupantMoving: boolean,
  { state, configChecksum }: PlacementData,
): string {
  const { id = "" } = occupant;
  const knownTitle =
    occupant.kind === "project" ? occupant.title : ownMember(state.projectAppearance, id)?.lastKnownTitle;
  const isOtherProject = kind === "project" && Boolean(knownTitle) && knownTitle !== title;
  if (!isOccupantMoving && !isOtherProject) return id;
  return `card_${checksumValue([configChecksum, id, proposal.clientKey]).slice(0, 32)}`;
}
