/**
 * The page's two copies of the dashboard document and the one road between them and the server.
 *
 * A change takes effect in the working copy at once; the copy is then saved whole, one save at a time. A save states the
 * version that it was built on, so a document that somebody else has saved meanwhile is never overwritten.
 */

import { CodedError, errorCode } from "../../model/coded-error.ts";
import type { CardRecord, DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson, isSameJson } from "../../model/json.ts";
import { normalizeWorkspacesConfig } from "../../model/normalize-config.ts";
import { recogniseLinks } from "./links/link-keys.ts";
import { type DashboardAnswer, DashboardApiError } from "./requests.ts";

export interface ConfigCopies {
  currentConfig: DashboardConfig | null;
  lastAuthoritativeConfig: DashboardConfig | null;
}

export interface ConfigRequests {
  loadConfig(): Promise<DashboardAnswer<DashboardConfig>>;
  saveConfig(config: DashboardConfig, builtOn: string | null): Promise<DashboardAnswer<DashboardConfig>>;
}

export interface SaveQueue {
  /**
   * Settles when the change is saved, or out of the working copy again. `change` may run more than once, each time on a
   * newer document: it finds what it changes by identifier, and throws when that is no longer possible.
   */
  save(change: (draft: DashboardConfig) => void, options?: { undoOnFailure?: boolean }): Promise<void>;
  /**
   * Takes over a document that was not made here, once all saves have ended. Gives false when `obtain` brings none or
   * the one that is here already, and when the user has changed something meanwhile: the save of that change then finds
   * out whether the document is newer.
   */
  replace(obtain: () => Promise<DashboardAnswer<DashboardConfig> | null>): Promise<boolean>;
  /** Waits in line with a change that the server makes in another way. What the user changes meanwhile builds on it. */
  changeOtherwise(change: () => Promise<DashboardAnswer<DashboardConfig> | null>): Promise<void>;
  /** Gives up what could not be saved. */
  discardUnsaved(): Promise<void>;
  /** True while a change stands on this page alone. */
  hasUnsaved(): boolean;
  /** True when one of these changes has been tried in vain. */
  hasFailed(): boolean;
  /** True when everything is saved and nothing is on its way. */
  isSettled(): boolean;
  /** False when this page has seen another version of the stored document than the one with this checksum. */
  isCurrent(checksum: string): boolean;
}

interface Change {
  apply(draft: DashboardConfig): void;
  /** Without it, a change that can't be saved stays, and goes out with the next one. */
  undoOnFailure: boolean;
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
  /** Documents that were sent and may be stored by now, although nobody has said so. */
  let unconfirmed: DashboardConfig[] = [];
  let turnsAhead = 0;
  let lastTurn: Promise<unknown> = Promise.resolve();

  function inTurn<Result>(action: () => Promise<Result> | Result): Promise<Result> {
    turnsAhead += 1;
    const turn = lastTurn.then(action).finally(() => {
      turnsAhead -= 1;
    });
    lastTurn = turn.catch(() => {});
    return turn;
  }

  async function sendChanges(): Promise<void> {
    const sent = copies.currentConfig;
    const own = changes;
    if (!sent || own.every(hasFailed)) return; // an earlier turn has taken them along
    let answer: DashboardAnswer<DashboardConfig>;
    try {
      answer = await requests.saveConfig(sent, builtOn);
    } catch (error) {
      return settleFailure(sent, own, error);
    }
    confirm(answer, sent, own);
  }

  function confirm(answer: DashboardAnswer<DashboardConfig>, sent: DashboardConfig, saved: Change[]): void {
    adopt(answer, sent);
    changes = changes.filter((change) => !saved.includes(change));
    rebuild();
    for (const change of saved) change.resolve();
  }

  function adopt(answer: DashboardAnswer<DashboardConfig>, known = copies.currentConfig): void {
    const config = normalizeWorkspacesConfig(cloneJson(answer.body));
    recogniseLinks(config, [known, ...unconfirmed, copies.lastAuthoritativeConfig]);
    builtOn = answer.etag;
    unconfirmed = [];
    copies.lastAuthoritativeConfig = freeze(config);
  }

  /** Makes the working copy anew: the stored document with every change that is not part of it, and is still possible. */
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

  /** What a failed save has left behind shows only in the stored document: its answer may have been lost. */
  async function settleFailure(sent: DashboardConfig, own: Change[], error: unknown): Promise<void> {
    const isOutdated = errorCode(error) === "CONFIG_CHECKSUM_CONFLICT";
    let stored: DashboardAnswer<DashboardConfig>;
    try {
      if (isGateRefusal(error)) throw error;
      stored = await requests.loadConfig();
    } catch (loadFailure) {
      if (isGateRefusal(loadFailure)) {
        giveUp(changes, loadFailure);
        return;
      }
      if (!isOutdated) unconfirmed.push(sent);
      settleOwnFailure(own, isOutdated ? loadFailure : error);
      return;
    }
    const isUnchanged = isStoredCopy(stored.body, copies.lastAuthoritativeConfig);
    const earlier = unconfirmed.find((copy) => isStoredCopy(stored.body, copy));
    if (!isUnchanged && isStoredCopy(stored.body, sent)) {
      confirm(stored, sent, own); // it was made after all
    } else if (!isUnchanged && !earlier) {
      adopt(stored);
      giveUp(changes, createConflictError(error));
    } else if (isOutdated) {
      await sendAgain(stored, earlier);
    } else {
      settleOwnFailure(own, error);
    }
  }

  /** Nobody else's work is stored, so none can be overwritten. */
  async function sendAgain(
    stored: DashboardAnswer<DashboardConfig>,
    earlier: DashboardConfig | undefined,
  ): Promise<void> {
    if (earlier) {
      // What the user was told of that save, and has done since, counts. The cards have their identifiers from it.
      const apply = (draft: DashboardConfig) => giveNewCardIds(draft, earlier, stored.body);
      changes = [...changes, { apply, undoOnFailure: true, resolve() {}, reject() {} }];
      builtOn = stored.etag;
    } else {
      adopt(stored);
    }
    rebuild();
    await sendChanges();
  }

  function settleOwnFailure(own: Change[], error: unknown): void {
    // What was changed since is in line already: its save decides about all of them.
    if (changes.length > own.length) return;
    for (const change of own) change.failure = error;
    giveUp(own.filter((change) => change.undoOnFailure));
    if (changes.length > 0) onKept(error);
  }

  return {
    save(apply, { undoOnFailure = false } = {}) {
      return new Promise((resolve, reject) => {
        const before = copies.currentConfig;
        if (!before) throw new Error("There is no dashboard document to change yet.");
        copies.currentConfig = withChange(before, apply);
        changes = [...changes, { apply, undoOnFailure, resolve, reject }];
        void inTurn(sendChanges);
      });
    },

    replace(obtain) {
      return inTurn(async () => {
        const answer = await obtain();
        const isKnown = builtOn !== null && answer?.etag === builtOn && changes.length === 0;
        if (!answer || isKnown || !changes.every(hasFailed)) return false;
        adopt(answer);
        giveUp(changes);
        return true;
      });
    },

    changeOtherwise(change) {
      return inTurn(async () => {
        const answer = await change();
        if (!answer) return;
        adopt(answer);
        rebuild();
      });
    },

    discardUnsaved() {
      const reason = new CodedError("CHANGE_DISCARDED", "Изменение отменено.");
      return inTurn(() => giveUp(changes.filter(hasFailed), reason));
    },

    hasUnsaved: () => changes.length > 0,
    hasFailed: () => changes.some(hasFailed),
    isSettled: () => turnsAhead === 0 && changes.length === 0,
    isCurrent: (checksum) => builtOn === null || builtOn === `"${checksum}"`,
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

function createConflictError(cause: unknown): DashboardApiError {
  return new DashboardApiError(
    "Панель изменили в другой вкладке, поэтому это изменение не сохранено. Загружена новая версия: повтори изменение.",
    { code: "CONFIG_CHECKSUM_CONFLICT", status: 409, cause },
  );
}

/**
 * Cards of a new workspace get their identifiers from the server. Which of them gets which makes no difference, as
 * nothing refers to them yet; so it does not matter where they have been moved since they were sent.
 */
function giveNewCardIds(draft: DashboardConfig, sent: DashboardConfig, saved: DashboardConfig): void {
  const sentIds = new Set(cardsOf(sent).map((card) => card.id));
  const newIds = cardsOf(saved).flatMap((card) => (card.id && !sentIds.has(card.id) ? [card.id] : []));
  const savedWorkspaces = new Set(sent.workspaces.map((workspace) => workspace.id));
  for (const workspace of draft.workspaces) {
    if (!savedWorkspaces.has(workspace.id)) continue;
    for (const card of workspace.blocks) {
      const id = card.id ?? newIds.shift();
      if (id) card.id = id;
    }
  }
}

/**
 * The server stores what it was sent, and adds what was missing. Which workspace was looked at last is no difference:
 * every window stores that.
 */
function isStoredCopy(stored: DashboardConfig, sent: DashboardConfig | null): boolean {
  if (!sent) return false;
  const expected = cloneJson(sent);
  giveNewCardIds(expected, sent, stored);
  expected.activeWorkspaceId = stored.activeWorkspaceId;
  return isSameJson(normalizeWorkspacesConfig(cloneJson(stored)), expected);
}

function cardsOf(config: DashboardConfig): CardRecord[] {
  return config.workspaces.flatMap((workspace) => workspace.blocks);
}

/** A change made past the queue would be lost without a word; like this it fails where it is made. */
function freeze<Value>(value: Value): Value {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(freeze);
  }
  return value;
}
