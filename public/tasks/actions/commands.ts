/** Everything that a task screen can do to the tasks: no screen sends a request itself. */

import type * as Api from "../../../model/tasks/api.ts";
import type { ProjectColor } from "../../../model/tasks/state.ts";
import type { TasksApi } from "../requests.ts";
import type { TaskStore } from "../store/store.ts";
import { formatTaskKey } from "../task-texts.ts";
import { type CommandOptions, createCommandRunner, type Notify } from "./command-runner.ts";
import { isMoveNoop, type Placement } from "./placement.ts";
import { createProjectChanges } from "./project-changes.ts";
import { createTaskChanges } from "./task-changes.ts";
import { createWorkflowChanges } from "./workflow-changes.ts";

export interface CommandSurroundings {
  api: TasksApi;
  store: TaskStore;
  notify: Notify;
}

export type TaskCommands = ReturnType<typeof createTaskCommands>;

/**
 * The plain commands fail with the error for their caller. Those that begin with `execute` tell the user of success and
 * failure; their caller only looks at the answer.
 */
export function createTaskCommands({ api, store, notify }: CommandSurroundings) {
  const changes = {
    ...createTaskChanges(api, store),
    ...createProjectChanges(api, store),
    ...createWorkflowChanges(api, store),
  };
  const { execute, executeResult } = createCommandRunner(notify, () => store.getState().error === null);

  const selectAttachmentPath = (type: "file" | "folder") => api.selectLocalPath(type);
  const openAttachment = (taskId: string, attachmentId: string) => api.openAttachment(taskId, attachmentId);

  return Object.freeze({
    ...changes,
    isMoveNoop,
    selectAttachmentPath,
    openAttachment,
    openTaskDetails: (taskId: string) => store.setSelectedTaskId(taskId),

    execute,
    executeWorkflow: execute,

    executeCreateTask: (payload: Api.CreateTaskPayload, options?: CommandOptions) =>
      executeResult(() => changes.createTask(payload), "Task создан.", options),

    executeUpdateTask: (taskId: string, patch: Api.UpdateTaskPayload, options?: CommandOptions) =>
      executeResult(
        () => changes.updateTask(taskId, patch),
        `${formatTaskKey(store.getTask(taskId))} сохранён.`,
        options,
      ),

    executeMove(taskId: string, targetStatusId: string, placement: Placement = {}, options?: CommandOptions) {
      const task = store.getTask(taskId);
      const target = store.getStatusMap().get(targetStatusId);
      const message = task && target ? `${formatTaskKey(task)} перемещён в «${target.label}».` : "Task перемещён.";
      return execute(() => changes.moveTask(taskId, targetStatusId, placement), message, options);
    },

    executeUpdateProjectColor(projectId: string, color: ProjectColor, options?: CommandOptions) {
      const title = store.getProjectMap().get(projectId)?.title || "Проект";
      return executeResult(
        () => changes.updateProjectColor(projectId, color),
        `Цвет проекта «${title}» обновлён.`,
        options,
      );
    },

    executeOpenAttachment: (taskId: string, attachmentId: string, options?: CommandOptions) =>
      executeResult(() => openAttachment(taskId, attachmentId), "", { ...options, notifySuccess: false }),

    executeSelectAttachmentPath: (type: "file" | "folder") => executeResult(() => selectAttachmentPath(type), ""),
  });
}
