import type {
  ImportMode,
  NormalizedImportTask,
  ReplaceImpact,
  StatusTaskCount,
  TaskImportSummary,
} from "../../../model/ai-bridge/tasks-import.ts";
import { DATE_FIELDS, type DateField, type TaskRecord, type TaskState } from "../../../model/tasks/state.ts";
import { compareTexts } from "../answers/issues.ts";

export interface SummaryOptions {
  importMode: ImportMode;
  sourceTaskCount: number;
  selectedTaskCount: number;
  /** The tasks that would be imported. */
  tasks: NormalizedImportTask[];
  state: Pick<TaskState, "tasks" | "nextTaskNumber">;
  enabledDateFields: DateField[];
}

/** What would change. */
export function buildSummary(options: SummaryOptions): TaskImportSummary {
  const { importMode, sourceTaskCount, selectedTaskCount, tasks, state, enabledDateFields } = options;
  const replaces = importMode === "replace";
  const existingTaskCount = state.tasks.length;
  const count = tasks.length;
  const first = state.nextTaskNumber;
  const projectCounts = countTexts(tasks.flatMap(({ projectRefs }) => projectRefs));
  const dateUsage = enabledDateFields.map((field) => [field, tasks.filter(({ dates }) => dates[field]).length]);
  return {
    sourceTaskCount,
    selectedTaskCount,
    validSelectedTaskCount: count,
    existingTaskCount,
    resultingTaskCount: replaces ? count : existingTaskCount + count,
    replacedTaskCount: replaces ? existingTaskCount : 0,
    affectedStatuses: countStatuses(tasks.map(({ statusRef }) => statusRef)),
    affectedProjects: projectCounts.map(([projectRef, taskCount]) => ({ projectRef, taskCount })),
    dateUsage: Object.fromEntries(dateUsage),
    attachmentUsage: { urlAttachmentCount: tasks.flatMap(({ urlAttachments }) => urlAttachments).length },
    nextTaskNumbers: {
      first: count > 0 ? first : null,
      last: count > 0 ? first + count - 1 : null,
      next: first + count,
    },
    ...(replaces && { replaceImpact: measureLoss(state.tasks) }),
  };
}

function measureLoss(tasks: TaskRecord[]): ReplaceImpact {
  const attachments = tasks.flatMap((task) => task.attachments);
  const urlAttachmentCount = attachments.filter(({ type }) => type === "url").length;
  const doneTaskCount = tasks.filter(({ completedAt }) => completedAt).length;
  const trashTaskCount = tasks.filter(({ trashedAt }) => trashedAt).length;
  return {
    taskCount: tasks.length,
    projectRelationCount: tasks.flatMap(({ projectIds }) => projectIds).length,
    urlAttachmentCount,
    localAttachmentCount: attachments.length - urlAttachmentCount,
    dateValueCount: tasks.flatMap(({ dates }) => DATE_FIELDS.filter((field) => dates[field])).length,
    doneTaskCount,
    completionMetadataCount: doneTaskCount,
    trashTaskCount,
    trashMetadataCount: trashTaskCount,
    statusDistribution: countStatuses(tasks.map(({ statusId }) => statusId)),
  };
}

function countStatuses(statusIds: string[]): StatusTaskCount[] {
  return countTexts(statusIds).map(([statusRef, taskCount]) => ({ statusRef, taskCount }));
}

function countTexts(texts: string[]): [text: string, count: number][] {
  const counts = new Map<string, number>();
  for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1);
  return [...counts].sort(([left], [right]) => compareTexts(left, right));
}
