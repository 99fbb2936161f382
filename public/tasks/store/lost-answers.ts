/** Finds, in the tasks loaded since, what became of a change whose answer was lost. */

import { isPlainObject, stableStringify } from "../../../model/json.ts";
import type { CreateTaskPayload, TaskChanged } from "../../../model/tasks/api.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import { toTasksApiError } from "../api-error.ts";
import { isOutcomeUnknown } from "./changes.ts";
import type { TaskSnapshot } from "./snapshot.ts";

export type TaskTest = (task: TaskRecord, loaded: TaskSnapshot) => boolean;

/** Finds a task that was changed since, and is now as it was to be. */
export function findChangedTask(taskId: string, isAsWanted: TaskTest) {
  return (loaded: TaskSnapshot, before: TaskSnapshot): TaskChanged | null => {
    const [task, former] = [loaded, before].map(({ tasks }) => tasks.find(({ id }) => id === taskId));
    if (!task || task.updatedAt === former?.updatedAt || !isAsWanted(task, loaded)) return null;
    return { revision: Number(loaded.revision), task };
  };
}

/** Whether the record holds everything that was sent; the server trims texts and adds what was left out. */
export function holdsSent(stored: unknown, sent: unknown): boolean {
  if (sent === undefined) return true;
  if (typeof sent === "string") return stored === sent.trim();
  if (Array.isArray(sent)) {
    return (
      Array.isArray(stored) && stored.length === sent.length && sent.every((item, at) => holdsSent(stored[at], item))
    );
  }
  if (!isPlainObject(sent)) return stored === sent;
  return isPlainObject(stored) && Object.entries(sent).every(([name, value]) => holdsSent(stored[name], value));
}

/**
 * Remembers the creations whose answer was lost. Whoever repeats one gets the task that it has made after all, however
 * late it appeared, instead of a second one.
 */
export function createCreationMemory() {
  /** By what was sent: the tasks that there were before, or that another creation has made since. */
  const unconfirmed = new Map<string, Set<string>>();

  /** Only once: who has heard of it no longer takes it for lost. */
  function findCreated(payload: CreateTaskPayload, { revision, tasks }: TaskSnapshot): TaskChanged | null {
    const sent = stableStringify(payload);
    const known = unconfirmed.get(sent);
    const task = known && tasks.find((each) => !known.has(each.id) && holdsSent(each, payload));
    if (!task) return null;
    unconfirmed.delete(sent);
    return { revision: Number(revision), task };
  }

  return {
    findCreated,

    /** Looks once the answer is lost. Where nothing was stored at all, the user is told so, and begins anew. */
    findLost(payload: CreateTaskPayload, loaded: TaskSnapshot, before: TaskSnapshot): TaskChanged | null {
      const created = findCreated(payload, loaded);
      if (loaded.revision === before.revision) unconfirmed.delete(stableStringify(payload));
      return created;
    },

    async create(
      payload: CreateTaskPayload,
      snapshot: TaskSnapshot,
      request: () => Promise<TaskChanged>,
    ): Promise<TaskChanged> {
      const created = findCreated(payload, snapshot);
      if (created) return created;
      const sent = stableStringify(payload);
      const wasLost = unconfirmed.has(sent);
      if (!wasLost) unconfirmed.set(sent, new Set(snapshot.tasks.map(({ id }) => id)));
      try {
        const answer = await request();
        if (answer?.task) {
          unconfirmed.delete(sent);
          for (const known of unconfirmed.values()) known.add(answer.task.id);
        }
        return answer;
      } catch (error) {
        if (!wasLost && !isOutcomeUnknown(toTasksApiError(error))) unconfirmed.delete(sent);
        throw error;
      }
    },
  };
}
