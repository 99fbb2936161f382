import type { TaskRecord, TaskState } from "../../model/tasks.ts";
import { StoredText } from "../storage/stored-text.ts";

/** Each stored task as it stands in the file after another one, by the record itself: stored records never change. */
const taskTexts = new WeakMap<TaskRecord, Buffer>();

const EMPTY_TASKS = '\n  "tasks": []';
const NEXT_TASK = ",\n    ";

/**
 * The text of the task file, the same that `serializeJson` gives. One change touches a task or two, so the others'
 * texts are kept: to write a thousand tasks anew takes longer than to store them.
 */
export function serializeTasksState(state: TaskState): StoredText {
  const frame = `${JSON.stringify({ ...state, tasks: [] }, null, 2)}\n`;
  if (state.tasks.length === 0) return new StoredText(frame);
  // Inside of a text a line break is escaped, so this is the member itself.
  const end = frame.indexOf(EMPTY_TASKS) + EMPTY_TASKS.length - 1;
  const [first, ...others] = state.tasks.map(textOf) as [Buffer, ...Buffer[]];
  const beginning = Buffer.from(frame.slice(0, end));
  const ending = Buffer.from(`\n  ${frame.slice(end)}`);
  return new StoredText(Buffer.concat([beginning, first.subarray(1), ...others, ending]));
}

function textOf(task: TaskRecord): Buffer {
  let text = taskTexts.get(task);
  if (!text) {
    text = Buffer.from(NEXT_TASK + JSON.stringify(task, null, 2).replaceAll("\n", "\n    "));
    taskTexts.set(task, text);
  }
  return text;
}
