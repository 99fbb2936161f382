import type { CardMapping, CardsImportIssue, LifecycleResolution } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { compareIssues } from "../answers/issues.ts";
import { checksumValue } from "../stable-json.ts";
import { createTargetCatalog } from "./card-views.ts";
import { createCardsIssue } from "./cards-issues.ts";
import {
  type CardsImportPayload,
  type DataChecksums,
  type EffectivePlan,
  PREVIEW_FRAME,
  type PreviewBody,
} from "./import-payload.ts";
import { buildLifecycle, type LifecyclePlan } from "./lifecycle.ts";
import { viewMapping } from "./mapping-view.ts";
import { type PlacedCard, placeCards } from "./placement.ts";
import { viewProposal } from "./preview.ts";
import { listRejectedLinks } from "./proposed-links.ts";

const { maxIncludedCards } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** What all the rows together would do to the dashboard and to tasks. Nothing is written. */
export function buildMappedPreview(
  payload: CardsImportPayload,
  data: TasksContext,
  checksums: DataChecksums,
  lifecycleResolutions: LifecycleResolution[],
): { body: PreviewBody; payload: Omit<CardsImportPayload, "previewChecksum"> } {
  const { cards, mappings, validationWarnings } = payload;
  const { placed, nextConfig } = placeCards(payload, data.config);
  const {
    preview: lifecycle,
    plan,
    numbers: projectNumbers,
  } = buildLifecycle(data, nextConfig, lifecycleResolutions, payload.projectNumbers);
  const views = cards.map((card, index) => viewMapping(card, mappings[index] as CardMapping, placed, data.state));
  const includedCount = mappings.filter(({ included }) => included).length;
  const errors = [
    ...findGlobalIssues(includedCount, lifecycle.unresolvedCount),
    ...views.flatMap((view) => view.errors),
  ].sort(compareIssues);
  const isReady = includedCount > 0 && errors.length === 0;
  const completeState = validationWarnings.length > 0 ? "warning" : "ready";
  const effectivePlan = createPlan(placed, plan);
  const rejectedValues = listRejectedLinks(cards);
  const shared = {
    binding: { ...checksums, tasksBindingRequired: lifecycle.required },
    input: payload.input,
    promptContext: payload.promptContext,
  };
  const body: PreviewBody = {
    ...PREVIEW_FRAME,
    state: isReady ? completeState : includedCount > 0 ? "conflict" : "unmapped",
    readyForStage7B: isReady,
    ...shared,
    summary: {
      ...countPlaces(placed),
      proposalCardCount: cards.length,
      proposalLinkCount: cards.reduce((total, { links }) => total + links.length, 0),
      includedProposalCount: includedCount,
      unmappedProposalCount: includedCount - placed.length,
      lifecycleResolutionCount: lifecycleResolutions.length,
      rejectedValueCount: rejectedValues.length,
      omittedUnsafeValueCount: rejectedValues.length,
    },
    normalizedCards: cards.map((card) => ({
      sourceIndex: card.sourceIndex,
      clientKey: card.clientKey,
      normalized: viewProposal(card),
    })),
    targetCatalog: createTargetCatalog(data.config),
    mappings: views,
    lifecycle,
    errors,
    warnings: validationWarnings,
    rejectedValues,
    omittedUnsafeValues: rejectedValues.map(({ sourceIndex, clientKey, rawValueOmitted }) => ({
      sourceIndex,
      clientKey,
      rawValueOmitted,
    })),
    checksums: {
      schemaChecksum: payload.schemaChecksum,
      normalizedPayloadChecksum: payload.normalizedPayloadChecksum,
      mappingChecksum: checksumValue(mappings),
      lifecycleChecksum: checksumValue(lifecycle),
      planChecksum: checksumValue(effectivePlan),
    },
  };
  return { body, payload: { ...payload, ...shared, effectivePlan, projectNumbers } };
}

/** What the apply has to find again, in every detail. */
export function createPlan(placed: PlacedCard[], lifecycle: LifecyclePlan): EffectivePlan {
  const mappings = placed.map(({ mapping: { clientKey }, target, card }) => {
    return { clientKey, target, cardChecksum: checksumValue(card) };
  });
  return { mappings, lifecycle };
}

function findGlobalIssues(includedCount: number, unresolvedCount: number): CardsImportIssue[] {
  const issues: CardsImportIssue[] = [];
  if (includedCount === 0) {
    const message = "Включите хотя бы одну proposal card.";
    issues.push(createCardsIssue("AI_CARDS_IMPORT_SELECTION_EMPTY", message, { path: "mappings" }));
  }
  if (includedCount > maxIncludedCards) {
    const message = "В один будущий Apply можно включить не более трёх proposal cards.";
    const details = { maxIncluded: maxIncludedCards };
    issues.push(createCardsIssue("AI_CARDS_IMPORT_MAPPING_LIMIT_EXCEEDED", message, { path: "mappings", details }));
  }
  if (unresolvedCount > 0) {
    const message = "Project lifecycle требует решения для исчезающих проектов.";
    const place = { path: "lifecycleResolutions" };
    issues.push(createCardsIssue("AI_CARDS_IMPORT_LIFECYCLE_RESOLUTION_MISSING", message, place));
  }
  return issues;
}

function countPlaces(placed: PlacedCard[]) {
  return {
    mappedProposalCount: placed.length,
    targetWorkspaceCount: new Set(placed.map(({ target }) => target.workspaceId)).size,
    targetSlotCount: new Set(placed.map(({ occupant }) => occupant)).size,
    destructiveOperationCount: placed.filter(({ diff }) => diff.destructive).length,
  };
}
