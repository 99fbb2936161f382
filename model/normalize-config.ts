/**
 * The one form of the dashboard document. The server decides with it what is stored, the page keeps its working copy
 * in it. A record keeps the order of its members, what it lacked comes last: whether a document changed is told by
 * comparing texts.
 */

import { normalizeNoteWithText } from "./card-note.ts";
import {
  ALLOWED_CARD_KINDS,
  ALLOWED_PROJECT_STATUSES,
  type CardKind,
  type CardRecord,
  type DashboardConfig,
  type LinkRecord,
  type ProjectMetaRecord,
  type ProjectStatus,
  type TaskTrackerRecord,
  type WorkspaceRecord,
} from "./dashboard.ts";
import { isPlainObject, type JsonObject, toText } from "./json.ts";
import { createUniqueWorkspaceId, normalizeUniqueWorkspaceTitles, normalizeWorkspaceTitle } from "./workspace-ids.ts";

export const CARDS_PER_WORKSPACE = 3;

/**
 * "normalize" for what is stored. "keep" for the page: the lists of its working copy stay the same objects, and a text
 * under edit is not touched.
 */
export type LinkRule = "normalize" | "keep";

/** The document as the server stores it: a new one, the given one stays as it was. */
export function normalizeConfig(config: unknown): DashboardConfig {
  const { blocks, activeWorkspaceId, workspaces: given, taskTracker, ...rest } = recordOf(config);
  const workspaces = normalizeWorkspaces(given, blocks, "normalize");
  return {
    ...rest,
    appTitle: textOr("Tamsel Quillet", rest.appTitle),
    activeWorkspaceId: activeIdAmong(workspaces, activeWorkspaceId),
    workspaces,
    taskTracker: normalizeTaskTracker(taskTracker),
  };
}

/** The page's working copy, changed in place. Here an archived workspace is shown only when there is no other. */
export function normalizeWorkspacesConfig(config: unknown): DashboardConfig {
  const document = recordOf(config);
  const workspaces = normalizeWorkspaces(document.workspaces, document.blocks, "keep");
  document.workspaces = workspaces;
  delete document.blocks;
  document.activeWorkspaceId = activeIdAmong(getAvailableWorkspaces(workspaces), document.activeWorkspaceId);
  if (!isPlainObject(document.taskTracker)) document.taskTracker = normalizeTaskTracker(null);
  return document as DashboardConfig;
}

/** The workspaces that are not archived, or all of them when every one is. */
export function getAvailableWorkspaces(workspaces: WorkspaceRecord[]): WorkspaceRecord[] {
  const open = workspaces.filter((workspace) => workspace.archived !== true);
  return open.length > 0 ? open : workspaces;
}

/** A workspace's cards: always three. */
export function normalizeWorkspaceBlocks(blocks: unknown, links: LinkRule = "normalize"): CardRecord[] {
  const given = Array.isArray(blocks) ? blocks.slice(0, CARDS_PER_WORKSPACE) : [];
  return Array.from({ length: CARDS_PER_WORKSPACE }, (_, index) =>
    index < given.length ? normalizeProjectBlock(given[index], index, links) : createDefaultProjectBlock(index),
  );
}

/** One card at its position from 0. Its identifier is never added, changed or dropped here. */
export function normalizeProjectBlock(block: unknown, index: number, links: LinkRule = "normalize"): CardRecord {
  const given = recordOf(block);
  const byDefault = createDefaultProjectBlock(index);
  const kind = normalizeCardKind(given.kind);
  const card = {
    ...given,
    title: textOr(byDefault.title, given.title),
    icon: textOr(byDefault.icon, given.icon),
    kind,
    links: links === "keep" && Array.isArray(given.links) ? given.links : normalizeLinks(given.links),
  } as CardRecord;

  const projectMeta = normalizeProjectMeta(given.projectMeta, kind);
  if (projectMeta) card.projectMeta = projectMeta;
  else delete card.projectMeta;

  const note = normalizeNoteWithText(given.note);
  if (note) card.note = note;
  else delete card.note;
  return card;
}

export function createDefaultProjectBlock(index: number): CardRecord {
  return { title: `Карточка ${index + 1}`, icon: "📦", kind: "collection", links: [] };
}

/** A project always has this record, a collection keeps the one it has. */
function normalizeProjectMeta(projectMeta: unknown, cardKind: CardKind): ProjectMetaRecord | undefined {
  if (cardKind !== "project" && !isPlainObject(projectMeta)) return undefined;
  const given = recordOf(projectMeta);
  return { ...given, status: normalizeProjectStatus(given.status) };
}

function normalizeCardKind(value: unknown): CardKind {
  return ALLOWED_CARD_KINDS.find((kind) => kind === value) ?? "collection";
}

function normalizeProjectStatus(value: unknown): ProjectStatus {
  return ALLOWED_PROJECT_STATUSES.find((status) => status === value) ?? "active";
}

function normalizeWorkspaces(workspaces: unknown, legacyBlocks: unknown, links: LinkRule): WorkspaceRecord[] {
  if (!Array.isArray(workspaces) || workspaces.length === 0) {
    return [{ id: "main", title: "Main", icon: "🌙", blocks: normalizeWorkspaceBlocks(legacyBlocks, links) }];
  }
  // A made identifier gives way to every stored one, also to those that come later: stored ones must never change.
  const takenIds = new Set(workspaces.map((workspace) => toText(recordOf(workspace).id).trim()));
  return normalizeUniqueWorkspaceTitles(
    workspaces.map((entry, index) => {
      const given = recordOf(entry);
      const id = textOr("", given.id) || createUniqueWorkspaceId(given.title, index, takenIds);
      takenIds.add(toText(id));
      return {
        ...given,
        id,
        title: normalizeWorkspaceTitle(given.title),
        icon: textOr("🌙", given.icon),
        blocks: normalizeWorkspaceBlocks(given.blocks, links),
      };
    }),
  );
}

function activeIdAmong(workspaces: WorkspaceRecord[], wanted: unknown): string {
  const active = workspaces.find((workspace) => workspace.id === wanted) ?? (workspaces[0] as WorkspaceRecord);
  return active.id;
}

function normalizeLinks(links: unknown): LinkRecord[] {
  if (!Array.isArray(links)) return [];
  return links.filter(isPlainObject).map((link) => ({
    ...link,
    label: toText(link.label || "Без названия").trim(),
    type: toText(link.type || "url").trim(),
    value: toText(link.value || "").trim(),
  }));
}

function normalizeTaskTracker(taskTracker: unknown): TaskTrackerRecord {
  const given = recordOf(taskTracker);
  return {
    enabled: Boolean(given.enabled),
    title: textOr("Tamsel Tasks", given.title),
    icon: textOr("✓", given.icon),
  };
}

/** What is there stays as it is, but an object or a list has no text: to show one could stop the whole page. */
function textOr(fallback: string, value: unknown): string {
  return (typeof value === "object" ? fallback : value || fallback) as string;
}

function recordOf(value: unknown): JsonObject {
  return isPlainObject(value) ? value : {};
}
