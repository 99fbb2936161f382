/** Workspace identifiers and titles: both are unique within the dashboard. */

import type { WorkspaceRecord } from "./dashboard.ts";
import { toText } from "./json.ts";

/** The identifier that a title gives; `index` is the workspace's position from 0. */
export function createWorkspaceId(title: unknown, index: number): string {
  const slug = title
    ? toText(title)
        .trim()
        .toLowerCase()
        .replace(/[^a-zа-яё0-9]+/g, "-")
        .replace(/^-|-$/g, "")
    : "";
  return slug || `workspace-${index + 1}`;
}

/** As `createWorkspaceId`, with "-2", "-3" and so on where another workspace has that identifier. */
export function createUniqueWorkspaceId(title: unknown, index: number, takenIds: ReadonlySet<string>): string {
  const base = createWorkspaceId(title, index);
  let id = base;
  for (let n = 2; takenIds.has(id); n += 1) id = `${base}-${n}`;
  return id;
}

export function normalizeWorkspaceTitle(value: unknown): string {
  return value ? toText(value).trim().replace(/\s+/g, " ") : "";
}

/** The form in which titles are compared. */
function getWorkspaceTitleKey(value: unknown): string {
  return normalizeWorkspaceTitle(value).toLowerCase();
}

/** The title, with " 1", " 2" and so on where another of the workspaces has it. */
export function createUniqueWorkspaceTitle(
  title: unknown,
  workspaces: readonly WorkspaceRecord[],
  excludedWorkspaceId?: string,
): string {
  const others = workspaces.filter((workspace) => !excludedWorkspaceId || workspace.id !== excludedWorkspaceId);
  return freeTitle(title, new Set(others.map((workspace) => getWorkspaceTitleKey(workspace.title))));
}

/** Earlier workspaces keep their titles, later namesakes get a number. */
export function normalizeUniqueWorkspaceTitles(workspaces: readonly WorkspaceRecord[]): WorkspaceRecord[] {
  const takenKeys = new Set<string>();
  return workspaces.map((workspace) => {
    const title = freeTitle(workspace.title, takenKeys);
    takenKeys.add(title.toLowerCase());
    return { ...workspace, title };
  });
}

function freeTitle(wanted: unknown, takenKeys: ReadonlySet<string>): string {
  const base = normalizeWorkspaceTitle(wanted) || "Workspace";
  let title = base;
  for (let n = 1; takenKeys.has(title.toLowerCase()); n += 1) title = `${base} ${n}`;
  return title;
}
