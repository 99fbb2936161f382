/** What a plain save of the dashboard may change: no card appears, vanishes or changes its identifier by accident. */

import { CodedError } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { normalizeConfig } from "../../model/normalize-config.ts";
import { collectCatalogDelta } from "../../model/tasks/selectors.ts";
import {
  assignMissingCardIds,
  getCardIdSet,
  getWorkspaceCardIdMap,
  inspectCardIds,
  validateWorkspaceIds,
} from "./card-ids.ts";

export function createConfigError(message: string, code: string, details: unknown = null, statusCode = 409) {
  return new CodedError(code, message, details, statusCode);
}

/**
 * The document to store: the incoming one in its normal form, every card identified. The current one is read only once
 * the incoming one is sound in itself, so that a request hears of its own faults first.
 */
export function prepareConfigForSave(incoming: unknown, readCurrent: (() => DashboardConfig) | null): DashboardConfig {
  inspectCardIds(incoming, { allowMissing: true });
  const next = normalizeConfig(incoming);
  const nextWorkspaceIds = validateWorkspaceIds(next).map((entry) => entry.workspaceId);
  const { ids, missing } = inspectCardIds(next, { allowMissing: true });

  if (readCurrent === null) {
    if (ids.size > 0) {
      throw createConfigError("Первичные card ID должен назначить backend.", "CARD_ID_UNKNOWN", {
        ids: [...ids.keys()],
      });
    }
    return identifyNewCards(next, nextWorkspaceIds);
  }

  const current = readCurrent();
  const currentIds = getWorkspaceCardIdMap(current);
  const knownIds = getCardIdSet(current);
  for (const id of ids.keys()) {
    if (!knownIds.has(id)) {
      throw createConfigError(`Frontend передал неизвестный card ID: ${id}`, "CARD_ID_UNKNOWN", { id });
    }
  }
  for (const { workspaceId, cardIndex } of missing) {
    if (currentIds.has(workspaceId)) {
      const message = `У карточки существующего Workspace "${workspaceId}" отсутствует ID.`;
      throw createConfigError(message, "CARD_ID_MISSING", { workspaceId, cardIndex });
    }
  }
  for (const [sourceWorkspaceId, workspaceIds] of currentIds) {
    const lost = [...workspaceIds].find((id) => !ids.has(id));
    if (lost && nextWorkspaceIds.includes(sourceWorkspaceId)) {
      const message = `Card ID ${lost} исчез из существующего Workspace без удаления самого Workspace.`;
      throw createConfigError(message, "CARD_ID_MISSING", { id: lost, sourceWorkspaceId });
    }
  }
  const newWorkspaceIds = nextWorkspaceIds.filter((id) => !currentIds.has(id));
  return identifyNewCards(next, newWorkspaceIds);
}

/** Tasks refer to projects, so projects come and go only together with the task file. */
export function assertProjectCatalogUnchanged(current: DashboardConfig, next: DashboardConfig): void {
  const { disappearing, appearing } = collectCatalogDelta(current, next);
  if (disappearing.length + appearing.length === 0) return;
  const message = "Изменение project catalog требует Project lifecycle preview/apply.";
  throw createConfigError(message, "PROJECT_CATALOG_CHANGE_REQUIRES_LIFECYCLE", {
    disappearingProjectIds: disappearing.map(({ id }) => id),
    appearingProjectIds: appearing.map(({ id }) => id),
  });
}

function identifyNewCards(config: DashboardConfig, allowedWorkspaceIds: string[]): DashboardConfig {
  assignMissingCardIds(config, { allowedWorkspaceIds });
  inspectCardIds(config);
  return config;
}
