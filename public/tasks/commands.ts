/** Everything that a task screen can do to the tasks: no screen sends a request itself. */

import { isPlainObject } from "../../model/json.ts";
import type * as Api from "../../model/tasks/api.ts";
import type { ProjectColor, TaskRecord } from "../../model/tasks/state.ts";
import { TasksApiError } from "./api-error.ts";
import { type CommandOptions, createCommandRunner, type Notify } from "./command-runner.ts";
import type { TasksApi } from "./requests.ts";
import type { MutationCommand } from "./store/changes.ts";
import { createCreationMemory, findChangedTask, holdsSent, type TaskTest } from "./store/lost-answers.ts";
import {
  applyOptimisticTaskPatch,
  updateOptimisticMove,
  updateOptimisticRestore,
  updateOptimisticTrash,
} from "./store/optimistic.ts";
import { isMoveNoop, normalizeMovePlacement } from "./store/placement.ts";
import {
  deleteTaskFromSnapshot,
  editRecord,
  replaceProject,
  replaceSnapshot,
  replaceTask,
  type TaskSnapshot,
} from "./store/snapshot.ts";
import type { TaskStore } from "./store/store.ts";
import { formatTaskKey } from "./task-texts.ts";
import { createWorkflowChanges } from "./workflow-changes.ts";

export interface CommandSurroundings {
  api: TasksApi;
  store: TaskStore;
  notify: Notify;
}

/** Which tasks the moved one is to stand between; with neither named it goes to the end. */
export type Placement = Partial<Pick<Api.MoveTaskPayload, "beforeTaskId" | "afterTaskId">>;

/** The answer to a move that would have changed nothing, and was not sent. */
export interface SkippedMove {
  skipped: true;
  revision: number | null;
  task: TaskRecord | null;
}

export type TaskCommands = ReturnType<typeof createTaskCommands>;

/**
 * The plain commands fail with the error for their caller. Those that begin with `execute` tell the user of success and
 * failure; their caller only looks at the answer.
 */
export function createTaskCommands({ api, store, notify }: CommandSurroundings) {
  const tasks = createTaskChanges(api, store);
  const workflow = createWorkflowChanges(api, store);
  const { execute, executeResult } = createCommandRunner(notify, () => store.getState().error === null);
  const { updateTask, createTask, moveTask, updateProjectColor } = tasks;

  const selectAttachmentPath = (type: "file" | "folder") => api.selectLocalPath(type);
  const openAttachment = (taskId: string, attachmentId: string) => api.openAttachment(taskId, attachmentId);

  return Object.freeze({
    ...tasks,
    ...workflow,
    isMoveNoop,
    selectAttachmentPath,
    openAttachment,
    openTaskDetails: (taskId: string) => store.setSelectedTaskId(taskId),

    execute,
    executeWorkflow: execute,

    executeCreateTask: (payload: Api.CreateTaskPayload, options?: CommandOptions) =>
      executeResult(() => createTask(payload), "Task создан.", options),

    executeUpdateTask: (taskId: string, patch: Api.UpdateTaskPayload, options?: CommandOptions) =>
      executeResult(() => updateTask(taskId, patch), `${formatTaskKey(store.getTask(taskId))} сохранён.`, options),

    executeMove(taskId: string, targetStatusId: string, placement: Placement = {}, options?: CommandOptions) {
      const task = store.getTask(taskId);
      const target = store.getStatusMap().get(targetStatusId);
      const message = task && target ? `${formatTaskKey(task)} перемещён в «${target.label}».` : "Task перемещён.";
      return execute(() => moveTask(taskId, targetStatusId, placement), message, options);
    },

    executeUpdateProjectColor(projectId: string, color: ProjectColor, options?: CommandOptions) {
      const title = store.getProjectMap().get(projectId)?.title || "Проект";
      return executeResult(() => updateProjectColor(projectId, color), `Цвет проекта «${title}» обновлён.`, options);
    },

    executeOpenAttachment: (taskId: string, attachmentId: string, options?: CommandOptions) =>
      executeResult(() => openAttachment(taskId, attachmentId), "", { ...options, notifySuccess: false }),

    executeSelectAttachmentPath: (type: "file" | "folder") => executeResult(() => selectAttachmentPath(type), ""),
  });
}

function createTaskChanges(api: TasksApi, store: TaskStore) {
  const creations = createCreationMemory<TaskRecord, Api.TaskChanged>({
    list: ({ tasks }) => tasks,
    read: ({ task }) => task,
    answer: (task, { revision }) => ({ revision: Number(revision), task }),
  });
  const current = () => store.getState().snapshot;

  function changeTask(
    action: string,
    taskId: string,
    {
      isAsWanted,
      ...change
    }: Pick<MutationCommand<Api.TaskChanged>, "optimistic" | "request"> & { isAsWanted: TaskTest },
  ): Promise<Api.TaskChanged> {
    const findStored = findChangedTask(taskId, isAsWanted);
    return store.mutate({ action, taskId, ...change, reconcile: reconcileTask, findStored });
  }

  return {
    createTask: (payload: Api.CreateTaskPayload): Promise<Api.TaskChanged> =>
      store.mutate({
        action: "create",
        request: (revision) => creations.create(payload, current(), () => api.createTask(payload, revision)),
        reconcile: reconcileTask,
        mayKeepRevision: true,
        findStored: (loaded, before) => creations.findLost(payload, loaded, before),
      }),

    /** The task of a creation that looked lost, if it has come up since. */
    findLateTask: (payload: Api.CreateTaskPayload) => creations.findCreated(payload, current())?.task ?? null,

    updateTask: (taskId: string, patch: Api.UpdateTaskPayload) =>
      changeTask("update", taskId, {
        optimistic: (draft) => applyOptimisticTaskPatch(draft, taskId, patch),
        request: (revision) => api.updateTask(taskId, patch, revision),
        isAsWanted: (task) => holdsSent(task, patch),
      }),

    async moveTask(
      taskId: string,
      targetStatusId: string,
      placement: Placement = {},
    ): Promise<Api.TaskChanged | SkippedMove> {
      const { explicit, ...neighbours } = normalizeMovePlacement(placement);
      if (explicit && isMoveNoop(current(), taskId, targetStatusId, placement)) {
        return { skipped: true, revision: current().revision, task: store.getTask(taskId) };
      }
      const move = { targetStatusId, ...(explicit ? neighbours : {}) };
      return changeTask("move", taskId, {
        optimistic: (draft) => updateOptimisticMove(draft, taskId, targetStatusId, placement),
        request: (revision) => api.moveTask(taskId, move, revision),
        isAsWanted: (task) => task.statusId === targetStatusId,
      });
    },

    trashTask: (taskId: string) =>
      changeTask("trash", taskId, {
        optimistic: (draft) => updateOptimisticTrash(draft, taskId),
        request: (revision) => api.trashTask(taskId, revision),
        isAsWanted: (task, loaded) => task.statusId === store.getTrashStatus(loaded)?.id,
      }),

    restoreTask: (taskId: string) =>
      changeTask("restore", taskId, {
        optimistic: (draft) => updateOptimisticRestore(draft, taskId),
        request: (revision) => api.restoreTask(taskId, revision),
        isAsWanted: (task, loaded) => task.statusId !== store.getTrashStatus(loaded)?.id,
      }),

    deleteTask: (taskId: string): Promise<Api.TaskDeleted> =>
      store.mutate({
        action: "delete",
        taskId,
        optimistic: (draft) => deleteTaskFromSnapshot(draft, taskId),
        request: (revision) => api.deleteTask(taskId, revision),
        reconcile: (draft, { deletedTaskId }) => deleteTaskFromSnapshot(draft, deletedTaskId || taskId),
        findStored: (loaded) =>
          store.getTask(taskId, loaded) ? null : { revision: Number(loaded.revision), deletedTaskId: taskId },
      }),

    updateProjectColor: (projectId: string, color: ProjectColor) =>
      store.mutate({
        action: "project-color",
        optimistic(draft) {
          const project = editRecord(draft.projects, projectId);
          if (project) project.color = color;
          else throw refuse("PROJECT_NOT_FOUND", "Проект для изменения цвета не найден.", { projectId });
        },
        request: (revision) => api.updateProjectAppearance(projectId, { color }, revision),
        reconcile: (draft, { project }) => replaceProject(draft, project),
        findStored({ revision, projects }, before) {
          const project = revision === before.revision ? null : projects.find(({ id }) => id === projectId);
          return project?.color === color ? { revision: Number(revision), project } : null;
        },
      }),

    /** The server looks at what is stored. Should that be newer than the tasks here, they catch up before it matters. */
    async previewProjectLifecycle(operation: Api.LifecycleOperation): Promise<Api.LifecyclePreview> {
      await store.load();
      const preview = await api.previewProjectLifecycle(operation);
      if (preview.expectedRevision !== current().revision) await store.reloadAuthoritative();
      return preview;
    },

    async applyProjectLifecycle(preview: Api.LifecyclePreview, resolutions: Api.ProjectResolutions = {}) {
      if (!isPlainObject(preview)) {
        const message = "Результат предварительной проверки связей проекта отсутствует.";
        throw refuse("PROJECT_LIFECYCLE_PREVIEW_MISSING", message);
      }
      const { operation, expectedRevision, expectedConfigChecksum, previewToken } = preview;
      return store.mutate({
        action: "project-lifecycle",
        async request(actualRevision) {
          if (actualRevision !== expectedRevision) {
            const message = "Состояние Task изменилось после предварительной проверки. Выполните операцию повторно.";
            throw refuse("TASKS_REVISION_CONFLICT", message, { expectedRevision, actualRevision }, 409);
          }
          return api.applyProjectLifecycle({
            operation,
            resolutions,
            expectedRevision,
            expectedConfigChecksum,
            previewToken,
          });
        },
        reconcile(draft, { state }) {
          const message = "Операция со связями проекта не вернула актуальное состояние Task.";
          if (!state) throw refuse("TASK_MUTATION_RESPONSE_INVALID", message);
          replaceSnapshot(draft, state);
        },
        // A project without tasks changes the dashboard alone.
        mayKeepRevision: true,
      });
    },
  };
}

function reconcileTask(draft: TaskSnapshot, { task }: Api.TaskChanged): void {
  if (!isPlainObject(task)) throw refuse("TASK_MUTATION_RESPONSE_INVALID", "Операция с task не вернула Task.");
  replaceTask(draft, task);
}

function refuse(code: string, message: string, details?: object, status?: number): TasksApiError {
  return new TasksApiError(message, { code, details, status });
}
