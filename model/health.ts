/** What `GET /api/health` answers: the recovery gate's state and the task store's public status. */

export const RECOVERY_GATE_MODES = { STARTING: "starting", NORMAL: "normal", RECOVERY: "recovery" } as const;
export type GateMode = (typeof RECOVERY_GATE_MODES)[keyof typeof RECOVERY_GATE_MODES];

export const RECOVERY_GATE_STATES = {
  STARTUP_CHECKS_RUNNING: "startup_checks_running",
  HEALTHY: "healthy",
  TRANSACTION_RECOVERY_REQUIRED: "transaction_recovery_required",
  CONFIG_INVALID: "config_invalid",
  TASKS_INVALID: "tasks_invalid",
  SEMANTIC_PAIR_INVALID: "semantic_pair_invalid",
  TASK_STORE_BLOCKED: "task_store_blocked",
  WRITE_QUEUE_UNAVAILABLE: "write_queue_unavailable",
  FILESYSTEM_UNAVAILABLE: "filesystem_unavailable",
  PROTECTION_UNAVAILABLE: "protection_unavailable",
  AUTHORITATIVE_RELOAD_FAILED: "authoritative_reload_failed",
  RECOVERY_OPERATION_RUNNING: "recovery_operation_running",
  RECOVERY_ONLY: "recovery_only",
} as const;
export type GateState = (typeof RECOVERY_GATE_STATES)[keyof typeof RECOVERY_GATE_STATES];

export interface BlockingIssue {
  code: string;
  message: string;
  sourceCode: string | null;
  retryable: boolean;
}

export interface GateCapabilities {
  dashboard: boolean;
  taskBoard: boolean;
  taskTracker: boolean;
  taskWidget: boolean;
  aiBridge: boolean;
  aiBridgePrompt: boolean;
  aiBridgeImport: boolean;
  normalMutations: boolean;
  recoveryCenter: boolean;
  recoveryCatalog: boolean;
  recoveryPreview: boolean;
  recoveryApply: boolean;
  diagnostics: boolean;
  diagnosticBundle: boolean;
  startupRetry: boolean;
  authoritativeReloadRetry: boolean;
  protectedSnapshot: boolean;
}

/** A change of the data files. One at a time is written. */
export interface RunningWrite {
  id: string;
  type: string;
  exclusive: boolean;
}

/** A restore: from the moment that it waits for its turn, no other change is let in. */
export interface ExclusiveWrite {
  id: string;
  type: string;
  state: "reserved" | "active";
}

export interface WriteQueueFacts {
  /** What was expected: nothing at work, or nothing but a restore. */
  profile: "idle" | "exclusive";
  pendingCount: number;
  activeOperation: RunningWrite | null;
  exclusiveOperation: ExclusiveWrite | null;
}

type Verdict<Status extends string, Facts = unknown> = { status: Status | "unchecked" } & Partial<Facts>;

/** The last verdict on each area. Beside a good one stand the area's own facts, beside some bad ones a code. */
export interface AuthoritativeState {
  config?: Verdict<"ready" | "invalid", { checksum: string; bootstrapCreated: boolean }>;
  tasks?: Verdict<
    "ready" | "invalid",
    { checksum: string; revision: number; nextTaskNumber: number; bootstrapCreated: boolean }
  >;
  /** Whether the two fit together. */
  semanticPair?: Verdict<"ready" | "invalid">;
  taskStore?: Verdict<"ready" | "blocked", { revision: number; code: string }>;
  transactions?: Verdict<
    "clear" | "blocked" | "unknown",
    {
      recovered: number;
      removedTempFiles: number;
      /** Only after a restore. */
      recoveryResults: { transactionId: string; result: string }[];
    }
  >;
  dataWriteQueue?: Verdict<"ready" | "unavailable", WriteQueueFacts & { code: string }>;
  filesystem?: Verdict<"ready" | "unavailable">;
}

export interface RecoveryGateSnapshot {
  status: "starting" | "healthy" | "recovery_required";
  mode: GateMode;
  ready: boolean;
  /** A `GateState`, or whatever else a recovery is entered with. */
  primaryState: string;
  gateVersion: number;
  startedAt: string;
  updatedAt: string;
  blockingIssues: BlockingIssue[];
  degradedCapabilities: string[];
  authoritativeState: AuthoritativeState;
  capabilities: GateCapabilities;
}

export interface TaskStorageStatus {
  status: "uninitialized" | "ready" | "blocked";
  code: string | null;
  message: string | null;
  details: unknown;
  revision: number | null;
  lastKnownRevision: number | null;
  lastKnownNextTaskNumber: number | null;
  fileExists: boolean;
  initializedAt: string | null;
  created?: boolean;
  removedTempFiles?: number;
  initialSnapshotCreated?: boolean;
  initialSnapshotPath?: string;
  reloadedAt?: string;
  lastSnapshotPath?: string;
  lastMutationReason?: string;
  lastCommitOutcome?: string;
  lastCoordinatedTransactionId?: string;
}

/** Details, paths and whatever else a status carries stay on the server. */
export const PUBLIC_STATUS_MEMBERS = [
  "status",
  "code",
  "message",
  "revision",
  "lastKnownRevision",
  "lastKnownNextTaskNumber",
  "fileExists",
  "initializedAt",
  "created",
  "removedTempFiles",
  "initialSnapshotCreated",
  "reloadedAt",
  "lastMutationReason",
] as const satisfies (keyof TaskStorageStatus)[];

export type PublicTaskStorageStatus = Partial<Pick<TaskStorageStatus, (typeof PUBLIC_STATUS_MEMBERS)[number]>>;

export interface HealthReport extends RecoveryGateSnapshot {
  app: string;
  version: string;
  developmentStage: string;
  serverBuild: string;
  taskStorage: PublicTaskStorageStatus;
}
