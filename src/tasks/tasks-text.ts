import type { TaskRecord, TaskState } from "../../model/tasks/state.ts";
import type { StoredText } from "../storage/stored-text.ts";
import { encodeEntry, serializeDocument } from "../storage/stored-text.ts";

/** What stands in the file for each stored task, by the record itself: stored records never change. */
const taskTexts = new WeakMap<TaskRecord, Buffer>();

/**
 * The text of the task file. One change touches a task or two, so the others' texts are kept: to write a thousand tasks
 * anew takes longer than to store them.
 */
export function serializeTasksState(state: TaskState): StoredText {
  return serializeDocument(state, "tasks", textOf);
}

function textOf(task: TaskRecord): Buffer {
  let text = taskTexts.get(task);
  if (!text) {
    text = encodeEntry(task);
    taskTexts.set(task, text);
  }
  return text;
}
