import type {
  AttachmentOpened,
  ProjectAppearanceChanged,
  PublicTaskState,
  TaskChanged,
  TaskDeleted,
  WidgetSummary,
} from "../../model/tasks/api.ts";
import { buildWidgetSummary } from "../../model/tasks/attention.ts";
import { toLocalDateOnly } from "../../model/tasks/dates.ts";
import { MAX_TITLE_LENGTH } from "../../model/tasks/forms.ts";
import { findRestoreTarget, placeTask, putIntoTrash, touchTask } from "../../model/tasks/moves.ts";
import { getEndRank } from "../../model/tasks/order.ts";
import type { AttachmentRecord, StatusRecord, TaskRecord, TaskState } from "../../model/tasks/state.ts";
import { TaskValidationError } from "../../model/tasks/validation-error.ts";
import { collectLocalTargets, needsExistingAttachments, normalizeAttachmentsInput } from "./attachment-input.ts";
import { defaultTaskAttachmentService, type PathFindings, type TaskAttachmentService } from "./attachments.ts";
import {
  assertAllowedFields,
  assertEnabledTargetStatus,
  assertObject,
  type Clock,
  calculateMoveRank,
  createTaskId,
  getStatusOrThrow,
  getTaskOrThrow,
  normalizeDatesInput,
  normalizePriority,
  normalizeProjectColor,
  normalizeProjectIdsInput,
  nowIso,
  requireString,
  serviceError,
} from "./input.ts";
import { assertAssignableProjectIds, buildProjectPayload, syncProjectAppearance } from "./project-links.ts";
import { buildPublicState } from "./public-state.ts";
import {
  findTaskToChange,
  getTasksStorageStatus,
  mutateTasksState,
  readTasksContext,
  type TasksStore,
} from "./store.ts";
import type { StoreMutationContext } from "./task-change.ts";
import { createWorkflowOperations } from "./workflow.ts";

export interface TasksServiceOptions {
  store?: Pick<TasksStore, "findTaskToChange" | "getTasksStorageStatus" | "mutateTasksState" | "readTasksContext">;
  now?: Clock;
  attachmentService?: TaskAttachmentService;
}

/**
 * Runs a change on a working copy of the tasks when its turn in the write queue has come and the revision still holds.
 * What it raises leaves the file as it was; what it answers goes out with the new revision.
 */
export type RunMutation = <Result extends object>(
  expectedRevision: number,
  reason: string,
  change: (state: TaskState, context: Pick<StoreMutationContext, "config">) => Result,
) => Promise<Result & { revision: number }>;

export type TasksService = ReturnType<typeof createTasksService>;

/** Everything that the page asks of the tasks. Which members a request may hold is judged before the revision, values after. */
export function createTasksService({
  store = { findTaskToChange, getTasksStorageStatus, mutateTasksState, readTasksContext },
  now = () => new Date(),
  attachmentService = defaultTaskAttachmentService,
}: TasksServiceOptions = {}) {
  const runMutation: RunMutation = async (expectedRevision, reason, change) => {
    const answer = {} as ReturnType<typeof change>;
    try {
      const { revision } = await store.mutateTasksState({
        expectedRevision,
        reason,
        mutate(draft, context) {
          Object.assign(answer, change(draft, context));
        },
      });
      return { revision, ...answer };
    } catch (error) {
      throw mapMutationError(error);
    }
  };

  /** Changes one task; the change finds it with its status. */
  const changeTask = (
    taskId: string,
    expectedRevision: number,
    reason: string,
    change: (task: TaskRecord, status: StatusRecord, state: TaskState) => void,
  ): Promise<TaskChanged> =>
    runMutation(expectedRevision, reason, (state) => {
      const task = getTaskOrThrow(state, taskId);
      change(task, getStatusOrThrow(state, task.statusId), state);
      return { task };
    });

  /** Asks the disk about the request's local attachments, before the request holds a place in the write queue. */
  function findAttachedPaths(attachments: unknown, existing: AttachmentRecord[] = []): Promise<PathFindings> {
    return attachmentService.findPaths(collectLocalTargets(attachments, existing));
  }

  function readAttachments(taskId: string): AttachmentRecord[] {
    try {
      return store.findTaskToChange(taskId)?.attachments ?? [];
    } catch (error) {
      throw mapMutationError(error);
    }
  }

  return {
    ...createWorkflowOperations(runMutation, now),

    getStorageStatus: store.getTasksStorageStatus,

    getState(): PublicTaskState {
      const { state, config } = store.readTasksContext();
      return buildPublicState(state, config);
    },

    getWidget(): WidgetSummary {
      return buildWidgetSummary(store.readTasksContext().state, toLocalDateOnly(new Date(now())));
    },

    async updateProjectAppearance(
      projectId: string,
      patch: unknown,
      expectedRevision: number,
    ): Promise<ProjectAppearanceChanged> {
      assertObject(patch, "TASK_PROJECT_APPEARANCE_PAYLOAD_INVALID");
      assertAllowedFields(patch, ["color"], "TASK_PROJECT_APPEARANCE_FIELD_FORBIDDEN");
      if (patch.color === undefined) {
        serviceError("Project appearance patch не содержит color.", "TASK_PROJECT_APPEARANCE_PATCH_EMPTY");
      }
      const id = requireString(projectId, "projectId", { required: true });
      const color = normalizeProjectColor(patch.color);
      return runMutation(expectedRevision, "task_project_appearance_update", (state, { config }) => {
        const findProject = () =>
          buildProjectPayload(state, config).find((project) => project.id === id) ??
          serviceError(`Project ${id} не найден в Task Tracker catalog.`, "PROJECT_NOT_FOUND", { projectId: id }, 404);
        findProject();
        syncProjectAppearance(state, config, [id]);
        const appearance = state.projectAppearance[id];
        if (appearance) appearance.color = color;
        return { project: findProject() };
      });
    },

    async createTask(payload: unknown, expectedRevision: number): Promise<TaskChanged> {
      assertObject(payload);
      const fields = ["title", "description", "statusId", "priority", "projectIds", "dates", "attachments"];
      assertAllowedFields(payload, fields, "TASK_CREATE_FIELD_FORBIDDEN");
      const findings = await findAttachedPaths(payload.attachments);
      return runMutation(expectedRevision, "task_create", (state, { config }) => {
        const { description: text = "", statusId: givenStatusId = state.settings.defaultStatusId } = payload;
        const timestamp = nowIso(now);
        const title = requireString(payload.title, "title", { required: true, maxLength: MAX_TITLE_LENGTH });
        const description = requireString(text, "description");
        const statusId = requireString(givenStatusId, "statusId", { required: true });
        const status = assertEnabledTargetStatus(state, statusId);
        const priority = normalizePriority(payload.priority, state.settings.defaultPriority);
        const projectIds = normalizeProjectIdsInput(payload.projectIds);
        const dates = normalizeDatesInput(payload.dates);
        const attachments = normalizeAttachmentsInput(payload.attachments, {
          existing: [],
          timestamp,
          service: attachmentService,
          findings,
        });
        assertAssignableProjectIds(projectIds, config);
        syncProjectAppearance(state, config, projectIds);
        const task: TaskRecord = {
          id: createTaskId(),
          number: state.nextTaskNumber,
          title,
          description,
          statusId,
          priority,
          projectIds,
          dates,
          rank: getEndRank(state, statusId),
          attachments,
          previousStatusId: null,
          createdAt: timestamp,
          updatedAt: timestamp,
          statusChangedAt: timestamp,
          completedAt: status.terminalType === "done" ? timestamp : null,
          trashedAt: null,
        };
        state.tasks.push(task);
        state.nextTaskNumber += 1;
        return { task };
      });
    },

    async updateTask(taskId: string, patch: unknown, expectedRevision: number): Promise<TaskChanged> {
      assertObject(patch);
      const fields = ["title", "description", "priority", "projectIds", "dates", "attachments"];
      assertAllowedFields(patch, fields, "TASK_UPDATE_FIELD_FORBIDDEN");
      if (Object.keys(patch).length === 0) serviceError("Task patch не содержит изменений.", "TASK_PATCH_EMPTY");
      const existing = needsExistingAttachments(patch.attachments) ? readAttachments(taskId) : [];
      const findings = await findAttachedPaths(patch.attachments, existing);
      return runMutation(expectedRevision, "task_update", (state, { config }) => {
        const task = getTaskOrThrow(state, taskId);
        const timestamp = nowIso(now);
        if (patch.title !== undefined)
          task.title = requireString(patch.title, "title", { required: true, maxLength: MAX_TITLE_LENGTH });
        if (patch.description !== undefined) task.description = requireString(patch.description, "description");
        task.priority = normalizePriority(patch.priority, task.priority);
        if (patch.projectIds !== undefined) {
          const projectIds = normalizeProjectIdsInput(patch.projectIds);
          // A project that has left the dashboard may stay on the tasks that had it, and go to no others.
          const allowedDetachedIds = task.projectIds.filter((id) => state.projectAppearance[id]?.detached);
          assertAssignableProjectIds(projectIds, config, { allowedDetachedIds });
          syncProjectAppearance(state, config, projectIds);
          task.projectIds = projectIds;
        }
        task.dates = normalizeDatesInput(patch.dates, task.dates);
        task.attachments = normalizeAttachmentsInput(patch.attachments, {
          existing: task.attachments,
          timestamp,
          service: attachmentService,
          findings,
        });
        touchTask(task, timestamp);
        return { task };
      });
    },

    async moveTask(taskId: string, move: unknown, expectedRevision: number): Promise<TaskChanged> {
      assertObject(move, "TASK_MOVE_PAYLOAD_INVALID");
      assertAllowedFields(move, ["targetStatusId", "beforeTaskId", "afterTaskId"], "TASK_MOVE_FIELD_FORBIDDEN");
      return changeTask(taskId, expectedRevision, "task_move", (task, status, state) => {
        if (status.terminalType === "trash") {
          const message = "Task из Trash восстанавливается отдельной операцией.";
          serviceError(message, "TASK_NOT_RESTORABLE_BY_MOVE", { taskId }, 409);
        }
        const targetStatusId = requireString(move.targetStatusId, "targetStatusId", { required: true });
        const target = assertEnabledTargetStatus(state, targetStatusId);
        const neighbour = (name: "beforeTaskId" | "afterTaskId") =>
          move[name] == null ? null : requireString(move[name], name, { required: true });
        const neighbours = { beforeTaskId: neighbour("beforeTaskId"), afterTaskId: neighbour("afterTaskId") };
        const timestamp = nowIso(now);
        placeTask(task, target, calculateMoveRank(state, taskId, targetStatusId, neighbours), timestamp);
      });
    },

    async trashTask(taskId: string, expectedRevision: number): Promise<TaskChanged> {
      return changeTask(taskId, expectedRevision, "task_trash", (task, status, state) => {
        if (status.terminalType === "done") {
          const message = "Done task нельзя напрямую переместить в Trash.";
          serviceError(message, "DONE_TO_TRASH_FORBIDDEN", { taskId }, 409);
        }
        if (status.terminalType === "trash") {
          serviceError("Task уже находится в Trash.", "TASK_ALREADY_IN_TRASH", { taskId }, 409);
        }
        putIntoTrash(state, task, state.settings.trashStatusId, nowIso(now));
      });
    },

    async restoreTask(taskId: string, expectedRevision: number): Promise<TaskChanged> {
      return changeTask(taskId, expectedRevision, "task_restore", (task, status, state) => {
        assertInTrash(status, taskId, "Восстановление доступно только для Task в Trash.");
        const target = findRestoreTarget(state, task) ?? getStatusOrThrow(state, state.settings.defaultStatusId);
        placeTask(task, target, getEndRank(state, target.id), nowIso(now));
      });
    },

    async deleteTask(taskId: string, expectedRevision: number): Promise<TaskDeleted> {
      return runMutation(expectedRevision, "task_delete", (state) => {
        const task = getTaskOrThrow(state, taskId);
        const message = "Permanent delete доступен только для Task в Trash.";
        assertInTrash(getStatusOrThrow(state, task.statusId), taskId, message);
        state.tasks.splice(state.tasks.indexOf(task), 1);
        return { deletedTaskId: taskId };
      });
    },

    async openAttachment(taskIdInput: string, attachmentIdInput: string): Promise<AttachmentOpened> {
      const taskId = requireString(taskIdInput, "taskId", { required: true });
      const attachmentId = requireString(attachmentIdInput, "attachmentId", { required: true });
      const task = getTaskOrThrow(store.readTasksContext().state, taskId);
      const attachment = task.attachments.find(({ id }) => id === attachmentId);
      const details = { taskId, attachmentId };
      if (!attachment) {
        const message = `Attachment ${attachmentId} не найден в Task ${taskId}.`;
        serviceError(message, "TASK_ATTACHMENT_NOT_FOUND", details, 404);
      }
      const { type, target } = attachment;
      if (type === "url") {
        const message = "URL attachment открывается безопасной ссылкой в браузере.";
        serviceError(message, "TASK_ATTACHMENT_OPEN_URL_IN_BROWSER", details, 409);
      }
      await attachmentService.openLocalTarget(type, target);
      return { taskId, attachmentId, type, opened: true };
    },
  };
}

export const defaultTasksService = createTasksService();

const RENAMED_CODES: Record<string, string> = {
  TASK_DATE_ORDER_INVALID: "INVALID_DATE_ORDER",
  TASK_SETTINGS_MILESTONE_ORDER_INVALID: "INVALID_MILESTONE_ORDER",
};

/** A document that a change would make invalid is the request's fault, not the server's. */
function mapMutationError(error: unknown): unknown {
  if (!(error instanceof TaskValidationError)) return error;
  return new TaskValidationError(RENAMED_CODES[error.code] ?? error.code, error.message, error.details, 422, error);
}

function assertInTrash(status: StatusRecord, taskId: string, message: string): void {
  if (status.terminalType !== "trash") serviceError(message, "TASK_NOT_IN_TRASH", { taskId }, 409);
}
