/**
 * The one road by which the page changes stored tasks. A change is on the screen at once and is then sent, one at a time,
 * with the revision on which it was built; so it can neither overwrite nor undo what it has not seen.
 */

import type { Capabilities } from "../../runtime/capabilities.ts";
import type { Runtime } from "../../runtime/runtime.ts";
import { refusal, TasksApiError, toTasksApiError } from "../api-error.ts";
import { cloneSnapshot, type TaskSnapshot } from "../snapshot.ts";
import type { Loading } from "./loading.ts";
import { IDLE_MUTATION, type StoreState } from "./store-state.ts";

export interface MutationCommand<Reply extends { revision: number }> {
  action?: string;
  taskId?: string | null;
  /** Makes the change in a working copy, so that it is seen before it is saved. */
  optimistic?(draft: TaskSnapshot): void;
  request(expectedRevision: number): Promise<Reply>;
  /** Takes the server's answer over into the working copy. */
  reconcile?(draft: TaskSnapshot, reply: Reply): void;
  /** For a change that may leave the tasks as they were. */
  mayKeepRevision?: boolean;
  /** After a lost answer: finds the change in the tasks loaded since, and answers as the server would have. */
  findStored?(loaded: TaskSnapshot, before: TaskSnapshot): Reply | null;
}

export interface ChangesSurroundings {
  capabilities: Pick<Capabilities, "allows">;
  runtime: Pick<Runtime, "getState" | "handleApiError">;
  load: Loading["load"];
  reload: Loading["reload"];
}

export function createChanges(state: StoreState, { capabilities, runtime, load, reload }: ChangesSurroundings) {
  let lastTurn: Promise<unknown> = Promise.resolve();

  function inTurn<Result>(action: () => Promise<Result>): Promise<Result> {
    const turn = lastTurn.then(action);
    lastTurn = turn.catch(() => {});
    return turn;
  }

  function assertAllowed(): void {
    if (capabilities.allows("normalMutations")) return;
    const { mode, primaryState, gateVersion } = runtime.getState();
    throw new TasksApiError("Операция с task недоступна, пока приложение находится в режиме восстановления.", {
      code: "RECOVERY_GATE_BLOCKED",
      status: 503,
      retryable: false,
      mode,
      primaryState,
      gateVersion,
    });
  }

  async function perform<Reply extends { revision: number }>(command: MutationCommand<Reply>): Promise<Reply> {
    assertAllowed();
    const { phase, snapshot: before } = state.get();
    if (phase !== "ready" && phase !== "empty") {
      throw refusal("TASK_MUTATION_NOT_READY", "Операция с task недоступна, пока состояние доски не загружено.");
    }
    const { revision } = before;
    if (revision === null) {
      throw refusal("TASKS_EXPECTED_REVISION_INVALID", "Операция с task не содержит актуальную версию.");
    }
    const shown = cloneSnapshot(before);
    command.optimistic?.(shown);
    state.publishSnapshot(shown, {
      pending: true,
      action: command.action || "mutation",
      taskId: command.taskId ?? null,
    });
    try {
      assertAllowed();
      const reply = await command.request(revision);
      adopt(command, reply, revision);
      return reply;
    } catch (failure) {
      return settleFailure(command, before, toTasksApiError(failure));
    }
  }

  function adopt<Reply extends { revision: number }>(
    { reconcile, mayKeepRevision = false }: MutationCommand<Reply>,
    reply: Reply,
    revision: number,
  ): void {
    const answered = reply?.revision;
    if (!Number.isInteger(answered) || answered < revision || (answered === revision && !mayKeepRevision)) {
      throw refusal("TASK_MUTATION_RESPONSE_INVALID", "Операция с task не вернула новую версию.");
    }
    const committed = { ...cloneSnapshot(state.get().snapshot), revision: answered };
    reconcile?.(committed, reply);
    state.publishSnapshot(committed);
  }

  /** Puts back what was there before the change. Where something else may be stored, it looks what that is. */
  async function settleFailure<Reply extends { revision: number }>(
    command: MutationCommand<Reply>,
    before: TaskSnapshot,
    error: TasksApiError,
  ): Promise<Reply> {
    if (error.isStorageBlocked) {
      state.publish({ phase: "blocked", snapshot: before, error, mutation: IDLE_MUTATION });
    } else {
      state.publishSnapshot(before);
    }
    runtime.handleApiError(error);
    const fail = () => Promise.reject(error);
    if (!error.isRevisionConflict && !error.isOutcomeUnknown) return fail();

    const loaded = await reload({ keepsTasks: true }).catch(fail);
    if (error.isRevisionConflict) {
      // Even so it may be impossible by now: the neighbour that the task was dropped at has left, say.
      return isUntouched(command, before, loaded) ? perform(command).catch(fail) : fail();
    }
    const reply = command.findStored?.(loaded, before);
    if (reply) return reply;
    throw error.code === "TASK_API_NETWORK_ERROR" ? refusal("TASK_ANSWER_LOST", ANSWER_LOST) : error;
  }

  return {
    async mutate<Reply extends { revision: number }>(command: MutationCommand<Reply>): Promise<Reply> {
      assertAllowed();
      if (typeof command?.request !== "function") {
        throw refusal("TASK_MUTATION_INVALID", "Операция с task не содержит обработчик запроса.");
      }
      return inTurn(() => perform(command));
    },

    /** Gives the tasks when the changes that are on their way have ended; loads them only if they are not here. */
    whenSettled: (): Promise<TaskSnapshot> => inTurn(load),

    /** Loads the state when the changes before it have ended; later ones wait for it. */
    reloadAuthoritative: (): Promise<TaskSnapshot> => inTurn(() => reload()),
  };
}

/** Whether others have left alone what the change is about: then it is made again on the newer tasks. */
function isUntouched(
  { action, taskId }: MutationCommand<{ revision: number }>,
  before: TaskSnapshot,
  loaded: TaskSnapshot,
): boolean {
  const find = ({ tasks }: TaskSnapshot) => tasks.find(({ id }) => id === taskId);
  return taskId ? find(before) === find(loaded) : action === "create";
}

/** It may have been made all the same. */
const ANSWER_LOST = "Связь с Quillet прервалась. Показано то, что сохранено: если изменения нет, повторите его.";
