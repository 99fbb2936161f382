/** The changes of a single task. */

import { isPlainObject } from "../../../model/json.ts";
import type * as Api from "../../../model/tasks/api.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import { refusal } from "../api-error.ts";
import type { TasksApi } from "../requests.ts";
import { deleteTaskFromSnapshot, replaceTask, type TaskSnapshot } from "../snapshot.ts";
import type { MutationCommand } from "../store/changes.ts";
import type { TaskStore } from "../store/store.ts";
import {
  applyOptimisticTaskPatch,
  updateOptimisticMove,
  updateOptimisticRestore,
  updateOptimisticTrash,
} from "./optimistic.ts";
import { isMoveNoop, normalizeMovePlacement, type Placement } from "./placement.ts";

/** The answer to a move that would have changed nothing, and was not sent. */
export interface SkippedMove {
  skipped: true;
  revision: number | null;
  task: TaskRecord | null;
}

export function createTaskChanges(api: TasksApi, store: TaskStore) {
  const current = () => store.getState().snapshot;

  function changeTask(
    action: string,
    taskId: string,
    change: Pick<MutationCommand<Api.TaskChanged>, "optimistic" | "request">,
  ): Promise<Api.TaskChanged> {
    return store.mutate({ action, taskId, ...change, reconcile: reconcileTask });
  }

  return {
    createTask: (payload: Api.CreateTaskPayload): Promise<Api.TaskChanged> =>
      store.mutate({
        action: "create",
        request: (revision) => api.createTask(payload, revision),
        reconcile: reconcileTask,
        findStored({ revision, tasks }, before) {
          const isNew = ({ id, title }: TaskRecord) => title === payload.title.trim() && !store.getTask(id, before);
          const task = tasks.find(isNew);
          return task ? { revision: Number(revision), task } : null;
        },
      }),

    updateTask: (taskId: string, patch: Api.UpdateTaskPayload) =>
      changeTask("update", taskId, {
        optimistic: (draft) => applyOptimisticTaskPatch(draft, taskId, patch),
        request: (revision) => api.updateTask(taskId, patch, revision),
      }),

    async moveTask(
      taskId: string,
      targetStatusId: string,
      placement: Placement = {},
    ): Promise<Api.TaskChanged | SkippedMove> {
      const { explicit, ...neighbours } = normalizeMovePlacement(placement);
      if (isMoveNoop(current(), taskId, targetStatusId, placement)) {
        return { skipped: true, revision: current().revision, task: store.getTask(taskId) };
      }
      const move = { targetStatusId, ...(explicit && neighbours) };
      return changeTask("move", taskId, {
        optimistic: (draft) => updateOptimisticMove(draft, taskId, targetStatusId, placement),
        request: (revision) => api.moveTask(taskId, move, revision),
      });
    },

    trashTask: (taskId: string) =>
      changeTask("trash", taskId, {
        optimistic: (draft) => updateOptimisticTrash(draft, taskId),
        request: (revision) => api.trashTask(taskId, revision),
      }),

    restoreTask: (taskId: string) =>
      changeTask("restore", taskId, {
        optimistic: (draft) => updateOptimisticRestore(draft, taskId),
        request: (revision) => api.restoreTask(taskId, revision),
      }),

    deleteTask: (taskId: string): Promise<Api.TaskDeleted> =>
      store.mutate({
        action: "delete",
        taskId,
        optimistic: (draft) => deleteTaskFromSnapshot(draft, taskId),
        request: (revision) => api.deleteTask(taskId, revision),
        reconcile: (draft, { deletedTaskId }) => deleteTaskFromSnapshot(draft, deletedTaskId || taskId),
      }),
  };
}

function reconcileTask(draft: TaskSnapshot, { task }: Api.TaskChanged): void {
  if (!isPlainObject(task)) throw refusal("TASK_MUTATION_RESPONSE_INVALID", "Операция с task не вернула Task.");
  replaceTask(draft, task);
}
