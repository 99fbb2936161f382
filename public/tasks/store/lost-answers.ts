/** Finds, in the tasks loaded since, what became of a change whose answer was lost. */

import { isPlainObject, stableStringify } from "../../../model/json.ts";
import type { TaskChanged } from "../../../model/tasks/api.ts";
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

interface Creations<Entry, Reply> {
  /** Where the new entry will stand. */
  list(snapshot: TaskSnapshot): Entry[];
  /** The new entry in the server's answer. */
  read(reply: Reply): Entry | undefined;
  /** What the server would have answered. */
  answer(entry: Entry, snapshot: TaskSnapshot): Reply;
}

/**
 * Remembers the creations whose answer was lost. Whoever repeats one gets the task or status that it has made after all,
 * however late it appeared, instead of a second one.
 */
export function createCreationMemory<Entry extends { id: string }, Reply>({
  list,
  read,
  answer,
}: Creations<Entry, Reply>) {
  /** By what was sent: the entries that there were before, or that another creation has made since. */
  const unconfirmed = new Map<string, Set<string>>();

  /** Only once: who has heard of it no longer takes it for lost. */
  function findCreated(payload: object, snapshot: TaskSnapshot): Reply | null {
    const sent = stableStringify(payload);
    const known = unconfirmed.get(sent);
    const created = known && list(snapshot).find((each) => !known.has(each.id) && holdsSent(each, payload));
    if (!created) return null;
    unconfirmed.delete(sent);
    return answer(created, snapshot);
  }

  return {
    findCreated,

    /** Looks once the answer is lost. Where nothing was stored at all, the user is told so, and begins anew. */
    findLost(payload: object, loaded: TaskSnapshot, before: TaskSnapshot): Reply | null {
      const created = findCreated(payload, loaded);
      if (loaded.revision === before.revision) unconfirmed.delete(stableStringify(payload));
      return created;
    },

    async create(payload: object, snapshot: TaskSnapshot, request: () => Promise<Reply>): Promise<Reply> {
      const created = findCreated(payload, snapshot);
      if (created) return created;
      const sent = stableStringify(payload);
      const wasLost = unconfirmed.has(sent);
      if (!wasLost) unconfirmed.set(sent, new Set(list(snapshot).map(({ id }) => id)));
      try {
        const reply = await request();
        const made = reply && read(reply);
        if (made) {
          unconfirmed.delete(sent);
          for (const known of unconfirmed.values()) known.add(made.id);
        }
        return reply;
      } catch (error) {
        if (!wasLost && !isOutcomeUnknown(toTasksApiError(error))) unconfirmed.delete(sent);
        throw error;
      }
    },
  };
}
