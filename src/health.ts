import {
  type HealthReport,
  PUBLIC_STATUS_MEMBERS,
  type PublicTaskStorageStatus,
  type RecoveryGateSnapshot,
} from "../model/health.ts";
import { isPlainObject } from "../model/json.ts";
import manifest from "../package.json" with { type: "json" };

export const APP_NAME = "Tamsel Quillet";
const DEVELOPMENT_STAGE = "v1.1.1";
export const SERVER_BUILD = "RELEASE_V1_1_1";

export function createHealthReport({ status, ...gate }: RecoveryGateSnapshot, taskStorage: unknown): HealthReport {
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

export function createPublicTaskStorageStatus(status: unknown): PublicTaskStorageStatus {
  if (!isPlainObject(status)) return {};
  const known = PUBLIC_STATUS_MEMBERS.filter((member) => status[member] !== undefined);
  return Object.fromEntries(known.map((member) => [member, status[member]]));
}
