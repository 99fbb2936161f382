import type { DashboardConfig } from "../../model/dashboard.ts";
import type { PublicTaskState, WorkflowSlice } from "../../model/tasks/api.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { buildProjectPayload } from "./project-links.ts";

/** What the page sees of the task file. */
export function buildPublicState(state: TaskState, config: DashboardConfig): PublicTaskState {
  const { settings, statuses, tasks } = buildWorkflowSlice(state);
  return { revision: state.revision, settings, statuses, projects: buildProjectPayload(state, config), tasks };
}

export function buildWorkflowSlice({ settings, statuses, tasks }: TaskState): WorkflowSlice {
  return { settings, statuses: statuses.toSorted((left, right) => left.position - right.position), tasks };
}
