import type { CardRecord, DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson, isPlainObject, type JsonObject } from "../../model/json.ts";
import type { LifecycleOperation } from "../../model/tasks/api.ts";
import { OPERATION_TYPES, refuse } from "./lifecycle-input.ts";

/** The dashboard as the operation leaves it. */
export function buildNextConfig(config: DashboardConfig, operation: LifecycleOperation): DashboardConfig {
  const next = cloneJson(config);
  if (operation.type === OPERATION_TYPES.SET_CARD_KIND) setCardKind(next, operation);
  else deleteArchivedWorkspace(next, operation.workspaceId);
  return next;
}

function setCardKind(
  { workspaces }: DashboardConfig,
  { cardId, nextKind }: Extract<LifecycleOperation, { cardId: string }>,
): void {
  const card = workspaces.flatMap(({ blocks }) => blocks).find(({ id }) => id === cardId);
  if (!card) {
    refuse("PROJECT_LIFECYCLE_CARD_NOT_FOUND", `Карточка ${cardId} не найдена.`, { cardId }, 404);
  }
  const currentKind = card.kind === "project" ? "project" : "collection";
  if (currentKind === nextKind) {
    const message = `Карточка ${cardId} уже имеет kind ${nextKind}.`;
    refuse("PROJECT_LIFECYCLE_NO_CHANGE", message, { cardId, currentKind, nextKind }, 409);
  }
  card.kind = nextKind;
  if (nextKind === "project") card.projectMeta = projectMetaOf(card);
}

/** A card that was a project before returns with the status that it had. */
function projectMetaOf({ projectMeta }: CardRecord): CardRecord["projectMeta"] {
  const meta: JsonObject = isPlainObject(projectMeta) ? projectMeta : {};
  const status = typeof meta.status === "string" ? meta.status.trim() : "";
  return { ...meta, status: status || "active" } as CardRecord["projectMeta"];
}

function deleteArchivedWorkspace(config: DashboardConfig, workspaceId: string): void {
  const workspace = config.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace) {
    const message = `Workspace ${workspaceId} не найден.`;
    refuse("PROJECT_LIFECYCLE_WORKSPACE_NOT_FOUND", message, { workspaceId }, 404);
  }
  if (!workspace.archived) {
    const message = "Permanent delete доступен только для архивного Workspace.";
    refuse("PROJECT_LIFECYCLE_WORKSPACE_NOT_ARCHIVED", message, { workspaceId }, 409);
  }
  const remaining = config.workspaces.filter((other) => other !== workspace);
  const fallback = remaining.find(({ archived }) => !archived) ?? remaining[0];
  if (!fallback) {
    const message = "Нельзя удалить последний Workspace.";
    refuse("PROJECT_LIFECYCLE_LAST_WORKSPACE_DELETE_FORBIDDEN", message, { workspaceId }, 409);
  }
  config.workspaces = remaining;
  if (!remaining.some(({ id }) => id === config.activeWorkspaceId)) config.activeWorkspaceId = fallback.id;
}
