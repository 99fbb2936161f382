import type { DashboardConfig } from "../../model/dashboard.ts";
import { isPlainObject } from "../../model/json.ts";
import type * as Api from "../../model/tasks/api.ts";
import { type Client, type RouteFamily, readJson } from "../requests.ts";
import { refusal, TasksApiError } from "./api-error.ts";

type Method = "POST" | "PATCH" | "DELETE";

export type TasksApi = ReturnType<typeof createTasksApi>;

export const TASK_API: RouteFamily = {
  createError: (message, options) => new TasksApiError(message, options),
  code: "TASK_API",
  name: "Task API",
  texts: {
    unexpected: "Task API вернул ответ в неожиданном формате.",
    unreadable: "Не удалось прочитать ответ Task API.",
  },
};

/** The requests of the task screens. One call is one request; what fails, fails with a `TasksApiError`. */
export function createTasksApi(client: Client) {
  const request = <Data>(path: string, method: Method | "GET" = "GET", body?: unknown): Promise<Data> =>
    client.request<Data>(TASK_API, path, { method, body });

  /** Sends a change with the revision that it was built on, so that it can't undo what it has not seen. */
  async function mutationRequest<Data>(
    path: string,
    method: Method,
    expectedRevision: number,
    payload: object = {},
  ): Promise<Data> {
    if (!Number.isInteger(expectedRevision) || expectedRevision < 1) {
      const message = "Интерфейс не содержит корректное значение expectedRevision.";
      throw refusal("TASKS_EXPECTED_REVISION_INVALID", message);
    }
    return request<Data>(path, method, { ...payload, expectedRevision });
  }

  const taskPath = (taskId: string, action = "") => `/api/tasks/${encodeURIComponent(taskId)}${action}`;
  const statusPath = (statusId: string) => `/api/tasks/statuses/${encodeURIComponent(statusId)}`;

  return Object.freeze({
    getState: () => request<Api.PublicTaskState>("/api/tasks/state"),

    previewProjectLifecycle: (operation: Api.LifecycleOperation) =>
      request<Api.LifecyclePreview>("/api/tasks/project-lifecycle/preview", "POST", { operation }),
    applyProjectLifecycle: (payload: Api.LifecycleApplyRequest) =>
      request<Api.LifecycleApplyResult & { config: DashboardConfig }>(
        "/api/tasks/project-lifecycle/apply",
        "POST",
        payload,
      ),

    createTask: (payload: Api.CreateTaskPayload, expectedRevision: number) =>
      mutationRequest<Api.TaskChanged>("/api/tasks", "POST", expectedRevision, payload),
    updateTask: (taskId: string, patch: Api.UpdateTaskPayload, expectedRevision: number) =>
      mutationRequest<Api.TaskChanged>(taskPath(taskId), "PATCH", expectedRevision, patch),
    updateProjectAppearance: (projectId: string, patch: Api.ProjectAppearancePayload, expectedRevision: number) =>
      mutationRequest<Api.ProjectAppearanceChanged>(
        `/api/tasks/projects/${encodeURIComponent(projectId)}/appearance`,
        "PATCH",
        expectedRevision,
        patch,
      ),

    /** Lets the user pick a path in the system's own window; empty when nothing was picked. */
    async selectLocalPath(type: "file" | "folder"): Promise<{ path: string }> {
      const picker = { ...TASK_API, code: "TASK_ATTACHMENT_PICKER" };
      const response = await client.exchange(picker, "/api/dialog/select", { method: "POST", body: { type } });
      const read = await readJson(TASK_API, response);
      const answer = isPlainObject(read) ? read : {};
      if (response.ok && answer.status === "ok") {
        return { path: typeof answer.path === "string" ? answer.path : "" };
      }
      const message = typeof answer.error === "string" ? answer.error : "";
      throw new TasksApiError(message || `Системное окно Windows вернуло HTTP ${response.status}.`, {
        code: answer.code || "TASK_ATTACHMENT_PICKER_FAILED",
        status: response.status,
      });
    },
    openAttachment: (taskId: string, attachmentId: string) =>
      request<Api.AttachmentOpened>(taskPath(taskId, `/attachments/${encodeURIComponent(attachmentId)}/open`), "POST"),

    updateSettings: (patch: Api.SettingsPatch, expectedRevision: number) =>
      mutationRequest<Api.SettingsChanged>("/api/tasks/settings", "PATCH", expectedRevision, patch),
    createStatus: (payload: Api.CreateStatusPayload, expectedRevision: number) =>
      mutationRequest<Api.StatusCreated>("/api/tasks/statuses", "POST", expectedRevision, payload),
    updateStatus: (statusId: string, patch: Api.UpdateStatusPayload, expectedRevision: number) =>
      mutationRequest<Api.StatusChanged>(statusPath(statusId), "PATCH", expectedRevision, patch),
    deleteStatus: (statusId: string, payload: Api.DeleteStatusPayload, expectedRevision: number) =>
      mutationRequest<Api.StatusDeleted>(statusPath(statusId), "DELETE", expectedRevision, payload),
    reorderStatuses: (orderedStatusIds: string[], expectedRevision: number) =>
      mutationRequest<Api.StatusesReordered>("/api/tasks/statuses/reorder", "POST", expectedRevision, {
        orderedStatusIds,
      }),
    resetWorkflow: (payload: Api.ResetWorkflowPayload, expectedRevision: number) =>
      mutationRequest<Api.WorkflowReset>("/api/tasks/workflow/reset", "POST", expectedRevision, payload),

    moveTask: (taskId: string, move: Api.MoveTaskPayload, expectedRevision: number) =>
      mutationRequest<Api.TaskChanged>(taskPath(taskId, "/move"), "POST", expectedRevision, move),
    trashTask: (taskId: string, expectedRevision: number) =>
      mutationRequest<Api.TaskChanged>(taskPath(taskId, "/trash"), "POST", expectedRevision),
    restoreTask: (taskId: string, expectedRevision: number) =>
      mutationRequest<Api.TaskChanged>(taskPath(taskId, "/restore"), "POST", expectedRevision),
    deleteTask: (taskId: string, expectedRevision: number) =>
      mutationRequest<Api.TaskDeleted>(taskPath(taskId), "DELETE", expectedRevision),
  });
}
