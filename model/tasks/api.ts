/**
 * What the eighteen requests under `/api/tasks` carry and answer. Every answer travels in an `ApiSuccessEnvelope`, every
 * refusal in an `ApiErrorEnvelope`.
 */

import type { CardKind, DashboardConfig } from "../dashboard.ts";
import type {
  AttachmentType,
  BoardSettings,
  DateField,
  DateFieldSetting,
  Priority,
  ProjectColor,
  StatusRecord,
  TaskDates,
  TaskRecord,
  TaskSettings,
} from "./state.ts";

// The task state

/** A project as the dashboard's cards tell it, in any workspace. */
export interface ProjectCatalogEntry {
  id: string;
  title: string;
  icon: string;
  workspaceId: string;
  archived: boolean;
}

/** A project as tasks show it; a detached one has left the dashboard and keeps its last known title and icon. */
export interface ProjectEntry {
  id: string;
  title: string;
  icon: string;
  /** Null when detached. */
  workspaceId: string | null;
  archived: boolean;
  detached: boolean;
  /** Usually a `ProjectColor`. */
  color: string;
}

/** `GET /state`. */
export interface PublicTaskState {
  revision: number;
  settings: TaskSettings;
  /** By ascending position. */
  statuses: StatusRecord[];
  projects: ProjectEntry[];
  tasks: TaskRecord[];
}

/** The part of the state that a settings or status change may touch, whole. */
export interface WorkflowSlice {
  settings: TaskSettings;
  /** By ascending position. */
  statuses: StatusRecord[];
  tasks: TaskRecord[];
}

// Attention

export type AttentionCode =
  "release_overdue" | "due_overdue" | "start_overdue" | "release_today" | "due_today" | "start_today";

/** Why a task wants to be looked at today. */
export interface AttentionReason {
  code: AttentionCode;
  label: string;
  fieldName: DateField;
  /** "YYYY-MM-DD". */
  date: string;
}

export interface WidgetItem {
  id: string;
  number: number;
  /** "TASK-" and the number. */
  key: string;
  title: string;
  statusId: string;
  priority: Priority;
  projectIds: string[];
  dates: TaskDates;
  /** The first of `reasons`. */
  primaryReason: AttentionReason | null;
  reasons: AttentionReason[];
}

/** `GET /widget`. */
export interface WidgetSummary {
  revision: number;
  /** The local day that the summary is about, "YYYY-MM-DD". */
  date: string;
  activeCount: number;
  today: { count: number; items: WidgetItem[] };
  overdue: { count: number; items: WidgetItem[] };
}

// Changes

/** With an `id`: an attachment that the task already has, keeping whatever the entry leaves out. Without: a new one. */
export interface AttachmentInput {
  id?: string;
  type?: AttachmentType;
  title?: string;
  target?: string;
}

/** `POST /`. */
export interface CreateTaskPayload {
  title: string;
  description?: string;
  statusId?: string;
  priority?: Priority;
  projectIds?: string[];
  dates?: Partial<Record<DateField, string | null>>;
  attachments?: AttachmentInput[];
}

/** `PATCH /:taskId`; `dates` merge into the task's, the two lists replace the task's. */
export type UpdateTaskPayload = Partial<Omit<CreateTaskPayload, "statusId">>;

/** `POST /:taskId/move`; without neighbours the task goes to the end of the status. */
export interface MoveTaskPayload {
  targetStatusId: string;
  /** The task that is to follow the moved one. */
  beforeTaskId?: string | null;
  /** The task that is to precede the moved one. */
  afterTaskId?: string | null;
}

/** `PATCH /projects/:projectId/appearance`. */
export interface ProjectAppearancePayload {
  color: ProjectColor;
}

/** `PATCH /settings`. */
export interface SettingsPatch {
  defaultStatusId?: string;
  defaultPriority?: Priority;
  dateFields?: Partial<Record<DateField, Partial<Pick<DateFieldSetting, "enabled" | "milestoneStatusId">>>>;
  board?: Partial<Pick<BoardSettings, "defaultSort" | "showDoneColumn" | "trashDisplayMode" | "cardDensity">>;
  widget?: { todayLimit?: number; overdueLimit?: number };
}

/** `POST /statuses`. */
export interface CreateStatusPayload {
  label: string;
  color?: string;
  position?: number;
  enabled?: boolean;
}

/** `PATCH /statuses/:statusId`; the settings patch is applied first, so a status can hand over its role and go. */
export interface UpdateStatusPayload extends Partial<CreateStatusPayload> {
  /** Only with `enabled` false: where the status's tasks go. */
  migrationTargetStatusId?: string;
  workflowSettingsPatch?: SettingsPatch;
}

/** `DELETE /statuses/:statusId`. */
export interface DeleteStatusPayload {
  targetStatusId?: string;
  workflowSettingsPatch?: SettingsPatch;
}

/** `POST /workflow/reset`. */
export interface ResetWorkflowPayload {
  migrationTargetStatusId?: string;
}

// Answers of the changes

/** Create (201), update, move, trash and restore. */
export interface TaskChanged {
  revision: number;
  task: TaskRecord;
}

export interface TaskDeleted {
  revision: number;
  deletedTaskId: string;
}

export interface ProjectAppearanceChanged {
  revision: number;
  project: ProjectEntry;
}

/** `POST /:taskId/attachments/:attachmentId/open`: takes no body and changes nothing. */
export interface AttachmentOpened {
  taskId: string;
  attachmentId: string;
  type: AttachmentType;
  opened: true;
}

export interface SettingsChanged {
  revision: number;
  settings: TaskSettings;
  workflow: WorkflowSlice;
}

/** Answered with 201. */
export interface StatusCreated {
  revision: number;
  status: StatusRecord;
  workflow: WorkflowSlice;
}

export interface StatusChanged {
  revision: number;
  status: StatusRecord;
  migratedTaskCount: number;
  workflow: WorkflowSlice;
}

export interface StatusDeleted {
  revision: number;
  deletedStatusId: string;
  migratedTaskCount: number;
  workflow: WorkflowSlice;
}

export interface StatusesReordered {
  revision: number;
  workflow: WorkflowSlice;
}

export interface WorkflowReset {
  revision: number;
  migratedTaskCount: number;
  removedCustomStatusCount: number;
  workflow: WorkflowSlice;
}

// Changes that may take projects out of the dashboard

export type LifecycleOperation =
  | { type: "set_card_kind"; cardId: string; nextKind: CardKind }
  | { type: "delete_archived_workspace"; workspaceId: string };

/** What happens to the tasks of a project that leaves. */
export type ProjectResolution = { action: "keep" | "unlink" } | { action: "replace"; replacementProjectId: string };

/** By the identifier of the leaving project. */
export type ProjectResolutions = Record<string, ProjectResolution>;

export interface DisappearingProjectEntry extends ProjectCatalogEntry {
  relatedTaskCount: number;
  relatedTaskIds: string[];
}

export interface AffectedTaskEntry {
  id: string;
  number: number;
  title: string;
  statusId: string;
  /** Those of the task's projects that leave. */
  matchedProjectIds: string[];
}

export interface ReplacementProjectEntry extends ProjectCatalogEntry {
  color: string;
}

export interface LifecyclePreview {
  previewToken: string;
  operation: LifecycleOperation;
  expectedRevision: number;
  expectedConfigChecksum: string;
  projectChanges: { disappearing: DisappearingProjectEntry[]; appearing: ProjectCatalogEntry[] };
  affectedTasks: AffectedTaskEntry[];
  replacementProjects: ReplacementProjectEntry[];
  requiresResolution: boolean;
}

/** `POST /project-lifecycle/apply`: one resolution for each disappearing project and no other. */
export interface LifecycleApplyRequest {
  operation: LifecycleOperation;
  resolutions: ProjectResolutions;
  expectedRevision: number;
  expectedConfigChecksum: string;
  previewToken: string;
}

export interface LifecycleApplyResult {
  /** One higher only when the task file changed. */
  revision: number;
  configChecksum: string;
  config: DashboardConfig;
  state: PublicTaskState;
  lifecycle: {
    disappearedProjectIds: string[];
    appearedProjectIds: string[];
    affectedTaskIds: string[];
    updatedTaskIds: string[];
    resolutions: ProjectResolutions;
  };
  snapshotId: string;
  transactionId: string;
}
