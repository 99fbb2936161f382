import type { CardMapping, CardsImportIssue, CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import { element } from "../../ui/element.ts";
import { createPlacement, type ShownProposal } from "./placement.ts";
import { createDecisionList } from "./preview-view.ts";

/** Every proposed card, and where the user wants it; null when there is none. */
export function createPlacements(
  preview: CardsImportPreview,
  mappings: CardMapping[],
  isImported: (clientKey: string | null) => boolean,
  onDecision: () => void,
): HTMLElement | null {
  const { workspaces } = preview.targetCatalog;
  const cards = listProposals(preview).flatMap((shown, index) => {
    const mapping = mappings[index];
    if (!mapping || isImported(mapping.clientKey)) return [];
    return [createPlacement(shown, mapping, workspaces, onDecision)];
  });
  if (cards.length === 0) return null;
  const columns = ["Импортировать эту карточку", "Рабочее пространство", "Место на главном экране"];
  return createDecisionList(
    "Карточки и места",
    "ai-bridge-cards-preview-mapping",
    element(
      "div",
      { class: "placement-columns", "aria-hidden": true },
      ...columns.map((title) => element("span", {}, title)),
    ),
    ...cards,
  );
}

export function listRowIssues(preview: CardsImportPreview): CardsImportIssue[] {
  return listProposals(preview).flatMap(({ errors, warnings }) => [...errors, ...warnings]);
}

/** There is one row of the mappings for each proposal that could be read, in the same order. */
function listProposals({ normalizedCards, mappings }: CardsImportPreview): ShownProposal[] {
  const readable = normalizedCards.filter(({ normalized }) => normalized !== null);
  return readable.flatMap(({ normalized, errors = [], warnings = [] }, index) => {
    const view: ShownProposal["view"] | undefined = mappings[index];
    if (!normalized || !view) return [];
    return [{ proposal: normalized, view, errors: view.errors ?? errors, warnings: view.warnings ?? warnings }];
  });
}
