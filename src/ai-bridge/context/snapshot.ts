import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type { ContextBinding } from "../../../model/ai-bridge/safe-context.ts";
import type {
  CardRecord,
  DashboardConfig,
  LinkRecord,
  ProjectStatus,
  WorkspaceRecord,
} from "../../../model/dashboard.ts";
import { isSameJson } from "../../../model/json.ts";
import type { AttachmentRecord, StatusRecord, TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { isChecksum } from "../../storage/checksum.ts";
import { buildProjectPayload } from "../../tasks/project-links.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { createBinding } from "../binding.ts";
import { checksumValue } from "../stable-json.ts";
import { refuseContext } from "./context-error.ts";
import { nameLinks } from "./link-names.ts";

const { compare: compareTexts } = new Intl.Collator("ru");

/** `contextRef` names a thing in the context of the tasks: its place among all of its kind, never a stored identifier. */
export interface TaskEntry {
  raw: TaskRecord;
  contextRef: string;
}

export interface WorkspaceEntry {
  raw: WorkspaceRecord;
  contextRef: string;
}

export interface CardEntry {
  raw: CardRecord;
  workspace: WorkspaceEntry;
  /** From 0. */
  slotIndex: number;
  contextRef: string;
}

export interface LinkEntry {
  selectorId: string;
  /** By which an answer hands the link back. */
  ownName: string;
  raw: LinkRecord;
  card: CardEntry;
  /** From 0. */
  linkIndex: number;
}

export interface AttachmentEntry {
  selectorId: string;
  raw: AttachmentRecord;
  task: TaskEntry;
}

export interface ProjectEntry {
  id: string;
  title: string;
  icon: string;
  archived: boolean;
  /** Tasks name it, but its card is gone. */
  detached: boolean;
  projectStatus: ProjectStatus | null;
}

/** All that can be selected, each kind by its selector and in the order in which contexts tell it. */
export interface ContextSnapshot {
  config: DashboardConfig;
  state: TaskState;
  binding: ContextBinding;
  statuses: Map<string, StatusRecord>;
  tasks: Map<string, TaskEntry>;
  workspaces: Map<string, WorkspaceEntry>;
  cards: Map<string, CardEntry>;
  cardLinks: Map<string, LinkEntry>;
  projects: Map<string, ProjectEntry>;
  taskAttachments: Map<string, AttachmentEntry>;
}

export function createSnapshot({ config, configChecksum, state }: TasksContext): ContextSnapshot {
  if (!config || !state || !isChecksum(configChecksum)) {
    const message = "Authoritative state для AI Context недоступен.";
    refuseContext("AI_BRIDGE_CONTEXT_SOURCE_INVALID", message, null, 503);
  }
  const statuses = state.statuses.toSorted(
    (left, right) => left.position - right.position || compareTexts(left.id, right.id),
  );
  const tasks = sortTasks(state.tasks, statuses).map((raw, index) => ({ raw, contextRef: numberRef("task", index) }));
  const workspaces = config.workspaces.map((raw, index) => ({ raw, contextRef: numberRef("workspace", index) }));
  const cards = workspaces
    .flatMap((workspace) => workspace.raw.blocks.map((raw, slotIndex) => ({ raw, workspace, slotIndex })))
    .map((card, index) => ({ ...card, contextRef: numberRef("card", index) }));
  return {
    config,
    state,
    binding: createBinding({ configChecksum, state }),
    statuses: mapBy(statuses, ({ id }) => id),
    tasks: mapBy(tasks, ({ raw }) => raw.id),
    workspaces: mapBy(workspaces, ({ raw }) => raw.id),
    cards: mapBy(cards, ({ raw }) => raw.id ?? ""),
    cardLinks: mapBy(cards.flatMap(listLinks), ({ selectorId }) => selectorId),
    projects: mapBy(listProjects(state, config, cards), ({ id }) => id),
    taskAttachments: mapBy(tasks.flatMap(listAttachments), ({ selectorId }) => selectorId),
  };
}

/** What a request selects from. Refused when it was built on other data than the present ones. */
export function openSnapshot(context: TasksContext, { binding }: ValidatedContextRequest): ContextSnapshot {
  const snapshot = createSnapshot(context);
  const actual = snapshot.binding;
  if (isSameJson(binding, actual)) return snapshot;
  const message = "Состояние Quillet изменилось после загрузки Context Catalog. Постройте новый Preview.";
  const details = { expectedTaskRevision: binding.taskRevision, actualTaskRevision: actual.taskRevision };
  return refuseContext("AI_BRIDGE_CONTEXT_STALE", message, details, 409);
}

/** By title. */
export function compareProjects(left: ProjectEntry, right: ProjectEntry): number {
  return compareTexts(left.title, right.title) || compareTexts(left.id, right.id);
}

/** By status, then as on the board. */
function sortTasks(tasks: TaskRecord[], statuses: StatusRecord[]): TaskRecord[] {
  const positions = new Map(statuses.map(({ id, position }) => [id, position]));
  const positionOf = ({ statusId }: TaskRecord) => positions.get(statusId) ?? 0;
  return tasks.toSorted(
    (left, right) =>
      positionOf(left) - positionOf(right) ||
      left.rank - right.rank ||
      left.number - right.number ||
      compareTexts(left.id, right.id),
  );
}

/** A selector changes with the link's text, address and place: nobody selects a link that they have not seen. */
function listLinks(card: CardEntry): LinkEntry[] {
  return [...nameLinks(card.raw)].map(([ownName, raw], linkIndex) => {
    const selectorId = createSelectorId("cardlink", [card.raw.id, linkIndex, raw.label, raw.value]);
    return { selectorId, ownName, raw, card, linkIndex };
  });
}

function listAttachments(task: TaskEntry): AttachmentEntry[] {
  return task.raw.attachments.map((raw, index) => {
    const selectorId = createSelectorId("attachment", [task.raw.id, raw.id || index, raw.type, raw.target]);
    return { selectorId, raw, task };
  });
}

function listProjects(state: TaskState, config: DashboardConfig, cards: CardEntry[]): ProjectEntry[] {
  const cardStatuses = new Map(cards.map(({ raw }) => [raw.id, raw.projectMeta?.status]));
  return buildProjectPayload(state, config).map(({ id, title, icon, archived, detached }) => {
    if (!detached) return { id, title, icon, archived, detached, projectStatus: cardStatuses.get(id) ?? "active" };
    const face = { title: title || "Отсоединённый проект", icon: icon || "📦" };
    return { id, ...face, archived, detached, projectStatus: null };
  });
}

function createSelectorId(prefix: string, content: unknown[]): string {
  return `${prefix}_${checksumValue(content).slice(0, 24)}`;
}

/** "task_001" */
function numberRef(kind: string, index: number): string {
  return `${kind}_${String(index + 1).padStart(3, "0")}`;
}

function mapBy<Entry>(entries: Entry[], selectorOf: (entry: Entry) => string): Map<string, Entry> {
  return new Map(entries.map((entry) => [selectorOf(entry), entry]));
}
