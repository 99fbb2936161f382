import type { DashboardConfig } from "../../model/dashboard.ts";
import type { HealthReport } from "../../model/health.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import type * as Api from "../../model/tasks/api.ts";
import { page, type RestoreResult } from "../global.ts";
import { TasksApiError } from "./api-error.ts";

type Send = (path: string, options: RequestInit) => Promise<Response>;
type Method = "POST" | "PATCH" | "DELETE";

export type TasksApi = ReturnType<typeof createTasksApi>;

/**
 * The requests of the task screens, and with them the health request of the start, those of the recovery center and the
 * path picker. One call is one request; what fails, fails with a `TasksApiError`.
 */
export function createTasksApi(send: Send = (path, options) => fetch(path, options)) {
  /** Sends a request whose answer travels in an envelope, and opens it. */
  async function request<Data>(path: string, method: "GET" | Method = "GET", body?: unknown): Promise<Data> {
    const response = await receive(path, method, body, {
      code: "TASK_API_NETWORK_ERROR",
      message: "Не удалось подключиться к локальному Task API.",
    });
    const answer = await readJsonResponse(response);
    if (!response.ok || !isPlainObject(answer) || answer.ok !== true) {
      const error = createApiError(response, answer);
      page.TamselRuntime?.handleApiError?.(error);
      throw error;
    }
    if (!Object.hasOwn(answer, "data")) {
      throw new TasksApiError("Task API не вернул поле data.", {
        code: "TASK_API_RESPONSE_INVALID",
        status: response.status,
      });
    }
    return answer.data as Data;
  }

  /** Sends a change with the revision that it was built on, so that it can't undo what it has not seen. */
  async function mutationRequest<Data>(
    path: string,
    method: Method,
    expectedRevision: number,
    payload: object = {},
  ): Promise<Data> {
    if (!Number.isInteger(expectedRevision) || expectedRevision < 1) {
      throw new TasksApiError("Интерфейс не содержит корректное значение expectedRevision.", {
        code: "TASKS_EXPECTED_REVISION_INVALID",
      });
    }
    return request<Data>(path, method, { ...payload, expectedRevision });
  }

  async function receive(
    path: string,
    method: string,
    body: unknown,
    unreachable: { code: string; message: string },
  ): Promise<Response> {
    const headers = {
      Accept: "application/json",
      ...(body === undefined ? {} : { "Content-Type": "application/json" }),
    };
    try {
      return await send(path, { method, headers, body: body === undefined ? null : JSON.stringify(body) });
    } catch (cause) {
      throw new TasksApiError(unreachable.message, { code: unreachable.code, cause });
    }
  }

  const taskPath = (taskId: string, action = "") => `/api/tasks/${encodeURIComponent(taskId)}${action}`;
  const statusPath = (statusId: string) => `/api/tasks/statuses/${encodeURIComponent(statusId)}`;

  return Object.freeze({
    /** What the server says of itself; the runtime follows it, so a failure is not reported there. */
    async getHealth(): Promise<HealthReport> {
      const response = await receive("/api/health", "GET", undefined, {
        code: "HEALTH_API_NETWORK_ERROR",
        message: "Не удалось получить актуальное состояние запуска.",
      });
      const health = await readJsonResponse(response);
      if (!response.ok) throw createApiError(response, health);
      if (!isHealthReport(health)) {
        throw new TasksApiError("Health API вернул неполный контракт запуска.", {
          code: "HEALTH_API_RESPONSE_INVALID",
          status: response.status,
        });
      }
      return health;
    },

    getState: () => request<Api.PublicTaskState>("/api/tasks/state"),

    getRecoveryOverview: () => request<JsonObject>("/api/recovery/overview"),
    getRecoveryCatalog: () => request<JsonObject>("/api/recovery/snapshots"),
    previewRecovery: (sourceId: string, legacyOptions: JsonObject | null = null) =>
      request<JsonObject>("/api/recovery/preview", "POST", { sourceId, ...(legacyOptions ? { legacyOptions } : {}) }),
    applyRecovery: (sourceId: string, previewToken: string) =>
      request<RestoreResult & JsonObject>("/api/recovery/apply", "POST", { sourceId, previewToken }),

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
      const response = await receive(
        "/api/dialog/select",
        "POST",
        { type },
        {
          code: "TASK_ATTACHMENT_PICKER_NETWORK_ERROR",
          message: "Не удалось открыть системное окно Windows.",
        },
      );
      const read = await readJsonResponse(response);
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

async function readJsonResponse(response: Response): Promise<unknown> {
  const code = "TASK_API_RESPONSE_INVALID";
  const { status } = response;
  if (!response.headers.get("Content-Type")?.includes("application/json")) {
    throw new TasksApiError("Task API вернул ответ в неожиданном формате.", { code, status });
  }
  try {
    return await response.json();
  } catch (cause) {
    throw new TasksApiError("Не удалось прочитать ответ Task API.", { code, status, cause });
  }
}

function createApiError({ status }: Response, answer: unknown): TasksApiError {
  const record = isPlainObject(answer) && isPlainObject(answer.error) ? answer.error : {};
  const message = typeof record.message === "string" ? record.message : "";
  return new TasksApiError(message || `Task API вернул HTTP ${status}.`, {
    ...record,
    code: record.code || "TASK_API_REQUEST_FAILED",
    status,
  });
}

function isHealthReport(value: unknown): value is HealthReport {
  return (
    isPlainObject(value) &&
    ["starting", "normal", "recovery"].includes(String(value.mode)) &&
    typeof value.capabilities === "object" &&
    value.capabilities !== null
  );
}
