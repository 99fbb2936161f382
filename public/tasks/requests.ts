import type { DashboardConfig } from "../../model/dashboard.ts";
import type { HealthReport } from "../../model/health.ts";
import { isPlainObject } from "../../model/json.ts";
import type {
  RecoveryApplyResult,
  RecoveryCatalog,
  RecoveryOverview,
  RecoveryPreview,
  RecoveryPreviewRequest,
} from "../../model/recovery.ts";
import type * as Api from "../../model/tasks/api.ts";
import { type Client, createRefusal, type RouteFamily, readJson } from "../requests.ts";
import { TasksApiError } from "./api-error.ts";

type Method = "POST" | "PATCH" | "DELETE";

export type TasksApi = ReturnType<typeof createTasksApi>;

const TASK_API: RouteFamily = {
  createError: (message, options) => new TasksApiError(message, options),
  code: "TASK_API",
  name: "Task API",
  texts: {
    unreachable: "Не удалось подключиться к локальному Task API.",
    unexpected: "Task API вернул ответ в неожиданном формате.",
    unreadable: "Не удалось прочитать ответ Task API.",
  },
};

/**
 * The requests of the task screens, and with them the health request of the start, those of the recovery center and the
 * path picker. One call is one request; what fails, fails with a `TasksApiError`.
 */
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
      throw new TasksApiError("Интерфейс не содержит корректное значение expectedRevision.", {
        code: "TASKS_EXPECTED_REVISION_INVALID",
      });
    }
    return request<Data>(path, method, { ...payload, expectedRevision });
  }

  const taskPath = (taskId: string, action = "") => `/api/tasks/${encodeURIComponent(taskId)}${action}`;
  const statusPath = (statusId: string) => `/api/tasks/statuses/${encodeURIComponent(statusId)}`;

  return Object.freeze({
    /** What the server says of itself; the runtime follows it, so a failure is not reported there. */
    async getHealth(): Promise<HealthReport> {
      const unreachable = "Не удалось получить актуальное состояние запуска.";
      const response = await client.exchange(named(TASK_API, "HEALTH_API", unreachable), "/api/health");
      const health = await readJson(TASK_API, response);
      if (!response.ok) throw createRefusal(TASK_API, response, health);
      if (!isHealthReport(health)) {
        throw new TasksApiError("Health API вернул неполный контракт запуска.", {
          code: "HEALTH_API_RESPONSE_INVALID",
          status: response.status,
        });
      }
      return health;
    },

    getState: () => request<Api.PublicTaskState>("/api/tasks/state"),

    getRecoveryOverview: () => request<RecoveryOverview>("/api/recovery/overview"),
    getRecoveryCatalog: () => request<RecoveryCatalog>("/api/recovery/snapshots"),
    previewRecovery: (sourceId: string, legacyOptions: RecoveryPreviewRequest["legacyOptions"] | null = null) =>
      request<RecoveryPreview>("/api/recovery/preview", "POST", {
        sourceId,
        ...(legacyOptions ? { legacyOptions } : {}),
      }),
    applyRecovery: (sourceId: string, previewToken: string) =>
      request<RecoveryApplyResult>("/api/recovery/apply", "POST", { sourceId, previewToken }),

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
      const picker = named(TASK_API, "TASK_ATTACHMENT_PICKER", "Не удалось открыть системное окно Windows.");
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

/** The same routes under the name of the one request that can't reach the server. */
function named(family: RouteFamily, code: string, unreachable: string): RouteFamily {
  return { ...family, code, texts: { ...family.texts, unreachable } };
}

function isHealthReport(value: unknown): value is HealthReport {
  return (
    isPlainObject(value) &&
    ["starting", "normal", "recovery"].includes(String(value.mode)) &&
    typeof value.capabilities === "object" &&
    value.capabilities !== null
  );
}
