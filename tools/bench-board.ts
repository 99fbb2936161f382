// The second part of `npm run bench`: the longest frame of what the user does on the board, in the processor's own time.
// The boards take turns, so that a busy computer slows all of them; the smallest tells how fast it is.
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../desktop/installed-browser.ts";
import { createInitialTasksState } from "../model/tasks/defaults.ts";
import { TASK_RANK_STEP } from "../model/tasks/order.ts";
import type { TaskRecord } from "../model/tasks/state.ts";
import type { Tracker } from "../public/tasks/tracker.ts";
import { createTaskId } from "../src/tasks/input.ts";
import { createProgressCookie } from "../test/public/seen-tours.ts";
import { startProgram } from "../test/src/program.ts";

/**
 * A global of the page, declared here for its type alone: it exists just inside the callbacks that
 * evaluate sends to the browser.
 */
declare const TamselTasks: Tracker;

interface Action {
  name: string;
  /** In milliseconds, with 3,000 tasks. */
  goal: number;
  run(page: Page, round: number, tasks: TaskRecord[]): Promise<unknown>;
  /** Not measured: before the first round, before each, after each, and after the last. */
  begin?(page: Page): Promise<unknown>;
  prepare?(page: Page): Promise<unknown>;
  undo?(page: Page): Promise<unknown>;
  end?(page: Page): Promise<unknown>;
}

/**
 * The few fields of a browser trace event that the measurement reads. Events without a processor
 * time count as zero.
 */
interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** When it began, and what it took of the processor, in microseconds. */
  ts: number;
  tdur?: number;
}

const WARM_UP_ROUNDS = 1;
const MEASURED_ROUNDS = 5;
const FRAME_MS = 16;
/**
 * The order matters: createTask deals tasks out over all seven, while the moves use the first five
 * as targets.
 */
const STATUSES = ["backlog", "specification", "to_do", "in_progress", "ready_to_release", "release", "done"];

const searchFor = async (page: Page, text: string) => {
  await page.locator("[data-tasks-query-search]").fill(text);
  await page.waitForTimeout(200); // the board waits for more letters
};
const settle = (page: Page) => page.waitForTimeout(1_000);

/**
 * The order is part of the set-up, because the actions share one page per board. Opening comes
 * first and leaves the board open for the rest, and the later ones have to leave it without a
 * search or a held card. The last one may leave its task open, since the browser closes next.
 */
const ACTIONS: Action[] = [
  {
    name: "opening",
    goal: 100,
    prepare: openDashboard,
    // The timer lets evaluate return at once and gives the opening a task of its own in the page.
    run: (page) => page.evaluate(() => void setTimeout(() => TamselTasks.openBoard())),
    undo: settle,
  },
  {
    name: "moving a task",
    goal: FRAME_MS,
    // Each round moves another task to another status. In round 0 it is task 1, which goes from
    // specification to to_do; in round 3 it is task 4, from ready_to_release to backlog. The ids
    // are passed as an argument because the callback runs in the page and can't see variables from
    // here.
    run: (page, round, tasks) =>
      page.evaluate(async ([taskId, statusId]) => void (await TamselTasks.actions.moveTask(taskId, statusId)), [
        tasks[round]?.id ?? "",
        `status_${STATUSES[(round + 2) % 5]}`,
      ] as const),
  },
  {
    name: "taking hold",
    goal: FRAME_MS,
    prepare: reachForCard,
    run: takeHold,
    undo: letGo,
  },
  {
    name: "dragging",
    goal: FRAME_MS,
    // The card is picked up once and held through all rounds, so that a round measures nothing but
    // one movement of the pointer.
    begin: (page) => reachForCard(page).then(() => takeHold(page)),
    // The target differs from round to round and stays inside the window: (200, 300), then (510,
    // 383), and (200, 632) in round 4.
    run: (page, round) => page.mouse.move(200 + (round % 4) * 310, 300 + ((round * 83) % 400)),
    end: letGo,
  },
  {
    name: "searching",
    goal: FRAME_MS,
    // The word is in the title of two tasks out of three, so the search keeps about 2,000 of
    // 3,000.
    run: (page) => searchFor(page, "материалы"),
    undo: (page) => searchFor(page, "").then(() => settle(page)),
  },
  {
    name: "clearing it",
    goal: FRAME_MS,
    prepare: (page) => searchFor(page, "материалы").then(() => settle(page)),
    run: (page) => searchFor(page, ""),
    undo: settle,
  },
  {
    name: "opening a task",
    goal: FRAME_MS,
    // A fixed point that has to lie on a card. It depends on the window size set in startBoard and
    // on the board's layout.
    run: (page) => page.mouse.click(150, 262),
    undo: (page) => page.keyboard.press("Escape"),
  },
  {
    name: "typing into it",
    goal: FRAME_MS,
    begin: (page) => page.mouse.click(150, 262),
    run: (page) => page.keyboard.press("a"),
  },
];

/**
 * The run starts here, in the middle of the module: the functions below are hoisted, but the
 * constants above must already have their values.
 */
const browser = await chromium.launch({ executablePath: findBrowser() ?? "" });
const boards = [await startBoard(50), await startBoard(1_000), await startBoard(3_000)];
console.log("\nThe longest frame on the board");
for (const action of ACTIONS) await measure(action);
await browser.close();
for (const { stop } of boards) await stop();

async function measure({ name, goal, run, begin, prepare, undo, end }: Action): Promise<void> {
  for (const { page } of boards) await begin?.(page);
  for (let round = 0; round < WARM_UP_ROUNDS + MEASURED_ROUNDS; round += 1) {
    for (const { page, tasks, times } of boards) {
      await prepare?.(page);
      const time = await measureLongestFrame(page, () => run(page, round, tasks));
      // Round 0 warms up and its time is dropped; rounds 1 to 5 are kept.
      if (round >= WARM_UP_ROUNDS) times.push(time);
      await undo?.(page);
    }
  }
  for (const { page } of boards) await end?.(page);
  // Taking the times out with splice also empties the array, which each board keeps for all
  // actions. Otherwise the next action's median would include these times.
  const results = boards.map(({ tasks, times }) => `${summarize(times.splice(0))} with ${tasks.length}`);
  console.log(`  ${name.padEnd(15)} ${results.join(", ")}; the goal is ${goal} ms`);
}

/** Milliseconds that the page computes from one picture to the next. */
async function measureLongestFrame(page: Page, act: () => Promise<unknown>): Promise<number> {
  await browser.startTracing(page, { categories: ["disabled-by-default-devtools.timeline"] });
  await act();
  // Twenty more frames are awaited so that work which the action merely set off still falls within
  // the trace.
  await page.evaluate(async () => {
    for (let frame = 0; frame < 20; frame += 1) await new Promise(requestAnimationFrame);
  });
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] };
  // Processor time per thread since that thread's last Commit. The process id is part of the key,
  // so threads of different processes are kept apart.
  const computed = new Map<string, number>();
  let longest = 0;
  // The sums depend on time order, so the events are sorted by their start. A task that contains a
  // Commit began before it and therefore counts whole towards that frame.
  for (const { name, pid, tid, tdur = 0 } of traceEvents.sort((left, right) => left.ts - right.ts)) {
    const thread = `${pid} ${tid}`;
    if (name === "RunTask") computed.set(thread, (computed.get(thread) ?? 0) + tdur / 1000);
    if (name !== "Commit") continue; // the picture is ready
    // For example, tasks of 4,000 and 9,000 microseconds before a Commit make a frame of 13 ms,
    // and the next frame starts from zero. Work after a thread's last Commit is not counted.
    longest = Math.max(longest, computed.get(thread) ?? 0);
    computed.delete(thread);
  }
  return longest;
}

/** The median, and in brackets what the middle half of the times lies between. */
function summarize(times: number[]): string {
  const sorted = times.toSorted((left, right) => left - right);
  // With five times the indexes are 1, 2 and 3, so the fastest and the slowest round don't show.
  const [low, median, high] = [0.25, 0.5, 0.75].map((share) => sorted[Math.floor(sorted.length * share)]?.toFixed(1));
  return `${median} ms (${low}–${high})`;
}

async function reachForCard(page: Page): Promise<void> {
  await page.locator(".tasks-kanban-card").first().hover();
  // The pointer must end on the handle, because takeHold presses wherever it is and names no place
  // itself.
  await page.locator(".tasks-task-drag-handle").first().hover();
}

async function takeHold(page: Page): Promise<void> {
  await page.mouse.down();
  await page.mouse.move(300, 400);
}

async function letGo(page: Page): Promise<void> {
  // Escape comes while the button is still down; releasing first would be a drop at the pointer.
  await page.keyboard.press("Escape");
  await page.mouse.up();
}

async function openDashboard(page: Page): Promise<void> {
  // The reload brings back the dashboard, so that every round opens the board afresh.
  await page.reload();
  await page.waitForSelector("#grid .card", { timeout: 60_000 });
}

async function startBoard(taskCount: number) {
  const dataDir = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-bench-"));
  const tasks = Array.from({ length: taskCount }, (_, index) => createTask(index + 1));
  const state = { ...createInitialTasksState(), nextTaskNumber: taskCount + 1, tasks };
  fs.writeFileSync(path.join(dataDir, "config.json"), "{}");
  // Both documents are in place before the program starts on this folder.
  fs.writeFileSync(path.join(dataDir, "tasks.json"), JSON.stringify(state));
  const program = await startProgram({ dataDir });
  // Each board gets a context of its own, so cookies and page storage are not shared. The fixed
  // coordinates of the actions rely on this window size.
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  await context.addCookies([createProgressCookie()]);
  const page = await context.newPage();
  await page.goto(program.url);
  const stop = async () => {
    // The program stops before its folder is removed from under it.
    await program.stop();
    fs.rmSync(dataDir, { recursive: true, force: true });
  };
  return { tasks, page, stop, times: [] as number[] };
}

/**
 * The number decides what varies: every fifth task has high priority and every fourth a due date,
 * while the statuses repeat after seven. Task 1 is in specification, task 6 in done, task 7 in
 * backlog. A completion time is set for done alone.
 */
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
