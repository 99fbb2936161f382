import { cloneJson, isPlainObject } from "../../model/json.ts";
import type { TaskRecord, TaskState } from "../../model/tasks.ts";
import { StoredText } from "../storage/stored-text.ts";

/** Each stored task as it stands in the file, by the record itself: records that are stored never change. */
const taskTexts = new WeakMap<TaskRecord, Buffer>();

const EMPTY_TASKS = '\n  "tasks": []';
const TASK_INDENT = "\n    ";

/**
 * The text of the task file, the same that `serializeJson` gives. One change touches a task or two, so the others'
 * texts are kept: to write a thousand tasks anew takes longer than to store them.
 */
export function serializeTasksState(state: TaskState): StoredText {
  const frame = `${JSON.stringify({ ...state, tasks: [] }, null, 2)}\n`;
  if (state.tasks.length === 0) return new StoredText(frame);
  // Inside of a text a line break is escaped, so this is the member itself.
  const end = frame.indexOf(EMPTY_TASKS) + EMPTY_TASKS.length - 1;
  const parts: Buffer[] = [Buffer.from(frame.slice(0, end))];
  const [first, next] = [Buffer.from(TASK_INDENT), Buffer.from(`,${TASK_INDENT}`)];
  for (const task of state.tasks) parts.push(parts.length === 1 ? first : next, textOf(task));
  parts.push(Buffer.from(`\n  ${frame.slice(end)}`));
  return new StoredText(Buffer.concat(parts));
}

/** The same state with the stored record in place of every task that did not change, and shared with nobody else. */
export function keepUnchangedTasks(next: TaskState, stored: TaskState): TaskState {
  const storedTasks = new Map(stored.tasks.map((task) => [task.id, task]));
  const { tasks, ...rest } = next;
  return {
    ...next,
    ...cloneJson(rest),
    tasks: tasks.map((task) => {
      const known = storedTasks.get(task.id);
      return known && isSameJson(task, known) ? known : cloneJson(task);
    }),
  };
}

function textOf(task: TaskRecord): Buffer {
  let text = taskTexts.get(task);
  if (!text) {
    text = Buffer.from(JSON.stringify(task, null, 2).replaceAll("\n", TASK_INDENT));
    taskTexts.set(task, text);
  }
  return text;
}

/** Whether both give the same text, so the order of members counts. */
function isSameJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left)) {
    return (
      Array.isArray(right) &&
      left.length === right.length &&
      left.every((item, index) => isSameJson(item, right[index]))
    );
  }
  if (!isPlainObject(left) || !isPlainObject(right)) return false;
  const names = Object.keys(left);
  const otherNames = Object.keys(right);
  return (
    names.length === otherNames.length &&
    names.every((name, index) => name === otherNames[index] && isSameJson(left[name], right[name]))
  );
}
