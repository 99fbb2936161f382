import type { CardsApplyResult } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { isSameJson } from "../../../model/json.ts";
import type { ProjectResolutions } from "../../../model/tasks/api.ts";
import { collectCatalogDelta } from "../../../model/tasks/selectors.ts";
import type { TaskState } from "../../../model/tasks/state.ts";
import { applyLifecycleResolutions, normalizeResolutions } from "../../tasks/lifecycle-resolutions.ts";
import { syncProjectAppearance } from "../../tasks/project-links.ts";
import { collectAffectedTasks } from "../../tasks/project-resolutions.ts";
import { ImportApplyError } from "../apply-request.ts";
import type { CardsImportPayload, EffectivePlan } from "./import-payload.ts";
import { createPlan } from "./mapped-preview.ts";
import { type PlacedCard, placeCards } from "./placement.ts";

const { maxIncludedCards } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

export type ApplicablePayload = CardsImportPayload & { effectivePlan: EffectivePlan };

/**
 * Makes the change anew from the proposals and the documents as they are now, and refuses it unless it is the one that
 * was shown. Changes the given state; the dashboard is a new one.
 */
export function buildCandidate(
  config: DashboardConfig,
  state: TaskState,
  payload: ApplicablePayload,
  timestamp: string,
): { config: DashboardConfig; summary: CardsApplyResult["summary"] } {
  assertApplicableRows(payload);
  const { effectivePlan } = payload;
  const { placed, nextConfig } = placeCards(payload, config);
  const { disappearing, appearing } = collectCatalogDelta(config, nextConfig);
  const rebuiltPlan = createPlan(placed, {
    disappearingProjectIds: disappearing.map(({ id }) => id),
    appearingProjectIds: appearing.map(({ id }) => id),
    resolutions: effectivePlan.lifecycle.resolutions,
  });
  if (!isSameJson(rebuiltPlan, effectivePlan)) {
    const message = "Cards effective plan не совпал с authoritative reconstruction.";
    throw new ImportApplyError("AI_CARDS_APPLY_REGISTRY_TAMPERING", message);
  }

  const lifecycle = { disappearing, appearing, nextConfig };
  const resolutions = readResolutions(effectivePlan, lifecycle);
  const { relatedTaskIdsByProject } = collectAffectedTasks(state, disappearing);
  const countTasks = (action: "unlink" | "replace") =>
    [...relatedTaskIdsByProject].reduce(
      (total, [projectId, taskIds]) => total + (resolutions[projectId]?.action === action ? taskIds.length : 0),
      0,
    );
  const summary = {
    ...countChanges(placed),
    projectsAppeared: appearing.length,
    projectsDisappeared: disappearing.length,
    tasksReattached: collectAffectedTasks(state, appearing).affectedTasks.length,
    tasksUnlinked: countTasks("unlink"),
    tasksReplaced: countTasks("replace"),
  };
  applyLifecycleResolutions(state, lifecycle, resolutions, timestamp);
  syncRenamedProjects(state, nextConfig, placed);
  return { config: nextConfig, summary };
}

/** What a placement may still lack when somebody applies it although the page doesn't offer that. */
function assertApplicableRows({ mappings, effectivePlan }: ApplicablePayload): void {
  const included = mappings.filter(({ included }) => included);
  if (included.length < 1 || included.length > maxIncludedCards) {
    const message = "Cards Apply должен содержать от одной до трёх mapped proposals.";
    const details = { mappedProposalCount: included.length, maxIncluded: maxIncludedCards };
    throw new ImportApplyError("AI_CARDS_APPLY_LIMIT_EXCEEDED", message, details, 422);
  }
  const unplaced = included.find(({ target }) => !target);
  if (unplaced) {
    const details = { clientKey: unplaced.clientKey };
    throw new ImportApplyError("AI_CARDS_APPLY_SLOT_INVALID", "Mapped target slot недействителен.", details, 422);
  }
  const places = effectivePlan.mappings.map(({ target }) => `${target.slot} ${target.workspaceId}`);
  if (new Set(places).size < places.length) {
    const message = "Несколько proposals назначены в один target slot.";
    throw new ImportApplyError("AI_CARDS_APPLY_DUPLICATE_TARGET_SLOT", message, null, 422);
  }
}

function readResolutions(
  { lifecycle }: EffectivePlan,
  preview: Parameters<typeof normalizeResolutions>[1],
): ProjectResolutions {
  const raw = lifecycle.resolutions.map(({ projectId, action, replacementProjectId }) => [
    projectId,
    action === "replace" ? { action, replacementProjectId } : { action },
  ]);
  try {
    return normalizeResolutions(Object.fromEntries(raw), preview);
  } catch (error) {
    const message = "Project lifecycle resolution больше не применим.";
    throw new ImportApplyError("AI_CARDS_APPLY_LIFECYCLE_RESOLUTION_INVALID", message, null, 422, error);
  }
}

function countChanges(placed: PlacedCard[]) {
  return {
    appliedProposalCount: placed.length,
    affectedWorkspaceCount: new Set(placed.map(({ target }) => target.workspaceId)).size,
    affectedSlotCount: placed.length,
    cardsUpdated: placed.length,
    linksAdded: placed.reduce((total, { diff }) => total + diff.addedLinks.length, 0),
    linksRemoved: placed.reduce((total, { diff }) => total + diff.removedLinks.length, 0),
  };
}

/** Tasks show the new title and icon of a project also where no task names it now. */
function syncRenamedProjects(state: TaskState, config: DashboardConfig, placed: PlacedCard[]): void {
  const cardIds = placed.flatMap(({ card }) => card.id ?? []);
  const known = cardIds.filter((id) => Object.hasOwn(state.projectAppearance, id));
  syncProjectAppearance(state, config, known);
}
