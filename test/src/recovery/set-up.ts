import { createInitialTasksState } from "../../../model/tasks/defaults.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import { createInitialConfig } from "../../../src/dashboard/complete-config.ts";
import { createRecoveryGate } from "../../../src/gate/gate.ts";
import { createRecoveryService } from "../../../src/recovery/service.ts";
import { createStartupService } from "../../../src/recovery/startup.ts";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { createTasksStore } from "../../../src/tasks/store.ts";

export const dataFolder = "/data";

/** A new process over the data folder "/data", for a test on a disk in memory: its start, and its recovery service. */
export function startRecovery(now?: () => Date) {
  const recoveryGate = createRecoveryGate();
  const tasksStore = createTasksStore({ dataFolder, recoveryGate });
  const { ok } = createStartupService({ dataFolder, recoveryGate, tasksStore }).runStartup();
  const service = createRecoveryService({ dataFolder, recoveryGate, tasksStore, now });
  return { ok, recoveryGate, tasksStore, ...service };
}

export const cardId = (letter: string) => `card_${letter.repeat(32)}`;

/** Texts of a dashboard with projects of these letters and of tasks, the last of which belong to them in turn. */
export function createPair({ projects = "a", taskCount = 1, revision = 1, title = "Стол" } = {}) {
  const blocks = [..."abc"].map((letter) => {
    return { id: cardId(letter), title: letter, kind: projects.includes(letter) ? "project" : "collection" };
  });
  const config = createInitialConfig({ appTitle: title, workspaces: [{ id: "main", title: "Главное", blocks }] });
  const tasks = Array.from({ length: taskCount }, (_, index) => createTask(index + 1));
  const state = { ...createInitialTasksState(), revision, nextTaskNumber: taskCount + 1, tasks };
  return { config: serializeJson(config), tasks: serializeJson(state) };
}

export function writePair({ config, tasks }: { config: string; tasks: string }): void {
  writeTextAtomic("/data/config.json", config);
  writeTextAtomic("/data/tasks.json", tasks);
}

export function readPair() {
  return { config: readTextIfExists("/data/config.json"), tasks: readTextIfExists("/data/tasks.json") };
}

function createTask(number: number): TaskRecord {
  const createdAt = "2025-01-15T09:30:00.000Z";
  return {
    id: `task_${String(number).padStart(32, "0")}`,
    number,
    title: `Задача ${number}`,
    description: "",
    statusId: "status_backlog",
    priority: "normal",
    projectIds: [],
    dates: { startDate: null, dueDate: null, releaseDate: null },
    rank: number * 1024,
    attachments: [],
    previousStatusId: null,
    createdAt,
    updatedAt: createdAt,
    statusChangedAt: createdAt,
    completedAt: null,
    trashedAt: null,
  };
}
