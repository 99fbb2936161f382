/** What a restore would change, workspace by workspace and task by task. */

import type { CardRecord, DashboardConfig, WorkspaceRecord } from "../../model/dashboard.ts";
import { isSameJson, type JsonObject } from "../../model/json.ts";
import type {
  CardPreviewItem,
  ConfigDelta,
  EntityDelta,
  LinkPreviewItem,
  ProjectAppearancePreviewItem,
  ProjectPreviewItem,
  StatusPreviewItem,
  TaskPreviewItem,
  TasksDelta,
  WorkspacePreviewItem,
} from "../../model/recovery.ts";
import { collectProjectCatalog, getStatusMap } from "../../model/tasks/selectors.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { countArchived } from "./summaries.ts";

const MAX_DIFF_IDS = 100;

/** What each compared member is called on the page. */
const WORKSPACE_LABELS = { title: "title", icon: "icon", archived: "archived", position: "position", blocks: "cards" };
const PROJECT_LABELS = {
  kind: "kind",
  title: "title",
  icon: "icon",
  workspaceId: "workspace",
  workspaceArchived: "workspaceArchived",
  workspacePosition: "workspacePosition",
  position: "position",
  status: "status",
  links: "links",
  note: "note",
};
/** Its links are compared one by one. */
const CARD_LABELS = { title: "title", icon: "icon", workspaceId: "workspace", position: "position", note: "note" };
const LINK_LABELS = { label: "title" };
const TASK_LABELS = {
  number: "number",
  title: "title",
  description: "description",
  statusId: "status",
  priority: "priority",
  projectIds: "projects",
  dates: "dates",
  rank: "rank",
  attachments: "attachments",
  previousStatusId: "previousStatus",
  createdAt: "createdAt",
  updatedAt: "updatedAt",
  statusChangedAt: "statusChangedAt",
  completedAt: "completedAt",
  trashedAt: "trashedAt",
};
const STATUS_LABELS = {
  label: "label",
  color: "color",
  position: "position",
  enabled: "enabled",
  protected: "protected",
  terminalType: "terminalType",
  systemKey: "systemKey",
};
const PROJECT_APPEARANCE_LABELS = {
  color: "color",
  lastKnownTitle: "title",
  lastKnownIcon: "icon",
  detached: "detached",
};
const COMPARED_SETTINGS = [
  ...["defaultStatusId", "defaultPriority", "doneStatusId", "trashStatusId"],
  ...["dateFields", "board", "widget"],
];

/** One workspace, project, task …: what the page shows of it, and all that counts as a change. */
interface Entity<Item> {
  item: Item;
  compared: JsonObject;
}

/** Without a current document everything is new. */
export function createConfigDelta(current: DashboardConfig | null, target: DashboardConfig): ConfigDelta {
  // A card that is a project in one of them only has changed, not gone.
  const projectIds = new Set([...collectProjectCatalog(current).keys(), ...collectProjectCatalog(target).keys()]);
  return {
    workspaces: compare(current, target, collectWorkspaces, WORKSPACE_LABELS),
    projects: compare(current, target, (config) => collectProjects(config, projectIds), PROJECT_LABELS),
    cards: compare(current, target, (config) => collectCards(config, projectIds), CARD_LABELS),
    links: compare(current, target, collectLinks, LINK_LABELS),
    archivedWorkspaceCount: { current: current ? countArchived(current) : 0, target: countArchived(target) },
  };
}

export function createTasksDelta(current: TaskState | null, target: TaskState): TasksDelta {
  const changedSettings = COMPARED_SETTINGS.filter((name) => {
    return !isSameJson(current?.settings[name], target.settings[name]);
  });
  return {
    tasks: compare(current, target, collectTasks, TASK_LABELS),
    statuses: compare(current, target, collectStatuses, STATUS_LABELS),
    projectAppearance: compare(current, target, collectProjectAppearance, PROJECT_APPEARANCE_LABELS),
    settings: { changed: changedSettings.length > 0, changedFields: changedSettings },
    revision: { current: current?.revision ?? null, source: target.revision },
    nextTaskNumber: { current: current?.nextTaskNumber ?? null, source: target.nextTaskNumber },
  };
}

function compare<Document, Item extends { id: string; title: string }>(
  current: Document | null,
  target: Document,
  collect: (document: Document) => Entity<Item>[],
  labels: Record<string, string>,
): EntityDelta<Item> {
  const before = indexById(current === null ? [] : collect(current));
  const after = indexById(collect(target));
  const added = [...after.values()].filter(({ item }) => !before.has(item.id));
  const removed = [...before.values()].filter(({ item }) => !after.has(item.id));
  const changed = [...after.values()].flatMap(({ item, compared }) => {
    const known = before.get(item.id);
    const members = known ? findChangedMembers(known.compared, compared) : [];
    return known && members.length > 0 ? [{ item, before: known.item, members }] : [];
  });
  const [addedItems, removedItems, changedItems] = [listFirst(added), listFirst(removed), listFirst(changed)];
  return {
    addedCount: added.length,
    removedCount: removed.length,
    changedCount: changed.length,
    addedIds: addedItems.map(({ item }) => item.id),
    removedIds: removedItems.map(({ item }) => item.id),
    changedIds: changedItems.map(({ item }) => item.id),
    addedItems: addedItems.map(({ item }) => item),
    removedItems: removedItems.map(({ item }) => item),
    changedItems: changedItems.map(({ item, before, members }) => {
      const changedFields = Object.keys(labels).flatMap((name) => (members.includes(name) ? (labels[name] ?? []) : []));
      return { id: item.id, title: item.title, changedFields, before, after: item };
    }),
    truncated: [added, removed, changed].some(({ length }) => length > MAX_DIFF_IDS),
  };
}

function indexById<Item extends { id: string }>(entities: Entity<Item>[]): Map<string, Entity<Item>> {
  return new Map(entities.map((entity) => [entity.item.id, entity]));
}

function findChangedMembers(before: JsonObject, after: JsonObject): string[] {
  return Object.keys({ ...before, ...after }).filter((name) => !isSameJson(before[name], after[name]));
}

function listFirst<Listed extends { item: { id: string } }>(entities: Listed[]): Listed[] {
  return entities.sort((a, b) => (a.item.id < b.item.id ? -1 : 1)).slice(0, MAX_DIFF_IDS);
}

function collectWorkspaces({ workspaces }: DashboardConfig): Entity<WorkspacePreviewItem>[] {
  return workspaces.map(({ id, title, icon, archived: isArchived, blocks }, position) => {
    const archived = Boolean(isArchived);
    const projectCount = blocks.filter(({ kind }) => kind === "project").length;
    return {
      item: { id, title: title || id, icon, archived, position, cardCount: blocks.length, projectCount },
      compared: { title, icon, archived, position, blocks },
    };
  });
}

function collectProjects(config: DashboardConfig, projectIds: Set<string>): Entity<ProjectPreviewItem>[] {
  return mapCards(config, (card, workspace, position, workspacePosition) => {
    const { id, kind, title, icon, projectMeta, links, note } = card;
    if (id === undefined || !projectIds.has(id)) return [];
    const status = projectMeta?.status ?? null;
    const place = { workspaceId: workspace.id, workspaceArchived: Boolean(workspace.archived), position };
    const workspaceTitle = workspace.title || workspace.id;
    const item = { id, title: title || id, icon, ...place, workspaceTitle, status, linkCount: links.length };
    return [{ item, compared: { kind, title, icon, ...place, workspacePosition, status, links, note } }];
  });
}

/** Those that are no projects. */
function collectCards(config: DashboardConfig, projectIds: Set<string>): Entity<CardPreviewItem>[] {
  return mapCards(config, ({ id, title, icon, note }, workspace, position) => {
    if (id === undefined || projectIds.has(id)) return [];
    const item = { id, title: title || id, icon, workspaceTitle: workspace.title };
    return [{ item, compared: { title, icon, workspaceId: workspace.id, position, note } }];
  });
}

/** A link has no identifier: it is the same one while it is the first, or the second, from its card to the same place. */
function collectLinks(config: DashboardConfig): Entity<LinkPreviewItem>[] {
  return mapCards(config, (card, { title: workspaceTitle }) =>
    card.links.map(({ label, type, value }, index) => {
      const before = card.links.slice(0, index).filter((link) => link.type === type && link.value === value);
      const id = JSON.stringify([card.id, type, value, before.length]);
      const item = { id, title: label || value, cardTitle: card.title };
      return { item: { ...item, workspaceTitle }, compared: { label } };
    }),
  );
}

function mapCards<Result>(
  { workspaces }: DashboardConfig,
  describe: (card: CardRecord, workspace: WorkspaceRecord, position: number, workspacePosition: number) => Result[],
): Result[] {
  return workspaces.flatMap((workspace, workspacePosition) =>
    workspace.blocks.flatMap((card, position) => describe(card, workspace, position, workspacePosition)),
  );
}

function collectTasks(state: TaskState): Entity<TaskPreviewItem>[] {
  const statuses = getStatusMap(state);
  return state.tasks.map((task) => {
    const { id, number, statusId, priority, projectIds, dates } = task;
    const item = {
      id,
      number,
      key: `TASK-${number}`,
      title: task.title || id,
      statusId,
      statusLabel: statuses.get(statusId)?.label || statusId,
      priority,
      projectIds,
      dates,
      attachmentCount: task.attachments.length,
    };
    return { item, compared: Object.fromEntries(Object.keys(TASK_LABELS).map((name) => [name, task[name]])) };
  });
}

function collectStatuses({ statuses }: TaskState): Entity<StatusPreviewItem>[] {
  return statuses.map((status) => {
    const { id, label, color, position, enabled, protected: isProtected, terminalType } = status;
    const item = { id, title: label || id, label, color, position, enabled, protected: isProtected, terminalType };
    return { item, compared: status };
  });
}

function collectProjectAppearance({ projectAppearance }: TaskState): Entity<ProjectAppearancePreviewItem>[] {
  return Object.entries(projectAppearance).map(([id, record]) => {
    const { lastKnownTitle, lastKnownIcon: icon, color, detached } = record;
    return { item: { id, title: lastKnownTitle || id, icon, color, detached }, compared: record };
  });
}
