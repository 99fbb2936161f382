import type {
  HealthReport,
  PublicTaskStorageStatus,
  RecoveryGateSnapshot,
  TaskStorageStatus,
} from "../model/health.ts";
import { isPlainObject } from "../model/json.ts";
import manifest from "../package.json" with { type: "json" };

export const APP_NAME = "Tamsel Quillet";
export const DEVELOPMENT_STAGE = "v1.1.1";
export const SERVER_BUILD = "RELEASE_V1_1_1";

const PUBLIC_STATUS_MEMBERS = [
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
] as const satisfies (keyof PublicTaskStorageStatus)[];

export function createHealthReport(
  { status, ...gate }: RecoveryGateSnapshot,
  taskStorage: TaskStorageStatus,
): HealthReport {
  return {
    status,
    app: APP_NAME,
    version: manifest.version,
    developmentStage: DEVELOPMENT_STAGE,
    serverBuild: SERVER_BUILD,
    ...gate,
    taskStorage: createPublicTaskStorageStatus(taskStorage),
  };
}

/** Details, paths and whatever else a status carries stay on the server. */
export function createPublicTaskStorageStatus(status: unknown): PublicTaskStorageStatus {
  if (!isPlainObject(status)) return {};
  const known = PUBLIC_STATUS_MEMBERS.filter((member) => status[member] !== undefined);
  return Object.fromEntries(known.map((member) => [member, status[member]]));
}
