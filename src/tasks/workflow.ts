/** The workflow that the board shows as columns, and the settings that name its statuses. */

import type {
  SettingsChanged,
  StatusChanged,
  StatusCreated,
  StatusDeleted,
  StatusesReordered,
  WorkflowReset,
} from "../../model/tasks/api.ts";
import { createDefaultSettings, createDefaultStatuses } from "../../model/tasks/defaults.ts";
import { spaceStatuses } from "../../model/tasks/moves.ts";
import { compareTasks, getTasksByStatus } from "../../model/tasks/order.ts";
import { getTerminalStatus } from "../../model/tasks/selectors.ts";
import { DATE_FIELDS, type StatusRecord, type TaskState } from "../../model/tasks/state.ts";
import {
  assertAllowedFields,
  assertObject,
  type Clock,
  createStatusId,
  getStatusOrThrow,
  nowIso,
  requireString,
  serviceError,
} from "./input.ts";
import type { RunMutation } from "./operations.ts";
import { buildWorkflowSlice } from "./public-state.ts";
import { normalizeSettingsPatch } from "./settings-patch.ts";
import {
  appendTasks,
  assertStatusNotUsedBySettings,
  assertWorkingMigrationTarget,
  migrateTasksBetweenStatuses,
  redirectTrashedTasks,
  vacateStatus,
} from "./status-migration.ts";
import { chooseCustomStatusPosition, isWorking, requirePosition, requireWorkingOrder } from "./status-order.ts";

export function createWorkflowOperations(runMutation: RunMutation, now: Clock) {
  return {
    async updateSettings(patch: unknown, expectedRevision: number): Promise<SettingsChanged> {
      return runMutation(expectedRevision, "task_settings_update", (state) => {
        state.settings = normalizeSettingsPatch(state, patch);
        return { settings: state.settings, workflow: buildWorkflowSlice(state) };
      });
    },

    async createStatus(payload: unknown, expectedRevision: number): Promise<StatusCreated> {
      assertObject(payload, "TASK_STATUS_PAYLOAD_INVALID");
      assertAllowedFields(payload, ["label", "color", "position", "enabled"], "TASK_STATUS_CREATE_FIELD_FORBIDDEN");
      return runMutation(expectedRevision, "task_status_create", (state) => {
        const { label, color = "gray", position, enabled = true } = payload;
        const status: StatusRecord = {
          id: createStatusId(),
          systemKey: null,
          label: requireLabel(label),
          color: requireString(color, "color", { required: true }),
          position: 0,
          enabled: requireEnabled(enabled),
          protected: false,
          terminalType: null,
        };
        status.position =
          position === undefined ? chooseCustomStatusPosition(state) : requirePosition(state, position, status);
        state.statuses.push(status);
        return { status, workflow: buildWorkflowSlice(state) };
      });
    },

    async updateStatus(statusId: string, patch: unknown, expectedRevision: number): Promise<StatusChanged> {
      assertObject(patch, "TASK_STATUS_PAYLOAD_INVALID");
      const fields = ["label", "color", "position", "enabled", "migrationTargetStatusId", "workflowSettingsPatch"];
      assertAllowedFields(patch, fields, "TASK_STATUS_UPDATE_FIELD_FORBIDDEN");
      if (Object.keys(patch).length === 0) {
        serviceError("Status patch не содержит изменений.", "TASK_STATUS_PATCH_EMPTY");
      }
      return runMutation(expectedRevision, "task_status_update", (state) => {
        const status = getStatusOrThrow(state, statusId);
        const timestamp = nowIso(now);
        if (patch.label !== undefined) {
          if (status.systemKey !== null) {
            const message = "Системный status нельзя переименовать.";
            serviceError(message, "SYSTEM_STATUS_LABEL_PROTECTED", { statusId }, 409);
          }
          status.label = requireLabel(patch.label);
        }
        if (patch.color !== undefined) status.color = requireString(patch.color, "color", { required: true });
        if (patch.position !== undefined) {
          assertNotTerminal(status, "Protected terminal status нельзя переставлять.");
          status.position = requirePosition(state, patch.position, status);
        }
        // Before the status is switched off: the patch may hand its role in the settings to another one.
        if (patch.workflowSettingsPatch !== undefined) {
          state.settings = normalizeSettingsPatch(state, patch.workflowSettingsPatch);
        }
        let migratedTaskCount = 0;
        if (patch.enabled !== undefined) {
          const enabled = requireEnabled(patch.enabled);
          assertNotTerminal(status, "Protected terminal status нельзя включать или выключать.");
          if (!enabled) migratedTaskCount = vacateStatus(state, status, patch.migrationTargetStatusId, timestamp);
          status.enabled = enabled;
        }
        if (patch.migrationTargetStatusId !== undefined && patch.enabled !== false) {
          const message = "migrationTargetStatusId используется только при enabled=false.";
          serviceError(message, "STATUS_MIGRATION_TARGET_UNEXPECTED");
        }
        return { status, migratedTaskCount, workflow: buildWorkflowSlice(state) };
      });
    },

    async deleteStatus(statusId: string, payload: unknown, expectedRevision: number): Promise<StatusDeleted> {
      assertObject(payload, "TASK_STATUS_DELETE_PAYLOAD_INVALID");
      const fields = ["targetStatusId", "workflowSettingsPatch"];
      assertAllowedFields(payload, fields, "TASK_STATUS_DELETE_FIELD_FORBIDDEN");
      return runMutation(expectedRevision, "task_status_delete", (state) => {
        const status = getStatusOrThrow(state, statusId);
        if (status.systemKey !== null || status.protected) {
          serviceError("Удалять можно только custom status.", "PROTECTED_STATUS", { statusId }, 409);
        }
        if (payload.workflowSettingsPatch !== undefined) {
          state.settings = normalizeSettingsPatch(state, payload.workflowSettingsPatch);
        }
        assertStatusNotUsedBySettings(state, statusId);
        const timestamp = nowIso(now);
        const target =
          payload.targetStatusId === undefined
            ? null
            : assertWorkingMigrationTarget(state, payload.targetStatusId, "targetStatusId", statusId);
        const taskCount = getTasksByStatus(state, statusId).length;
        if (taskCount > 0 && !target) {
          const message = "Непустой status требует targetStatusId для миграции.";
          serviceError(message, "STATUS_HAS_TASKS", { statusId, taskCount }, 409);
        }
        const migratedTaskCount = target ? migrateTasksBetweenStatuses(state, statusId, target, timestamp) : 0;
        redirectTrashedTasks(state, new Set([statusId]), target?.id ?? state.settings.defaultStatusId, timestamp);
        state.statuses = state.statuses.filter(({ id }) => id !== statusId);
        return { deletedStatusId: statusId, migratedTaskCount, workflow: buildWorkflowSlice(state) };
      });
    },

    async reorderStatuses(payload: unknown, expectedRevision: number): Promise<StatusesReordered> {
      assertObject(payload, "TASK_STATUS_REORDER_PAYLOAD_INVALID");
      assertAllowedFields(payload, ["orderedStatusIds"], "TASK_STATUS_REORDER_FIELD_FORBIDDEN");
      const { orderedStatusIds } = payload;
      if (!Array.isArray(orderedStatusIds)) {
        serviceError("orderedStatusIds должен быть массивом.", "TASK_STATUS_ORDER_INVALID", null, 422);
      }
      return runMutation(expectedRevision, "task_status_reorder", (state) => {
        const workingStatuses = requireWorkingOrder(state, orderedStatusIds);
        const terminalStatuses = [getTerminalStatus(state, "done"), getTerminalStatus(state, "trash")];
        spaceStatuses([...workingStatuses, ...terminalStatuses.filter((status) => status !== null)]);
        return { workflow: buildWorkflowSlice(state) };
      });
    },

    async resetWorkflow(payload: unknown, expectedRevision: number): Promise<WorkflowReset> {
      assertObject(payload, "TASK_WORKFLOW_RESET_PAYLOAD_INVALID");
      assertAllowedFields(payload, ["migrationTargetStatusId"], "TASK_WORKFLOW_RESET_FIELD_FORBIDDEN");
      return runMutation(expectedRevision, "task_workflow_reset", (state) => {
        const statuses = createDefaultStatuses();
        const target = requireResetTarget(statuses, payload.migrationTargetStatusId);
        const removedIds = new Set(state.statuses.map(({ id }) => id));
        for (const { id } of statuses) removedIds.delete(id);
        const timestamp = nowIso(now);

        state.statuses = statuses;
        const tasks = state.tasks.filter((task) => removedIds.has(task.statusId)).sort(compareTasks);
        const migratedTaskCount = appendTasks(state, tasks, target, timestamp);
        redirectTrashedTasks(state, removedIds, target.id, timestamp);
        resetStatusRoles(state);
        return { migratedTaskCount, removedCustomStatusCount: removedIds.size, workflow: buildWorkflowSlice(state) };
      });
    },
  };
}

function requireLabel(value: unknown): string {
  return requireString(value, "label", { required: true, maxLength: 80 });
}

function requireEnabled(value: unknown): boolean {
  if (typeof value === "boolean") return value;
  return serviceError("enabled должен быть boolean.", "TASK_STATUS_ENABLED_INVALID", null, 422);
}

function assertNotTerminal(status: StatusRecord, message: string): void {
  if (isWorking(status) && !status.protected) return;
  serviceError(message, "PROTECTED_STATUS", { statusId: status.id }, 409);
}

function requireResetTarget(statuses: StatusRecord[], value: unknown = "status_backlog"): StatusRecord {
  const migrationTargetStatusId = requireString(value, "migrationTargetStatusId", { required: true });
  const target = statuses.filter(isWorking).find(({ id }) => id === migrationTargetStatusId);
  if (target) return target;
  const message = "Reset migration target должен быть системным рабочим status.";
  return serviceError(message, "STATUS_MIGRATION_TARGET_INVALID", { migrationTargetStatusId }, 422);
}

/** The roles return to the system statuses; what the user chose beside them stays. */
function resetStatusRoles(state: TaskState): void {
  const { defaultStatusId, doneStatusId, trashStatusId, dateFields } = createDefaultSettings();
  for (const name of DATE_FIELDS) {
    const { milestoneStatusId } = dateFields[name];
    dateFields[name] = { ...state.settings.dateFields[name], milestoneStatusId };
  }
  state.settings = { ...state.settings, defaultStatusId, doneStatusId, trashStatusId, dateFields };
}
