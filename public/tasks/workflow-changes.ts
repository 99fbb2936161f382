/** The changes of the workflow, which answer with all of it. */

import type * as Api from "../../model/tasks/api.ts";
import type { StatusRecord } from "../../model/tasks/state.ts";
import type { TasksApi } from "./requests.ts";
import type { MutationCommand } from "./store/changes.ts";
import { createCreationMemory, holdsSent } from "./store/lost-answers.ts";
import {
  applyOptimisticSettingsPatch,
  applyOptimisticStatusOrder,
  applyOptimisticStatusPatch,
} from "./store/optimistic.ts";
import { replaceWorkflow, type TaskSnapshot } from "./store/snapshot.ts";
import type { TaskStore } from "./store/store.ts";

type WorkflowReply = { revision: number; workflow: Api.WorkflowSlice };

interface WorkflowChange<Reply extends WorkflowReply>
  extends Pick<MutationCommand<Reply>, "action" | "optimistic" | "request" | "mayKeepRevision"> {
  /** After a lost answer: the facts that it had beside the workflow, if the tasks loaded since show the change. */
  findFacts?(loaded: TaskSnapshot, before: TaskSnapshot): Omit<Reply, keyof WorkflowReply> | null;
}

export function createWorkflowChanges(api: TasksApi, store: Pick<TaskStore, "mutate" | "getState">) {
  const creations = createCreationMemory<StatusRecord, Api.StatusCreated>({
    list: ({ statuses }) => statuses,
    read: ({ status }) => status,
    answer: (status, loaded) => answerWith({ status }, loaded),
  });
  const changeWorkflow = <Reply extends WorkflowReply>({ findFacts, ...change }: WorkflowChange<Reply>) =>
    store.mutate<Reply>({
      ...change,
      reconcile: (draft, { workflow }) => replaceWorkflow(draft, workflow),
      findStored(loaded, before) {
        const facts = findFacts?.(loaded, before);
        return facts && loaded.revision !== before.revision ? answerWith<Reply>(facts, loaded) : null;
      },
    });

  return {
    updateWorkflowSettings: (patch: Api.SettingsPatch) =>
      changeWorkflow<Api.SettingsChanged>({
        action: "workflow-settings",
        optimistic: (draft) => applyOptimisticSettingsPatch(draft, patch),
        request: (revision) => api.updateSettings(patch, revision),
        findFacts: ({ settings }) =>
          holdsSent(settings, patch) ? { settings: settings as Api.SettingsChanged["settings"] } : null,
      }),

    createWorkflowStatus: (payload: Api.CreateStatusPayload) =>
      changeWorkflow<Api.StatusCreated>({
        action: "workflow-status-create",
        request: (revision) =>
          creations.create(payload, store.getState().snapshot, () => api.createStatus(payload, revision)),
        mayKeepRevision: true,
        findFacts: (loaded, before) => creations.findLost(payload, loaded, before),
      }),

    updateWorkflowStatus: (statusId: string, patch: Api.UpdateStatusPayload) =>
      changeWorkflow<Api.StatusChanged>({
        action: "workflow-status-update",
        optimistic: (draft) => applyOptimisticStatusPatch(draft, statusId, patch),
        request: (revision) => api.updateStatus(statusId, patch, revision),
        findFacts({ statuses }, before) {
          const { migrationTargetStatusId, workflowSettingsPatch, ...fields } = patch;
          const status = statuses.find(({ id }) => id === statusId);
          const migratedTaskCount = patch.enabled === false ? countTasks(before, statusId) : 0;
          return status && holdsSent(status, fields) ? { status, migratedTaskCount } : null;
        },
      }),

    deleteWorkflowStatus: (statusId: string, payload: Api.DeleteStatusPayload = {}) =>
      changeWorkflow<Api.StatusDeleted>({
        action: "workflow-status-delete",
        request: (revision) => api.deleteStatus(statusId, payload, revision),
        findFacts: ({ statuses }, before) =>
          statuses.some(({ id }) => id === statusId)
            ? null
            : { deletedStatusId: statusId, migratedTaskCount: countTasks(before, statusId) },
      }),

    reorderWorkflowStatuses: (orderedStatusIds: string[]) =>
      changeWorkflow<Api.StatusesReordered>({
        action: "workflow-status-reorder",
        optimistic: (draft) => applyOptimisticStatusOrder(draft, orderedStatusIds),
        request: (revision) => api.reorderStatuses(orderedStatusIds, revision),
        findFacts({ statuses }) {
          const working = statuses.filter(({ terminalType }) => terminalType === null);
          const ids = working.sort((left, right) => left.position - right.position).map(({ id }) => id);
          return holdsSent(ids, orderedStatusIds) ? {} : null;
        },
      }),

    resetWorkflow: (payload: Api.ResetWorkflowPayload = {}) =>
      changeWorkflow<Api.WorkflowReset>({
        action: "workflow-reset",
        request: (revision) => api.resetWorkflow(payload, revision),
      }),
  };
}

/** As the server would have answered. */
function answerWith<Reply extends WorkflowReply>(facts: Omit<Reply, keyof WorkflowReply>, loaded: TaskSnapshot): Reply {
  return { ...facts, revision: loaded.revision, workflow: loaded } as unknown as Reply;
}

function countTasks({ tasks }: TaskSnapshot, statusId: string): number {
  return tasks.filter((task) => task.statusId === statusId).length;
}
