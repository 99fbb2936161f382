import type {
  CardMapping,
  CardsImportPreview,
  CardTarget,
  LifecycleResolutionInput,
} from "../../../model/ai-bridge/cards-import.ts";
import { cloneJson } from "../../../model/json.ts";
import type { ProjectDecision } from "./lifecycle.ts";

/** What the user has decided about the cards of an answer, and the preview that it was decided on. */
export interface CardsDecisions {
  preview: CardsImportPreview;
  mappings: CardMapping[];
  projects: ProjectDecision[];
}

/** The decisions as a preview has them. A card that there is already is to stay in its place, unless the user moves it. */
export function readDecisions(preview: CardsImportPreview): CardsDecisions {
  return {
    preview,
    mappings: preview.mappings.map(({ clientKey, included, target, acknowledgements, linkDecisions }) =>
      cloneJson({
        ...{ clientKey, included, acknowledgements, linkDecisions },
        target: target ?? findHome(preview, clientKey),
      }),
    ),
    projects: preview.lifecycle.disappearingProjects.map(({ resolutionRef, selectedResolution }) => ({
      resolutionRef,
      action: selectedResolution?.action ?? "",
      replacementProjectRef: selectedResolution?.replacementProjectRef ?? null,
    })),
  };
}

/**
 * Puts the cards of a new preview where they were to go. What the user has agreed to lose counts only as long as the same
 * card stands there.
 */
export function carryPlaces(next: CardsImportPreview, { preview, mappings }: CardsDecisions): CardMapping[] {
  return readDecisions(next).mappings.map((fresh) => {
    const decided = mappings.find(({ clientKey }) => clientKey !== null && clientKey === fresh.clientKey);
    if (!decided) return fresh;
    const checksum = decided.target && findChecksum(next, decided.target);
    const isSameCard = checksum !== null && checksum === findChecksum(preview, decided.target as CardTarget);
    const hasSameLinks = listLinks(next, fresh.clientKey) === listLinks(preview, fresh.clientKey);
    return {
      ...fresh,
      included: decided.included,
      target: checksum === null ? null : decided.target,
      ...(isSameCard && { acknowledgements: decided.acknowledgements }),
      ...(hasSameLinks && {
        linkDecisions: decided.linkDecisions.map((link) => ({
          ...link,
          duplicateAcknowledged: isSameCard && link.duplicateAcknowledged,
        })),
      }),
    };
  });
}

function findHome(preview: CardsImportPreview, clientKey: string | null): CardTarget | null {
  const proposal = preview.normalizedCards.find((known) => known.clientKey === clientKey)?.normalized;
  if (!proposal?.reference.card) return null;
  const { workspaceId, slot } = proposal.reference.card;
  return findChecksum(preview, { workspaceId, slot }) === null ? null : { workspaceId, slot };
}

/** Null where there is no such place any more. */
function findChecksum({ targetCatalog }: CardsImportPreview, { workspaceId, slot }: CardTarget): string | null {
  const workspace = targetCatalog.workspaces.find((known) => known.workspaceId === workspaceId);
  return workspace?.slots[slot - 1]?.cardChecksum ?? null;
}

function listLinks({ normalizedCards }: CardsImportPreview, clientKey: string | null): string {
  const card = normalizedCards.find((known) => known.clientKey === clientKey)?.normalized;
  return JSON.stringify(card?.links.map((link) => [link.clientKey, link.url]));
}

/** What was decided about the tasks of leaving projects, under the names that a new preview has for them. */
export function carryProjects(next: CardsImportPreview, { preview, projects }: CardsDecisions): ProjectDecision[] {
  const before = preview.lifecycle;
  return next.lifecycle.disappearingProjects.flatMap(({ projectId, resolutionRef }) => {
    const decided = projects[before.disappearingProjects.findIndex((project) => project.projectId === projectId)];
    if (!decided?.action) return [];
    if (decided.action !== "replace") return { ...decided, resolutionRef };
    const replacement = before.replacementProjects.find(
      ({ projectRef }) => projectRef === decided.replacementProjectRef,
    );
    const successor = next.lifecycle.replacementProjects.find(
      ({ title, icon, color }) =>
        title === replacement?.title && icon === replacement.icon && color === replacement.color,
    );
    return successor ? { ...decided, resolutionRef, replacementProjectRef: successor.projectRef } : [];
  });
}

/** As a request carries them: without those that are not made yet. */
export function listResolutions(projects: ProjectDecision[]): LifecycleResolutionInput[] {
  return projects.flatMap(({ resolutionRef, action, replacementProjectRef }) =>
    action === ""
      ? []
      : [{ resolutionRef, action, replacementProjectRef: action === "replace" ? replacementProjectRef : null }],
  );
}
