/**
 * The page's two copies of the dashboard document and the one road between them and the server.
 *
 * A change takes effect in the working copy at once; the copy is then saved whole, one save at a time. A save states the
 * version that it was built on, so a document that somebody else has saved meanwhile is never overwritten.
 */

import { errorCode } from "../../model/coded-error.ts";
import type { CardRecord, DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson, isSameJson } from "../../model/json.ts";
import { normalizeWorkspacesConfig } from "../../model/normalize-config.ts";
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
  /** Settles when the change is saved, or is known not to be. */
  save(change: (draft: DashboardConfig) => void, options?: { undoOnFailure?: boolean }): Promise<void>;
  /**
   * Takes over a document that was not made here, once all saves have ended. Gives false when `obtain` brings none or
   * the one that is here already, and when the user has changed something meanwhile: the save of that change then finds
   * out whether the document is newer.
   */
  replace(obtain: () => Promise<DashboardAnswer<DashboardConfig> | null>): Promise<boolean>;
  /** Gives up what could not be saved. */
  discardUnsaved(): Promise<void>;
  /** True when everything is saved and nothing is on its way. */
  isSettled(): boolean;
  /** False when this page has seen another version of the stored document than the one with this checksum. */
  isCurrent(checksum: string): boolean;
}

interface Change {
  /** The working copy without this change. */
  before: DashboardConfig;
  undoOnFailure: boolean;
  resolve(): void;
  reject(error: unknown): void;
}

export function createSaveQueue(copies: ConfigCopies, requests: ConfigRequests): SaveQueue {
  let builtOn: string | null = null;
  let waiting: Change[] = [];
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
    const changes = waiting;
    if (!sent || changes.length === 0) return;
    waiting = [];
    try {
      const answer = await requests.saveConfig(sent, builtOn);
      if (waiting.length === 0) adopt(answer);
      else confirm(sent, answer);
      for (const change of changes) change.resolve();
    } catch (error) {
      await settleFailure(sent, changes, error);
    }
  }

  function adopt(answer: DashboardAnswer<DashboardConfig>): void {
    builtOn = answer.etag;
    copies.lastAuthoritativeConfig = freeze(normalizeWorkspacesConfig(cloneJson(answer.body)));
    copies.currentConfig = copies.lastAuthoritativeConfig;
  }

  /** The working copy is already newer than this answer: of the answer it needs only the new cards' identifiers. */
  function confirm(sent: DashboardConfig, answer: DashboardAnswer<DashboardConfig>): void {
    const newer = copies.currentConfig;
    adopt(answer);
    if (newer) copies.currentConfig = withNewCardIds(newer, sent, answer.body);
    for (const change of waiting) change.before = withNewCardIds(change.before, sent, answer.body);
  }

  async function settleFailure(sent: DashboardConfig, changes: Change[], failure: unknown): Promise<void> {
    let error = failure;
    if (errorCode(error) === "CONFIG_CHECKSUM_CONFLICT") {
      try {
        const stored = await requests.loadConfig();
        if (await saveOnKnownContent(stored, sent, changes)) return;
        adopt(stored);
        rejectAll([...changes, ...takeWaiting()], createConflictError(error));
        return;
      } catch (loadFailure) {
        error = loadFailure;
      }
    }
    if (errorCode(error) === "RECOVERY_GATE_BLOCKED") {
      copies.currentConfig = copies.lastAuthoritativeConfig;
      rejectAll([...changes, ...takeWaiting()], error);
      return;
    }
    if (waiting.length > 0) {
      // What was changed since builds on these changes: the next save, already in line, decides about all of them.
      waiting = [...changes, ...waiting];
      return;
    }
    // What was built on a change that is taken back goes with it.
    const undone = changes.find((change) => change.undoOnFailure);
    if (undone) copies.currentConfig = undone.before;
    rejectAll(changes, error);
  }

  /**
   * An earlier save may have been stored although its answer was lost. When the stored document holds nothing but what
   * these changes were built on, or what they come to, nobody else's work can be overwritten.
   */
  async function saveOnKnownContent(
    stored: DashboardAnswer<DashboardConfig>,
    sent: DashboardConfig,
    changes: Change[],
  ): Promise<boolean> {
    const known = [sent, changes[0]?.before].find((copy) => copy && isStoredCopy(stored.body, copy));
    if (!known) return false;
    waiting = [...changes, ...waiting];
    confirm(known, stored);
    await sendChanges();
    return true;
  }

  function takeWaiting(): Change[] {
    const changes = waiting;
    waiting = [];
    return changes;
  }

  return {
    save(change, { undoOnFailure = false } = {}) {
      return new Promise((resolve, reject) => {
        const before = copies.currentConfig;
        if (!before) throw new Error("There is no dashboard document to change yet.");
        const draft = cloneJson(before);
        change(draft);
        copies.currentConfig = freeze(normalizeWorkspacesConfig(draft));
        waiting.push({ before, undoOnFailure, resolve, reject });
        void inTurn(sendChanges);
      });
    },

    replace(obtain) {
      return inTurn(async () => {
        const answer = await obtain();
        const isKnown = answer?.etag === builtOn && copies.currentConfig === copies.lastAuthoritativeConfig;
        if (!answer || (builtOn !== null && isKnown) || waiting.length > 0) return false;
        adopt(answer);
        return true;
      });
    },

    discardUnsaved() {
      return inTurn(() => {
        if (waiting.length === 0) copies.currentConfig = copies.lastAuthoritativeConfig;
      });
    },

    isSettled: () => turnsAhead === 0 && copies.currentConfig === copies.lastAuthoritativeConfig,
    isCurrent: (checksum) => builtOn === null || builtOn === `"${checksum}"`,
  };
}

function rejectAll(changes: Change[], error: unknown): void {
  for (const change of changes) change.reject(error);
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
function withNewCardIds(config: DashboardConfig, sent: DashboardConfig, saved: DashboardConfig): DashboardConfig {
  const sentIds = new Set(cardsOf(sent).map((card) => card.id));
  const newIds = cardsOf(saved).flatMap((card) => (card.id && !sentIds.has(card.id) ? [card.id] : []));
  if (newIds.length === 0) return config;

  const savedWorkspaces = new Set(sent.workspaces.map((workspace) => workspace.id));
  const draft = cloneJson(config);
  for (const workspace of draft.workspaces) {
    if (!savedWorkspaces.has(workspace.id)) continue;
    for (const card of workspace.blocks) {
      const id = card.id ?? newIds.shift();
      if (id) card.id = id;
    }
  }
  return freeze(draft);
}

/** The server stores what it was sent, and adds what was missing. */
function isStoredCopy(stored: DashboardConfig, sent: DashboardConfig): boolean {
  return isSameJson(normalizeWorkspacesConfig(cloneJson(stored)), withNewCardIds(sent, sent, stored));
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
