import { UI_STATES } from "../../model/ai-bridge/error-classification.ts";
import type { AiBridgeApiError } from "./api-error.ts";

/** Where a flow of the AI bridge stands; each says which of these it knows. */
export type FlowStatus =
  | (typeof UI_STATES)[number]
  | "idle"
  | "loading"
  | "preview-loading"
  | "validating"
  | "ready"
  | "warning"
  | "unmapped"
  | "applying"
  | "success";

/** Other words that the server's answers have for the same. */
const ALIASES: Readonly<Record<string, FlowStatus>> = {
  applied: "success",
  replayed: "consumed",
  invalid: "error",
  parsing: "validating",
};

export function normalizeStatus(value: unknown): FlowStatus {
  const status = String(value || "idle");
  return Object.hasOwn(ALIASES, status) ? (ALIASES[status] as FlowStatus) : (status as FlowStatus);
}

/** The status that a failure leaves behind. */
export function statusFromApiError(
  error: Partial<Pick<AiBridgeApiError, "uiState" | "isRecoveryGateBlocked">> | null | undefined,
  fallback: string = "error",
): FlowStatus {
  const uiState = error?.uiState?.toLowerCase();
  const known = UI_STATES.find((state) => state === uiState);
  if (known) return known;
  return error?.isRecoveryGateBlocked ? "blocked" : normalizeStatus(fallback);
}

export type ApplyRegister = ReturnType<typeof createApplyRegister>;

/** Which applies are running. While there is one, nobody may leave the screen that waits for it. */
export function createApplyRegister() {
  const running = new Set<string>();
  const listeners = new Set<(isBusy: boolean) => void>();
  const isApplyBusy = () => running.size > 0;

  return {
    isApplyBusy,

    setApplyBusy(flowId: string, busy: boolean): boolean {
      const before = running.size;
      if (busy && flowId.trim()) running.add(flowId.trim());
      else running.delete(flowId.trim());
      if (running.size !== before) for (const listener of [...listeners]) tell(listener, isApplyBusy());
      return isApplyBusy();
    },

    /** Calls the listener after every change. Returns what ends it. */
    subscribeApplyBusy(listener: (isBusy: boolean) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** One listener's failure must not leave the others locked. */
function tell(listener: (isBusy: boolean) => void, isBusy: boolean): void {
  try {
    listener(isBusy);
  } catch (error) {
    console.error(error);
  }
}

/**
 * Lets a flow wait for one answer at a time: whoever begins a request calls back the one before, and an answer counts
 * only while its generation is current.
 */
export function createRequestController() {
  let generation = 0;
  let request: AbortController | null = null;

  function cancel(): number {
    generation += 1;
    request?.abort();
    request = null;
    return generation;
  }

  return Object.freeze({
    cancel,
    begin() {
      cancel();
      request = new AbortController();
      return { generation, signal: request.signal };
    },
    isCurrent: (candidate: number) => candidate === generation,
    finish(candidate: number): boolean {
      if (candidate !== generation) return false;
      request = null;
      return true;
    },
  });
}

/** Sends a request. Gives its answer or its failure, but null once a flow has begun another request or called it back. */
export async function ask<Data extends object>(
  request: ReturnType<typeof createRequestController>,
  send: (signal: AbortSignal) => Promise<Data>,
): Promise<Data | AiBridgeApiError | null> {
  const { generation, signal } = request.begin();
  const answer = await send(signal).catch((failure: AiBridgeApiError) => failure);
  return request.finish(generation) ? answer : null;
}
