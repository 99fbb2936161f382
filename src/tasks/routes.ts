import { type Request, type RequestHandler, type Response, Router } from "express";
import type { ApiErrorEnvelope, ApiSuccessEnvelope } from "../../model/api.ts";
import { errorCode } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import { TaskValidationError } from "../../model/task-validation-error.ts";
import { RecoveryGateError } from "../recovery/gate.ts";
import { TaskAttachmentError } from "./attachments.ts";
import { assertObject, serviceError, TaskServiceError } from "./input.ts";
import { defaultProjectLifecycleService, ProjectLifecycleError, type ProjectLifecycleService } from "./lifecycle.ts";
import { defaultTasksService, type TasksService } from "./operations.ts";
import { TaskProjectError } from "./project-links.ts";
import { TaskStoreError } from "./store.ts";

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

  router.get(
    "/state",
    answer(() => service.getState()),
  );
  router.get(
    "/widget",
    answer(() => service.getWidget()),
  );

  router.post(
    "/project-lifecycle/preview",
    answer(({ body = {} }) => lifecycleService.preview(body)),
  );
  router.post(
    "/project-lifecycle/apply",
    answer(({ body = {} }) => lifecycleService.apply(body)),
  );

  router.patch(
    "/settings",
    answer(({ body }) => service.updateSettings(...parseMutationBody(body))),
  );
  router.post(
    "/statuses",
    answer(({ body }) => service.createStatus(...parseMutationBody(body)), 201),
  );
  router.post(
    "/statuses/reorder",
    answer(({ body }) => service.reorderStatuses(...parseMutationBody(body))),
  );
  router.post(
    "/workflow/reset",
    answer(({ body }) => service.resetWorkflow(...parseMutationBody(body))),
  );
  router.patch(
    "/statuses/:statusId",
    answer<OfStatus>(({ params, body }) => service.updateStatus(params.statusId, ...parseMutationBody(body))),
  );
  router.delete(
    "/statuses/:statusId",
    answer<OfStatus>(({ params, body }) => service.deleteStatus(params.statusId, ...parseMutationBody(body))),
  );
  router.patch(
    "/projects/:projectId/appearance",
    answer<{ projectId: string }>(({ params, body }) =>
      service.updateProjectAppearance(params.projectId, ...parseMutationBody(body)),
    ),
  );

  router.post(
    "/",
    answer(({ body }) => service.createTask(...parseMutationBody(body)), 201),
  );
  router.patch(
    "/:taskId",
    answer<OfTask>(({ params, body }) => service.updateTask(params.taskId, ...parseMutationBody(body))),
  );
  router.post(
    "/:taskId/attachments/:attachmentId/open",
    answer<OfTask & { attachmentId: string }>(({ params, body }) => {
      assertNoPayload(body);
      return service.openAttachment(params.taskId, params.attachmentId);
    }),
  );
  router.post(
    "/:taskId/move",
    answer<OfTask>(({ params, body }) => service.moveTask(params.taskId, ...parseMutationBody(body))),
  );
  router.post(
    "/:taskId/trash",
    answer<OfTask>(({ params, body }) => service.trashTask(params.taskId, parseRevisionOnly(body, "Trash"))),
  );
  router.post(
    "/:taskId/restore",
    answer<OfTask>(({ params, body }) => service.restoreTask(params.taskId, parseRevisionOnly(body, "Restore"))),
  );
  router.delete(
    "/:taskId",
    answer<OfTask>(({ params, body }) => service.deleteTask(params.taskId, parseRevisionOnly(body, "Delete"))),
  );
  return router;
}

export const tasksRouter = createTasksRouter();

export function sendTaskApiError(response: Response, error: unknown): void {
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

function answer<Params>(operation: (request: Request<Params>) => unknown, status = 200): RequestHandler<Params> {
  return async (request, response) => {
    try {
      const body: ApiSuccessEnvelope<unknown> = { ok: true, data: await operation(request) };
      response.status(status).json(body);
    } catch (error) {
      sendTaskApiError(response, error);
    }
  };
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
