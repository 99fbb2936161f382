/**
 * The page's two copies of the dashboard document and the one road between them and the server.
 *
 * A change takes effect in the working copy at once; the copy is then saved whole, one save at a time. A save states the
 * version that it was built on. Where another one is stored by now, the changes are made again on that.
 */

import { CodedError, errorCode } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson } from "../../model/json.ts";
import { normalizeWorkspacesConfig } from "../../model/normalize-config.ts";
import { recogniseLinks } from "./link-keys.ts";
import type { DashboardAnswer } from "./requests.ts";

export interface ConfigCopies {
  currentConfig: DashboardConfig | null;
  lastAuthoritativeConfig: DashboardConfig | null;
}

export interface ConfigRequests {
  loadConfig(): Promise<DashboardAnswer<DashboardConfig>>;
  saveConfig(config: DashboardConfig, builtOn: string | null): Promise<DashboardAnswer<DashboardConfig>>;
}

export interface SaveOptions {
  keepOnFailure?: boolean;
}

export interface SaveQueue {
  /**
   * Settles when the change is saved, or out of the working copy again. `change` may run more than once, each time on a
   * newer document, which may hold it already, as when the answer to a save was lost. It finds what it changes by
   * identifier, and throws when that is no longer possible. With `keepOnFailure`, a change that can't be saved stays, and
   * goes out with the next one; only then is it settled.
   */
  save(change: (draft: DashboardConfig) => void, options?: SaveOptions): Promise<void>;
  /**
   * Takes over a document that was not made here, once all saves have ended. What is not saved yet is made again on it.
   * Gives false when `obtain` brings none, or the one that is here already.
   */
  replace(obtain: () => Promise<DashboardAnswer<DashboardConfig> | null>): Promise<boolean>;
  /** Gives up what could not be saved. */
  discardUnsaved(): Promise<void>;
  /** True while a change stands on this page alone. */
  hasUnsaved(): boolean;
  /** True when one of these changes has been tried in vain. */
  hasFailed(): boolean;
}

interface Change {
  apply(draft: DashboardConfig): void;
  keepOnFailure: boolean;
  /** Why its last save failed. */
  failure?: unknown;
  resolve(): void;
  reject(error: unknown): void;
}

/** `onKept` hears of each failed save that leaves a change unsaved in the working copy. */
export function createSaveQueue(
  copies: ConfigCopies,
  requests: ConfigRequests,
  onKept: (error: unknown) => void = () => {},
): SaveQueue {
  let builtOn: string | null = null;
  /** What the working copy has beyond the stored document, in order. */
  let changes: Change[] = [];
  /** It may be stored although nobody has said so. */
  let lastSent: DashboardConfig | null = null;
  let lastTurn: Promise<unknown> = Promise.resolve();

  function inTurn<Result>(action: () => Promise<Result> | Result): Promise<Result> {
    const turn = lastTurn.then(action);
    lastTurn = turn.catch(() => {});
    return turn;
  }

  async function sendChanges(): Promise<void> {
    const own = changes;
    if (!copies.currentConfig || own.every(hasFailed)) return; // an earlier turn has taken them along
    lastSent = copies.currentConfig;
    let answer: DashboardAnswer<DashboardConfig>;
    try {
      answer = await requests.saveConfig(lastSent, builtOn);
    } catch (error) {
      return settleFailure(own, error);
    }
    changes = changes.filter((change) => !own.includes(change));
    adopt(answer);
    for (const change of own) change.resolve();
  }

  /** Makes the working copy anew: the document with every change that is not part of it, and is still possible. */
  function adopt(answer: DashboardAnswer<DashboardConfig>): void {
    const config = normalizeWorkspacesConfig(cloneJson(answer.body));
    const { currentConfig, lastAuthoritativeConfig } = copies;
    recogniseLinks(config, [lastSent, currentConfig, lastAuthoritativeConfig], lastAuthoritativeConfig);
    builtOn = answer.etag;
    copies.lastAuthoritativeConfig = freeze(config);
    rebuild();
  }

  function rebuild(): void {
    copies.currentConfig = copies.lastAuthoritativeConfig;
    changes = changes.filter((change) => {
      try {
        copies.currentConfig = withChange(copies.currentConfig, change.apply);
        return true;
      } catch (error) {
        change.reject(error);
        return false;
      }
    });
  }

  /** Takes changes out of the working copy. Without a reason, it is why their last save failed. */
  function giveUp(refused: Change[], reason?: unknown): void {
    changes = changes.filter((change) => !refused.includes(change));
    rebuild();
    for (const change of refused) change.reject(reason ?? change.failure);
  }

  /** Somebody else may have saved, or this very save has been made and its answer was lost: the stored document tells. */
  async function settleFailure(own: Change[], error: unknown): Promise<void> {
    let stored: DashboardAnswer<DashboardConfig>;
    try {
      if (isGateRefusal(error)) throw error;
      stored = await requests.loadConfig();
    } catch (loadFailure) {
      if (isGateRefusal(loadFailure)) giveUp(changes, loadFailure);
      else settleOwnFailure(own, error);
      return;
    }
    if (stored.etag === builtOn) {
      settleOwnFailure(own, error);
    } else {
      adopt(stored);
      await sendChanges();
    }
  }

  function settleOwnFailure(own: Change[], error: unknown): void {
    // What was changed since is in line already: its save decides about all of them.
    if (changes.length > own.length) return;
    for (const change of own) change.failure = error;
    giveUp(own.filter((change) => !change.keepOnFailure));
    if (changes.length > 0) onKept(error);
  }

  return {
    save(apply, { keepOnFailure = false } = {}) {
      return new Promise((resolve, reject) => {
        const before = copies.currentConfig;
        if (!before) throw new Error("There is no dashboard document to change yet.");
        copies.currentConfig = withChange(before, apply);
        changes = [...changes, { apply, keepOnFailure, resolve, reject }];
        void inTurn(sendChanges);
      });
    },

    replace(obtain) {
      return inTurn(async () => {
        const answer = await obtain();
        if (!answer || (builtOn !== null && answer.etag === builtOn)) return false;
        adopt(answer);
        return true;
      });
    },

    discardUnsaved() {
      const reason = new CodedError("CHANGE_DISCARDED", "Изменение отменено.");
      return inTurn(() => giveUp(changes.filter(hasFailed), reason));
    },

    hasUnsaved: () => changes.length > 0,
    hasFailed: () => changes.some(hasFailed),
  };
}

function hasFailed({ failure }: Change): boolean {
  return failure !== undefined;
}

function isGateRefusal(error: unknown): boolean {
  return errorCode(error) === "RECOVERY_GATE_BLOCKED";
}

function withChange(config: DashboardConfig | null, apply: Change["apply"]): DashboardConfig {
  const draft = cloneJson(config) as DashboardConfig;
  apply(draft);
  return freeze(normalizeWorkspacesConfig(draft));
}

/** A change made past the queue would be lost without a word; like this it fails where it is made. */
function freeze<Value>(value: Value): Value {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(freeze);
  }
  return value;
}
