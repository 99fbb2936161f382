import { type Request, type Response, Router } from "express";
import type { ApiErrorEnvelope, ApiSuccessEnvelope } from "../../model/api.ts";
import { errorCode } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import { TaskValidationError } from "../../model/tasks/validation-error.ts";
import { RecoveryGateError } from "../gate/gate.ts";
import { TaskAttachmentError } from "./attachments.ts";
import { assertObject, serviceError, TaskServiceError } from "./input.ts";
import { defaultProjectLifecycleService, type ProjectLifecycleService } from "./lifecycle.ts";
import { ProjectLifecycleError } from "./lifecycle-input.ts";
import { defaultTasksService, type TasksService } from "./operations.ts";
import { TaskProjectError } from "./project-links.ts";
import { TaskStoreError } from "./store-error.ts";

/** Errors that say what the caller did wrong; any other one goes to the log too. */
const EXPECTED_ERRORS = [
  TaskServiceError,
  TaskStoreError,
  TaskProjectError,
  TaskAttachmentError,
  ProjectLifecycleError,
  TaskValidationError,
  RecoveryGateError,
];

export interface TasksRouterOptions {
  service?: TasksService;
  lifecycleService?: ProjectLifecycleService;
}

/** "/api/tasks". A fixed path stands before a path with a parameter that would match it too. */
export function createTasksRouter({
  service = defaultTasksService,
  lifecycleService = defaultProjectLifecycleService,
}: TasksRouterOptions = {}): Router {
  const router = Router();
  type OfTask = { taskId: string };
  type OfStatus = { statusId: string };

  function route<Params>(
    method: "get" | "post" | "patch" | "delete",
    path: string,
    operation: (request: Request<Params>) => unknown,
    status = 200,
  ): void {
    router[method]<string, Params>(path, async (request, response) => {
      try {
        const body: ApiSuccessEnvelope<unknown> = { ok: true, data: await operation(request) };
        response.status(status).json(body);
      } catch (error) {
        sendTaskApiError(response, error);
      }
    });
  }

  route("get", "/state", () => service.getState());
  route("get", "/widget", () => service.getWidget());

  route("post", "/project-lifecycle/preview", ({ body = {} }) => lifecycleService.preview(body));
  route("post", "/project-lifecycle/apply", ({ body = {} }) => lifecycleService.apply(body));

  route("patch", "/settings", ({ body }) => service.updateSettings(...parseMutationBody(body)));
  route("post", "/statuses", ({ body }) => service.createStatus(...parseMutationBody(body)), 201);
  route("post", "/statuses/reorder", ({ body }) => service.reorderStatuses(...parseMutationBody(body)));
  route("post", "/workflow/reset", ({ body }) => service.resetWorkflow(...parseMutationBody(body)));
  route<OfStatus>("patch", "/statuses/:statusId", ({ params, body }) =>
    service.updateStatus(params.statusId, ...parseMutationBody(body)),
  );
  route<OfStatus>("delete", "/statuses/:statusId", ({ params, body }) =>
    service.deleteStatus(params.statusId, ...parseMutationBody(body)),
  );
  route<{ projectId: string }>("patch", "/projects/:projectId/appearance", ({ params, body }) =>
    service.updateProjectAppearance(params.projectId, ...parseMutationBody(body)),
  );

  route("post", "/", ({ body }) => service.createTask(...parseMutationBody(body)), 201);
  route<OfTask>("patch", "/:taskId", ({ params, body }) =>
    service.updateTask(params.taskId, ...parseMutationBody(body)),
  );
  route<OfTask & { attachmentId: string }>("post", "/:taskId/attachments/:attachmentId/open", ({ params, body }) => {
    assertNoPayload(body);
    return service.openAttachment(params.taskId, params.attachmentId);
  });
  route<OfTask>("post", "/:taskId/move", ({ params, body }) =>
    service.moveTask(params.taskId, ...parseMutationBody(body)),
  );
  route<OfTask>("post", "/:taskId/trash", ({ params, body }) =>
    service.trashTask(params.taskId, parseRevisionOnly(body, "Trash")),
  );
  route<OfTask>("post", "/:taskId/restore", ({ params, body }) =>
    service.restoreTask(params.taskId, parseRevisionOnly(body, "Restore")),
  );
  route<OfTask>("delete", "/:taskId", ({ params, body }) =>
    service.deleteTask(params.taskId, parseRevisionOnly(body, "Delete")),
  );
  return router;
}

export const tasksRouter = createTasksRouter();

function sendTaskApiError(response: Response, error: unknown): void {
  const { statusCode, message, details } = (error ?? {}) as Record<string, unknown>;
  const status = Number.isInteger(statusCode) ? (statusCode as number) : 500;
  if (status === 500 || !EXPECTED_ERRORS.some((kind) => error instanceof kind)) console.error(error);
  const body: ApiErrorEnvelope = {
    ok: false,
    error: {
      code: errorCode(error) ?? "TASK_API_FAILED",
      message: String(message || "Task API operation failed."),
      ...(details ? { details } : {}),
    },
  };
  response.status(status).json(body);
}

/** The change itself and the revision that it was built on. */
function parseMutationBody(body: unknown = {}): [payload: JsonObject, expectedRevision: number] {
  assertObject(body);
  const { expectedRevision, ...payload } = body;
  if (typeof expectedRevision !== "number" || !Number.isInteger(expectedRevision) || expectedRevision < 1) {
    const message = "expectedRevision должен быть положительным целым числом.";
    serviceError(message, "TASKS_EXPECTED_REVISION_INVALID", { expectedRevision });
  }
  return [payload, expectedRevision];
}

function parseRevisionOnly(body: unknown, operation: "Trash" | "Restore" | "Delete"): number {
  const [payload, expectedRevision] = parseMutationBody(body);
  const fields = Object.keys(payload);
  if (fields.length > 0) {
    const message = `${operation} operation принимает только expectedRevision.`;
    serviceError(message, `TASK_${operation.toUpperCase()}_FIELD_FORBIDDEN`, { fields });
  }
  return expectedRevision;
}

function assertNoPayload(body: unknown = {}): void {
  const fields = isPlainObject(body) ? Object.keys(body) : [];
  if (isPlainObject(body) && fields.length === 0) return;
  serviceError("Open attachment operation не принимает payload.", "TASK_ATTACHMENT_OPEN_FIELD_FORBIDDEN", { fields });
}
