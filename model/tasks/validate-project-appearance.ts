import { type DashboardConfig, isValidCardId } from "../dashboard.ts";
import { isPlainObject, ownMember } from "../json.ts";
import { collectProjectCatalog, collectReferencedProjectIds } from "./selectors.ts";
import { PROJECT_COLORS, type TaskState } from "./state.ts";
import { refuse } from "./validation-error.ts";

/** Every project that tasks name has its record, marked as detached exactly when it has left the dashboard. */
export function validateProjectAppearance(state: TaskState, config: DashboardConfig | null): void {
  const catalog = collectProjectCatalog(config);
  for (const [projectId, record] of Object.entries(state.projectAppearance)) {
    if (!isValidCardId(projectId)) {
      const message = `projectAppearance содержит некорректный card ID: ${projectId}`;
      refuse("TASK_PROJECT_APPEARANCE_ID_INVALID", message, { projectId });
    }
    const intact =
      isPlainObject(record) &&
      PROJECT_COLORS.includes(record.color) &&
      typeof record.lastKnownTitle === "string" &&
      typeof record.lastKnownIcon === "string" &&
      typeof record.detached === "boolean";
    if (!intact) {
      const message = `projectAppearance для ${projectId} повреждён.`;
      refuse("TASK_PROJECT_APPEARANCE_RECORD_INVALID", message, { projectId });
    }
    if (config && !catalog.has(projectId) && !record.detached) {
      const message = `Отсутствующий project ${projectId} должен быть помечен detached.`;
      refuse("TASK_PROJECT_DETACHED_FLAG_INVALID", message, { projectId });
    }
  }
  for (const projectId of collectReferencedProjectIds(state)) {
    const record = ownMember(state.projectAppearance, projectId);
    if (!record) {
      const message = `Task relation ${projectId} не имеет projectAppearance.`;
      refuse("TASK_PROJECT_APPEARANCE_MISSING", message, { projectId });
    }
    if (catalog.has(projectId) && record.detached) {
      const message = `Существующий project ${projectId} ошибочно помечен detached.`;
      refuse("TASK_PROJECT_DETACHED_FLAG_INVALID", message, { projectId });
    }
  }
}
