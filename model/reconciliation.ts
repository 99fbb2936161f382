/** What a restore of a dashboard without tasks means for the tasks that stay. */

import type { AffectedTaskEntry, ProjectCatalogEntry, ReplacementProjectEntry } from "./tasks/api.ts";

/** A project that tasks name and the restored dashboard lacks. */
export interface MissingProjectEntry {
  id: string;
  title: string;
  icon: string;
  /** Null when the project had left the dashboard before. */
  workspaceId: string | null;
  archived: boolean;
  color: string;
  /** Whether it had left the dashboard before. */
  detached: boolean;
  relatedTaskCount: number;
  relatedTaskIds: string[];
}

/** A project that is on both dashboards. */
export interface PreservedProjectEntry {
  id: string;
  before: ProjectCatalogEntry;
  after: ProjectCatalogEntry;
  renamed: boolean;
  moved: boolean;
  archivedChanged: boolean;
}

/** What can be said before anything is decided about the missing projects. */
export interface ReconciliationOutlook {
  disappearing: MissingProjectEntry[];
  appearing: ProjectCatalogEntry[];
  preserved: PreservedProjectEntry[];
  affectedTasks: AffectedTaskEntry[];
  replacementProjects: ReplacementProjectEntry[];
  requiresResolution: boolean;
}
