import { randomBytes } from "node:crypto";
import type { RecoverySourceType } from "../../model/recovery.ts";
import type { ProjectResolutions } from "../../model/tasks/api.ts";

const PREVIEW_TTL_MS = 10 * 60 * 1000;
const MAX_TOKENS = 1000;

/** What a preview was built on. All of it must still be so when the restore begins. */
export interface PreviewFacts {
  sourceId: string;
  previewGateVersion: number;
  previewGateMode: string;
  previewGatePrimaryState: string;
  sourceType: RecoverySourceType;
  sourceChecksums: { config: string; tasks: string | null };
  /** Null for a missing file. */
  currentConfigChecksum: string | null;
  currentTasksChecksum: string | null;
  currentTaskRevision: number | null;
  targetConfigChecksum: string;
  targetTasksChecksum: string;
  /** With these the same tasks can be calculated again. */
  legacyMigrationTimestamp: string;
  legacyProjectResolutions: ProjectResolutions;
}

export type RecoveryPreviewTokenPayload = Readonly<PreviewFacts & { createdAt: string; expiresAt: string }>;

export type RecoveryPreviewTokenService = ReturnType<typeof createRecoveryPreviewTokenService>;

/** Keeps in memory what previews promised. Nobody can guess a token, and none outlives the process. */
export function createRecoveryPreviewTokenService(now: () => Date) {
  /** The oldest first. */
  const payloads = new Map<string, RecoveryPreviewTokenPayload>();

  function removeExpired(): void {
    const moment = now().toISOString();
    for (const [token, { expiresAt }] of payloads) if (expiresAt <= moment) payloads.delete(token);
  }

  return {
    create(facts: PreviewFacts): { token: string; payload: RecoveryPreviewTokenPayload } {
      removeExpired();
      const createdAt = now();
      const payload = {
        ...facts,
        createdAt: createdAt.toISOString(),
        expiresAt: new Date(createdAt.getTime() + PREVIEW_TTL_MS).toISOString(),
      };
      const token = randomBytes(32).toString("hex");
      payloads.set(token, payload);
      const [oldest] = payloads.keys();
      if (oldest && payloads.size > MAX_TOKENS) payloads.delete(oldest);
      return { token, payload };
    },
    /** Null when the token is unknown or has expired. */
    read(token: string): RecoveryPreviewTokenPayload | null {
      removeExpired();
      return payloads.get(token) ?? null;
    },
    consume(token: string): void {
      payloads.delete(token);
    },
  };
}
