import type { NormalizedImportTask, TaskApplyResult } from "../../../model/ai-bridge/tasks-import.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { getTasksByStatus, normalizeStatusTaskRanks, TASK_RANK_STEP } from "../../../model/tasks/order.ts";
import { getStatusMap } from "../../../model/tasks/selectors.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { createAttachmentId, createTaskId } from "../../tasks/input.ts";
import { assertAssignableProjectIds, syncProjectAppearance } from "../../tasks/project-links.ts";
import { ImportApplyError } from "../apply-request.ts";
import { findStatusFault } from "./model.ts";
import type { TaskImportRegistryPayload } from "./previews.ts";

/** Puts the tasks of a preview into the state, behind those that are there or in place of them. */
export function importTasks(
  state: TaskState,
  config: DashboardConfig,
  { importMode, tasks }: Pick<TaskImportRegistryPayload, "importMode" | "tasks">,
  timestamp: string,
): TaskApplyResult["summary"] {
  const statuses = getStatusMap(state);
  const statusRefs = new Set(tasks.map(({ statusRef }) => statusRef));
  const projectRefs = [...new Set(tasks.flatMap((task) => task.projectRefs))];
  for (const statusRef of statusRefs) {
    if (findStatusFault(statuses.get(statusRef)) === null) continue;
    const message = "Import target status больше не пригоден для Apply.";
    throw new ImportApplyError("AI_TASK_IMPORT_DOMAIN_VALIDATION_FAILED", message, { statusRef }, 422);
  }
  assertAssignableProjectIds(projectRefs, config);

  const replacedCount = importMode === "replace" ? state.tasks.length : 0;
  if (importMode === "replace") state.tasks = [];
  const takeRank = createRankAllocator(state, tasks);
  const created = tasks.map((task, index): TaskRecord => {
    const { title, description, statusRef: statusId, priority, projectRefs: projectIds, dates } = task;
    const { startDate = null, dueDate = null, releaseDate = null } = dates;
    return {
      id: createTaskId(),
      number: state.nextTaskNumber + index,
      title,
      description,
      statusId,
      priority,
      projectIds,
      dates: { startDate, dueDate, releaseDate },
      rank: takeRank(statusId),
      attachments: task.urlAttachments.map(({ title, url }) => {
        return { id: createAttachmentId(), type: "url", title, target: url, createdAt: timestamp };
      }),
      previousStatusId: null,
      createdAt: timestamp,
      updatedAt: timestamp,
      statusChangedAt: timestamp,
      completedAt: statuses.get(statusId)?.terminalType === "done" ? timestamp : null,
      trashedAt: null,
    };
  });
  state.tasks.push(...created);
  state.nextTaskNumber += created.length;
  syncProjectAppearance(state, config, projectRefs);
  return {
    importMode,
    importedCount: created.length,
    replacedCount,
    resultingCount: state.tasks.length,
    createdTaskNumbers: created.map(({ number }) => number),
    affectedStatusCount: statusRefs.size,
    affectedProjectCount: projectRefs.length,
  };
}

/** Gives each imported task the place behind all others of its status. */
function createRankAllocator(state: TaskState, tasks: NormalizedImportTask[]): (statusId: string) => number {
  const lastRanks = new Map<string, number>();
  return (statusId) => {
    const rank = (lastRanks.get(statusId) ?? findLastRank(statusId)) + TASK_RANK_STEP;
    lastRanks.set(statusId, rank);
    return rank;
  };

  function findLastRank(statusId: string): number {
    const room = tasks.filter(({ statusRef }) => statusRef === statusId).length * TASK_RANK_STEP;
    const present = getTasksByStatus(state, statusId);
    const lastRank = present.at(-1)?.rank ?? 0;
    if (Number.isSafeInteger(lastRank + room)) return lastRank;
    normalizeStatusTaskRanks(state, statusId);
    return present.length * TASK_RANK_STEP;
  }
}
