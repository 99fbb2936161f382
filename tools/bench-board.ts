// The second part of `npm run bench`: how long the page computes, in scripts, styles and layout, for what the user does
// on the board. The boards take turns, so that a busy computer slows all of them; the smallest tells how fast it is.
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type Browser, type CDPSession, chromium, type Page } from "playwright-core";
import { findBrowser } from "../desktop/installed-browser.ts";
import { createInitialTasksState } from "../model/tasks/defaults.ts";
import { TASK_RANK_STEP } from "../model/tasks/order.ts";
import type { TaskRecord } from "../model/tasks/state.ts";
import type { Tracker } from "../public/tasks/tracker.ts";
import { createTaskId } from "../src/tasks/input.ts";
import { createProgressCookie } from "../test/public/seen-tours.ts";
import { startProgram } from "../test/src/program.ts";

declare const TamselTasks: Tracker;

interface Action {
  name: string;
  run(page: Page, round: number, tasks: TaskRecord[]): Promise<unknown>;
  /** Not measured: before the first round, after every one, and after the last. */
  begin?(page: Page): Promise<unknown>;
  undo?(page: Page): Promise<unknown>;
  end?(page: Page): Promise<unknown>;
}

const WARM_UP_ROUNDS = 5;
const MEASURED_ROUNDS = 25;
const STATUSES = ["backlog", "specification", "to_do", "in_progress", "ready_to_release", "release", "done"];
const SEARCHES = ["материалы", "", "1", ""];

/** None looks for an element while it is measured: that would take longer than what it does. */
const ACTIONS: Action[] = [
  {
    name: "moving a task",
    run: (page, round, tasks) =>
      page.evaluate(async ([taskId, statusId]) => void (await TamselTasks.actions.moveTask(taskId, statusId)), [
        tasks[round]?.id ?? "",
        `status_${STATUSES[(round + 2) % 5]}`,
      ] as const),
  },
  {
    name: "dragging",
    async begin(page) {
      await page.locator(".tasks-kanban-card").first().hover();
      await page.locator(".tasks-task-drag-handle").first().hover();
      await page.mouse.down();
      await page.mouse.move(300, 400);
    },
    run: (page, round) => page.mouse.move(200 + (round % 4) * 310, 300 + ((round * 83) % 400)),
    async end(page) {
      await page.keyboard.press("Escape");
      await page.mouse.up();
    },
  },
  {
    name: "searching",
    begin: (page) => page.locator("[data-tasks-query-search]").focus(),
    async run(page, round) {
      await page.keyboard.press("Control+A");
      await page.keyboard.press("Delete");
      await page.keyboard.insertText(SEARCHES[round % SEARCHES.length] ?? "");
      await page.waitForTimeout(200); // the board waits for more letters
    },
  },
  {
    name: "opening a task",
    run: (page) => page.mouse.click(150, 262),
    undo: (page) => page.keyboard.press("Escape"),
  },
];

const browser = await chromium.launch({ executablePath: findBrowser() ?? "" });
const boards = [await openBoard(browser, 50), await openBoard(browser, 1_000), await openBoard(browser, 5_000)];
console.log("\nComputing on the board; the goal is 16 ms with 1,000 tasks and 50 ms with 5,000");
for (const action of ACTIONS) await measure(action);
await browser.close();
for (const { stop } of boards) await stop();

async function measure({ name, run, begin, undo, end }: Action): Promise<void> {
  for (const { page } of boards) await begin?.(page);
  for (let round = 0; round < WARM_UP_ROUNDS + MEASURED_ROUNDS; round += 1) {
    for (const { page, session, tasks, times } of boards) {
      const before = await readComputingTime(session);
      await run(page, round, tasks);
      await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
      if (round >= WARM_UP_ROUNDS) times.push((await readComputingTime(session)) - before);
      await undo?.(page);
    }
  }
  for (const { page } of boards) await end?.(page);
  const results = boards.map(({ tasks, times }) => `${summarize(times.splice(0))} with ${tasks.length}`);
  console.log(`  ${name.padEnd(15)} ${results.join(", ")}`);
}

/** Milliseconds of the processor's own time since the page was opened. */
async function readComputingTime(session: CDPSession): Promise<number> {
  const { metrics } = await session.send("Performance.getMetrics");
  const parts = ["ScriptDuration", "RecalcStyleDuration", "LayoutDuration"];
  return metrics.reduce((sum, { name, value }) => sum + (parts.includes(name) ? value * 1000 : 0), 0);
}

/** The median, and in brackets what the middle half of the times lies between. */
function summarize(times: number[]): string {
  const sorted = times.toSorted((left, right) => left - right);
  const [low, median, high] = [0.25, 0.5, 0.75].map((share) => sorted[Math.floor(sorted.length * share)]?.toFixed(1));
  return `${median} ms (${low}–${high})`;
}

async function openBoard(opened: Browser, taskCount: number) {
  const dataDir = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-bench-"));
  const tasks = Array.from({ length: taskCount }, (_, index) => createTask(index + 1));
  const state = { ...createInitialTasksState(), nextTaskNumber: taskCount + 1, tasks };
  fs.writeFileSync(path.join(dataDir, "config.json"), "{}");
  fs.writeFileSync(path.join(dataDir, "tasks.json"), JSON.stringify(state));
  const program = await startProgram({ dataDir });
  const context = await opened.newContext({ viewport: { width: 1440, height: 900 } });
  await context.addCookies([createProgressCookie()]);
  const page = await context.newPage();
  await page.goto(program.url);
  await page.waitForSelector("#grid .card", { timeout: 60_000 });
  await page.evaluate(() => void TamselTasks.openBoard());
  await page.waitForSelector(".tasks-kanban-card");
  const session = await context.newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const stop = async () => {
    await program.stop();
    fs.rmSync(dataDir, { recursive: true, force: true });
  };
  return { tasks, page, session, stop, times: [] as number[] };
}

function createTask(number: number): TaskRecord {
  const createdAt = "2025-01-15T09:30:00.000Z";
  const status = STATUSES[number % STATUSES.length];
  return {
    id: createTaskId(),
    number,
    title: `Подготовить ${number % 3 ? "материалы" : "смету"} к встрече ${number}`,
    description: "Собрать вопросы, проверить сроки и договориться о следующем шаге.",
    statusId: `status_${status}`,
    priority: number % 5 ? "normal" : "high",
    projectIds: [],
    dates: { startDate: null, dueDate: number % 4 ? null : "2025-03-15", releaseDate: null },
    rank: number * TASK_RANK_STEP,
    attachments: [],
    previousStatusId: null,
    createdAt,
    updatedAt: createdAt,
    statusChangedAt: createdAt,
    completedAt: status === "done" ? createdAt : null,
    trashedAt: null,
  };
}
