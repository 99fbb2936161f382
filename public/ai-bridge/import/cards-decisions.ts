import type {
  CardMapping,
  CardsImportPreview,
  CardTarget,
  LifecycleResolutionInput,
} from "../../../model/ai-bridge/cards-import.ts";
import { cloneJson } from "../../../model/json.ts";
import type { ProjectDecision } from "./lifecycle.ts";

/** What the user has decided about the cards of an answer. */
export interface CardsDecisions {
  mappings: CardMapping[];
  projects: ProjectDecision[];
}

/** The decisions as a preview has them. A card that there is already is to stay in its place, unless the user moves it. */
export function readDecisions(preview: CardsImportPreview): CardsDecisions {
  return {
    mappings: preview.mappings.map(({ clientKey, included, target, acknowledgements, linkDecisions }) =>
      cloneJson({
        clientKey,
        included,
        target: target ?? findHome(preview, clientKey),
        acknowledgements,
        linkDecisions,
      }),
    ),
    projects: preview.lifecycle.disappearingProjects.map(({ resolutionRef, selectedResolution }) => ({
      resolutionRef,
      action: selectedResolution?.action ?? "",
      replacementProjectRef: selectedResolution?.replacementProjectRef ?? null,
    })),
  };
}

function findHome({ normalizedCards, targetCatalog }: CardsImportPreview, clientKey: string | null): CardTarget | null {
  const { card } = normalizedCards.find((known) => known.clientKey === clientKey)?.normalized?.reference ?? {};
  const isOffered = card && targetCatalog.workspaces.some(({ workspaceId }) => workspaceId === card.workspaceId);
  return isOffered ? { workspaceId: card.workspaceId, slot: card.slot } : null;
}

/** As a request carries them: without those that are not made yet. */
export function listResolutions(projects: ProjectDecision[]): LifecycleResolutionInput[] {
  return projects.flatMap(({ resolutionRef, action, replacementProjectRef }) =>
    action === ""
      ? []
      : [{ resolutionRef, action, replacementProjectRef: action === "replace" ? replacementProjectRef : null }],
  );
}
