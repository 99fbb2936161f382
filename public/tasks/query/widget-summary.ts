import type { ProjectEntry, WidgetItem, WidgetSummary } from "../../../model/tasks/api.ts";
import { buildWidgetSummary } from "../../../model/tasks/attention.ts";
import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { EMPTY_SNAPSHOT, type TaskSnapshot } from "../snapshot.ts";
import { formatTaskTitle } from "../task-texts.ts";

export type WidgetProject = Omit<ProjectEntry, "workspaceId">;
export type ShownWidgetItem = WidgetItem & { projects: WidgetProject[] };

/** The lists are complete: how much of them is in sight is the widget's own affair. */
interface ShownList {
  count: number;
  hiddenCount: 0;
  items: ShownWidgetItem[];
}

export interface ShownWidgetSummary {
  revision: number | null;
  /** The local day that the summary is about, "YYYY-MM-DD". */
  date: string;
  /** Neither finished nor in Trash. */
  activeCount: number;
  today: ShownList;
  overdue: ShownList;
}

/** What wants to be looked at today, made from what the page already has. */
export function selectWidgetSummary(
  snapshot: TaskSnapshot = EMPTY_SNAPSHOT,
  { now = new Date(), dateOnly = "" }: { now?: Date; dateOnly?: string } = {},
): ShownWidgetSummary {
  const summary = buildWidgetSummary(snapshot, dateOnly || toLocalDateOnly(now));
  const projects = new Map(snapshot.projects.map((project) => [project.id, project]));
  const show = ({ count, items }: WidgetSummary["today"]): ShownList => ({
    count,
    hiddenCount: 0,
    items: items.map((item) => ({
      ...item,
      title: formatTaskTitle(item),
      projects: item.projectIds.map((id) => showProject(id, projects.get(id))),
    })),
  });
  return { ...summary, today: show(summary.today), overdue: show(summary.overdue) };
}

/** A project that nobody lists any more has left the dashboard. */
function showProject(id: string, project: ProjectEntry | undefined): WidgetProject {
  return {
    id,
    title: project?.title || "Отсоединённый проект",
    icon: project?.icon || "",
    color: project?.color || "gray",
    archived: Boolean(project?.archived),
    detached: project ? Boolean(project.detached) : true,
  };
}
