/** The changes of the workflow, which answer with all of it. */

import type * as Api from "../../../model/tasks/api.ts";
import type { TasksApi } from "../requests.ts";
import { replaceWorkflow } from "../snapshot.ts";
import type { MutationCommand } from "../store/changes.ts";
import type { TaskStore } from "../store/store.ts";
import { applyOptimisticSettingsPatch, applyOptimisticStatusOrder, applyOptimisticStatusPatch } from "./optimistic.ts";

type WorkflowReply = { revision: number; workflow: Api.WorkflowSlice };

export function createWorkflowChanges(api: TasksApi, store: Pick<TaskStore, "mutate" | "getState">) {
  const changeWorkflow = <Reply extends WorkflowReply>(
    change: Pick<MutationCommand<Reply>, "action" | "optimistic" | "request">,
  ) => store.mutate<Reply>({ ...change, reconcile: (draft, { workflow }) => replaceWorkflow(draft, workflow) });

  return {
    updateWorkflowSettings: (patch: Api.SettingsPatch) =>
      changeWorkflow<Api.SettingsChanged>({
        action: "workflow-settings",
        optimistic: (draft) => applyOptimisticSettingsPatch(draft, patch),
        request: (revision) => api.updateSettings(patch, revision),
      }),

    createWorkflowStatus: (payload: Api.CreateStatusPayload) =>
      changeWorkflow<Api.StatusCreated>({
        action: "workflow-status-create",
        request: (revision) => api.createStatus(payload, revision),
      }),

    updateWorkflowStatus: (statusId: string, patch: Api.UpdateStatusPayload) =>
      changeWorkflow<Api.StatusChanged>({
        action: "workflow-status-update",
        optimistic: (draft) => applyOptimisticStatusPatch(draft, statusId, patch),
        request: (revision) => api.updateStatus(statusId, patch, revision),
      }),

    deleteWorkflowStatus: (statusId: string, payload: Api.DeleteStatusPayload = {}) =>
      changeWorkflow<Api.StatusDeleted>({
        action: "workflow-status-delete",
        request: (revision) => api.deleteStatus(statusId, payload, revision),
      }),

    reorderWorkflowStatuses: (orderedStatusIds: string[]) =>
      changeWorkflow<Api.StatusesReordered>({
        action: "workflow-status-reorder",
        optimistic: (draft) => applyOptimisticStatusOrder(draft, orderedStatusIds),
        request: (revision) => api.reorderStatuses(orderedStatusIds, revision),
      }),

    resetWorkflow: (payload: Api.ResetWorkflowPayload = {}) =>
      changeWorkflow<Api.WorkflowReset>({
        action: "workflow-reset",
        request: (revision) => api.resetWorkflow(payload, revision),
      }),
  };
}
