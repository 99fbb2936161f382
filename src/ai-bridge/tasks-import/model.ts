import type { ProjectEntry } from "../../../model/tasks/api.ts";
import { getStatusMap } from "../../../model/tasks/selectors.ts";
import { DATE_FIELDS, type DateField, PRIORITIES, type StatusRecord } from "../../../model/tasks/state.ts";
import { buildProjectPayload } from "../../tasks/project-links.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { compareTexts } from "../answers/issues.ts";
import type { TaskImportConstraints } from "../answers/task-schema.ts";

/** What the stored data let imported tasks name. */
export interface TaskImportModel {
  statuses: Map<string, StatusRecord>;
  projects: Map<string, ProjectEntry>;
  enabledDateFields: DateField[];
}

export function createTaskImportModel({ config, state }: Pick<TasksContext, "config" | "state">): TaskImportModel {
  const projects = buildProjectPayload(state, config);
  return {
    statuses: getStatusMap(state),
    projects: new Map(projects.map((project) => [project.id, project])),
    enabledDateFields: DATE_FIELDS.filter((field) => state.settings.dateFields[field].enabled),
  };
}

/** The same for the schema that the answer is tested against. */
export function createConstraints({
  statuses,
  projects,
  enabledDateFields,
}: TaskImportModel): Omit<TaskImportConstraints, "maxTasks"> {
  const byPosition = (left: StatusRecord, right: StatusRecord) =>
    left.position - right.position || compareTexts(left.id, right.id);
  const openStatuses = [...statuses.values()].filter((status) => findStatusFault(status) === null).sort(byPosition);
  const openProjects = [...projects.values()].filter((project) => findProjectFault(project) === null);
  return {
    statusRefs: openStatuses.map(({ id }) => id),
    priorities: PRIORITIES,
    projectRefs: openProjects.map(({ id }) => id).sort(compareTexts),
    dateFields: enabledDateFields,
  };
}

type Fault = [code: string, message: string];

/** Why a task can't start in the status; null when it can. Done is allowed. */
export function findStatusFault(status: StatusRecord | undefined): Fault | null {
  if (!status) return ["STATUS_NOT_FOUND", "Status ID не существует в актуальном workflow."];
  if (!status.enabled) return ["STATUS_DISABLED", "Status выключен в актуальном workflow."];
  if (status.terminalType !== "trash") return null;
  return ["STATUS_FORBIDDEN", "Trash нельзя использовать как начальный status импорта."];
}

export function findProjectFault(project: ProjectEntry | undefined): Fault | null {
  if (!project) return ["PROJECT_NOT_FOUND", "Project ID не существует в актуальном Quillet."];
  if (project.archived) return ["PROJECT_ARCHIVED", "Archived project нельзя назначить импортируемой задаче."];
  if (!project.detached) return null;
  return ["PROJECT_DETACHED", "Отсоединённый проект нельзя назначить импортируемому task."];
}
