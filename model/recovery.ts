/**
 * What the four requests under `/api/recovery` carry and answer. Every answer travels in an `ApiSuccessEnvelope`, every
 * refusal in an `ApiErrorEnvelope`.
 */

import type { PublicErrorRecord } from "./api.ts";
import type { DashboardConfig, ProjectStatus } from "./dashboard.ts";
import type {
  AuthoritativeState,
  BlockingIssue,
  ExclusiveWrite,
  GateCapabilities,
  GateMode,
  PublicTaskStorageStatus,
  RecoveryGateSnapshot,
  RunningWrite,
  TaskStorageStatus,
} from "./health.ts";
import type { ReconciliationOutlook } from "./reconciliation.ts";
import type { ProjectResolutions } from "./tasks/api.ts";
import type { Priority, TaskDates, TaskState } from "./tasks/state.ts";

// Earlier copies

/** The three in the middle hold a dashboard without tasks; a "snapshot" is a folder that can't be read as one. */
export type RecoverySourceType =
  "unified_snapshot" | "protected_config_snapshot" | "legacy_config_history" | "legacy_latest_config" | "snapshot";

export interface ConfigSummary {
  workspaceCount: number;
  archivedWorkspaceCount: number;
  cardCount: number;
  projectCount: number;
}

export interface TasksSummary {
  schemaVersion: number;
  revision: number;
  nextTaskNumber: number;
  statusCount: number;
  taskCount: number;
  /** How often tasks name a project. */
  projectRelationCount: number;
  referencedProjectCount: number;
}

export interface RecoveryWarning {
  code: string;
  message: string;
}

export interface RecoverySourceStatus {
  validity: "valid" | "invalid";
  compatibility: "unified_ready" | "legacy_migration_required" | "blocked";
  code: string;
  message: string;
}

/** One earlier copy of the data. */
export interface RecoverySourceDescriptor {
  id: string;
  sourceType: RecoverySourceType;
  createdAt: string | null;
  reason: string | null;
  protected: boolean;
  composition: { config: boolean; tasks: boolean };
  manifest?: { backupVersion: number; id: string };
  status: RecoverySourceStatus;
  /** Null for an invalid copy, which has no checksums either. */
  metrics: { config: ConfigSummary; tasks: TasksSummary | null; missingCardIdCount: number } | null;
  checksums?: { config: string; tasks: string | null };
  warnings: RecoveryWarning[];
  validationError: PublicErrorRecord | null;
  /** Only where other copies hold the same dashboard text. */
  duplicateGroup?: { id: string; count: number };
}

export interface RecoverySourceCounts {
  total: number;
  valid: number;
  invalid: number;
  unified: number;
  protectedConfigSnapshots: number;
  legacyLatest: number;
  legacyHistory: number;
  duplicateGroups: number;
}

/** `GET /snapshots`. */
export interface RecoveryCatalog {
  generatedAt: string;
  counts: RecoverySourceCounts;
  /** The newest first. */
  sources: RecoverySourceDescriptor[];
}

// The present state

export type CurrentFileState<Summary> = {
  /** Null when the file is missing. */
  checksum: string | null;
} & (
  | { status: "ready"; code: null; message: null; metrics: Summary }
  | ({ status: "invalid"; metrics: null } & PublicErrorRecord)
);

export interface RecoveryCurrentState {
  config: CurrentFileState<ConfigSummary>;
  tasks: CurrentFileState<TasksSummary>;
  runtimeTaskStorage: PublicTaskStorageStatus;
}

/** A journal that a change of the data has left. Its members from `transactionVersion` on are told as stored. */
export interface RecoveryTransactionSummary {
  id: string;
  transactionId: string;
  status: "completed" | "pending" | "invalid";
  transactionVersion: unknown;
  type: unknown;
  phase: unknown;
  createdAt: string | null;
  error: PublicErrorRecord | null;
}

export interface RecoveryCapabilities extends GateCapabilities {
  catalog: boolean;
  validation: boolean;
  preview: boolean;
  manualSnapshot: boolean;
  applyRestore: boolean;
  legacyApply: boolean;
}

/** `GET /overview`. */
export interface RecoveryOverview {
  generatedAt: string;
  gate: Omit<RecoveryGateSnapshot, "startedAt" | "updatedAt" | "capabilities">;
  currentState: RecoveryCurrentState;
  recoverySources: RecoverySourceCounts;
  transactions: { total: number; pending: number; invalid: number; items: RecoveryTransactionSummary[] };
  dataWriteQueue: {
    pendingCount: number;
    activeOperation: (RunningWrite & { startedAt: string }) | null;
    exclusiveOperation: (ExclusiveWrite & { reservedAt: string; startedAt: string | null }) | null;
  };
  capabilities: RecoveryCapabilities;
}

// What a restore would change

export interface ChangedItem<Item> {
  id: string;
  title: string;
  changedFields: string[];
  before: Item;
  after: Item;
}

/** The counts are exact; each list holds at most a hundred, by identifier. */
export interface EntityDelta<Item> {
  addedCount: number;
  removedCount: number;
  changedCount: number;
  addedIds: string[];
  removedIds: string[];
  changedIds: string[];
  addedItems: Item[];
  removedItems: Item[];
  changedItems: ChangedItem<Item>[];
  truncated: boolean;
}

export interface WorkspacePreviewItem {
  id: string;
  title: string;
  icon: string;
  archived: boolean;
  position: number;
  cardCount: number;
  projectCount: number;
}

export interface ProjectPreviewItem {
  id: string;
  title: string;
  icon: string;
  workspaceId: string;
  workspaceTitle: string;
  workspaceArchived: boolean;
  position: number;
  status: ProjectStatus | null;
  linkCount: number;
}

/** A card that is no project. */
export interface CardPreviewItem {
  id: string;
  title: string;
  icon: string;
  workspaceTitle: string;
}

export interface LinkPreviewItem {
  /** Made for the comparison: links have none. */
  id: string;
  title: string;
  cardTitle: string;
  workspaceTitle: string;
}

export interface TaskPreviewItem {
  id: string;
  number: number;
  /** "TASK-" and the number. */
  key: string;
  title: string;
  statusId: string;
  statusLabel: string;
  priority: Priority;
  projectIds: string[];
  dates: TaskDates;
  attachmentCount: number;
}

export interface StatusPreviewItem {
  id: string;
  title: string;
  label: string;
  color: string;
  position: number;
  enabled: boolean;
  protected: boolean;
  terminalType: string | null;
}

export interface ProjectAppearancePreviewItem {
  id: string;
  title: string;
  icon: string;
  color: string;
  detached: boolean;
}

export interface ConfigDelta {
  workspaces: EntityDelta<WorkspacePreviewItem>;
  projects: EntityDelta<ProjectPreviewItem>;
  cards: EntityDelta<CardPreviewItem>;
  links: EntityDelta<LinkPreviewItem>;
  archivedWorkspaceCount: { current: number; target: number };
}

/** A counter as it is and as the restore would write it. */
export interface CounterDelta {
  current: number | null;
  source: number;
}

export interface TasksDelta {
  tasks: EntityDelta<TaskPreviewItem>;
  statuses: EntityDelta<StatusPreviewItem>;
  projectAppearance: EntityDelta<ProjectAppearancePreviewItem>;
  settings: { changed: boolean; changedFields: string[] };
  revision: CounterDelta;
  nextTaskNumber: CounterDelta;
}

/** How much of an older dashboard had to be made up to bring it into the present form. */
export interface DashboardMigrationCounts {
  preservedCardIds: number;
  matchedCardIds: number;
  generatedCardIds: number;
  inferredCardKinds: number;
  defaultedProjectStatuses: number;
}

/** What a dashboard without tasks means for the tasks that stay. */
export interface DashboardOnlyRestore extends Pick<ReconciliationOutlook, "affectedTasks" | "replacementProjects"> {
  sourceCompleteness: "config_only";
  schemaProfile: {
    layout: "workspaces" | "legacy_blocks";
    workspaceCount: number;
    cardCount: number;
    hasStableCardIds: boolean;
  };
  migration: DashboardMigrationCounts;
  /** Null when the current tasks can't be read. */
  projectChanges: Pick<ReconciliationOutlook, "disappearing" | "appearing" | "preserved"> | null;
  /** Whether the user must first say what becomes of the links to projects that would be missing. */
  resolutionsRequired: boolean;
  resolutions: ProjectResolutions;
}

/** `POST /preview`. */
export interface RecoveryPreviewRequest {
  sourceId: string;
  legacyOptions?: { projectResolutions?: ProjectResolutions };
}

export type RestoreBlockedReason = "RECOVERY_LEGACY_TASKS_UNAVAILABLE" | "RECOVERY_LEGACY_RESOLUTION_REQUIRED";

export interface RecoveryPreview {
  generatedAt: string;
  /** Like the token, null when the restore can't be applied. */
  previewExpiresAt: string | null;
  previewToken: string | null;
  mode: "unified_snapshot" | "legacy_config_migration";
  source: RecoverySourceDescriptor;
  currentState: RecoveryCurrentState;
  target: { config: ConfigSummary; tasks: TasksSummary | null };
  changes: { config: ConfigDelta; tasks: TasksDelta | null };
  /** Null for a copy that has tasks of its own. */
  legacy: DashboardOnlyRestore | null;
  warnings: RecoveryWarning[];
  apply: {
    available: boolean;
    blockedReason: RestoreBlockedReason | null;
    requiredCheckpoint: "Stage 9B" | "Stage 9D";
  };
}

// The restore

/** `POST /apply`. */
export interface RecoveryApplyRequest {
  sourceId: string;
  previewToken: string;
}

export type RestoreMode = "unified_snapshot" | "legacy_config_reconciled";

/** Where the state from before the restore was put. */
export type RestoreProtection =
  { type: "protected_unified_snapshot"; snapshotId: string } | { type: "diagnostic_bundle"; diagnosticId: string };

/** Of "RECOVERY_APPLY_FAILED", unless the failure came from elsewhere: then it has none. */
export interface RestoreFailureDetails {
  /** Both files hold the very data from before the restore. */
  commitState: "rolled_back";
  operationError: string;
  operationCode: string | null;
}

/** What the checks after a restore found, and what the gate made of it. */
export interface PublicAuthoritativeResult {
  ok: boolean;
  mode: GateMode;
  primaryState: string;
  gateVersion: number | null;
  checkedAt: string;
  configChecksum: string | null;
  tasksChecksum: string | null;
  tasksRevision: number | null;
  nextTaskNumber: number | null;
  blockingIssues: BlockingIssue[];
  degradedCapabilities: string[];
  capabilities: GateCapabilities | null;
  authoritativeState: AuthoritativeState;
}

export interface RecoveryApplyResult {
  operationId: string;
  appliedAt: string;
  source: RecoverySourceDescriptor;
  config: DashboardConfig;
  configChecksum: string;
  tasks: TaskState;
  tasksChecksum: string;
  revision: number;
  nextTaskNumber: number;
  taskStorage: TaskStorageStatus;
  protection: RestoreProtection;
  transactionId: string;
  restoreMode: RestoreMode;
  /** The restore is done only when this says "healthy". */
  authoritativeResult: PublicAuthoritativeResult;
}
