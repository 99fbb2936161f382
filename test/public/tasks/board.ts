import type { TestContext } from "node:test";
import type { BrowserContextOptions, Locator, Page } from "playwright-core";
import type { PublicTaskState } from "../../../model/tasks/api.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import type { Tracker } from "../../../public/tasks/tracker.ts";
import { openDashboard } from "../dashboard/dashboard.ts";

declare global {
  /** The task screens, inside the page. */
  var TamselTasks: Tracker;
}

interface StoredBoard {
  /** Each by what the request that creates it carries. */
  tasks?: object[];
  /** As `PATCH /api/tasks/settings` takes them. */
  settings?: object;
  config?: object;
}

/** Starts the program on a board with these tasks, and opens it in the built page. */
export async function openBoard(
  test: TestContext,
  { tasks = [], settings, config }: StoredBoard = {},
  options: BrowserContextOptions = {},
) {
  const opened = await openDashboard(test, config, options);
  const { page, program } = opened;

  async function call<Data>(method: string, path: string, body?: object): Promise<Data> {
    const headers = { "Content-Type": "application/json" };
    const answer = await fetch(`${program.url}/api/tasks${path}`, { method, headers, body: JSON.stringify(body) });
    const { data, error } = await answer.json();
    if (!answer.ok) throw new Error(`${method} ${path}: ${error?.message}`);
    return data;
  }
  const readTasks = () => call<PublicTaskState>("GET", "/state");
  /** Changes the stored tasks as another tab would. */
  const changeElsewhere = async <Data = { task: TaskRecord }>(method: string, path: string, body: object = {}) =>
    call<Data>(method, path, { ...body, expectedRevision: (await readTasks()).revision });

  if (settings) await changeElsewhere("PATCH", "/settings", settings);
  for (const task of tasks) await changeElsewhere("POST", "", task);
  await page.evaluate(async () => {
    await TamselTasks.store.load({ force: true });
    TamselTasks.openBoard();
  });
  await page.waitForSelector(".tasks-kanban-column");
  return { ...opened, readTasks, changeElsewhere };
}

export const findColumn = (page: Page, name: string) =>
  page.locator(`.tasks-kanban-column[data-status-id=status_${name}]`);
export const findCard = (page: Page, title: string) => page.locator(".tasks-kanban-card", { hasText: title });
export const titlesIn = (place: Locator) => place.locator(".tasks-kanban-card-title").allTextContents();

/** Turns the wheel over a column until it moves: a browser that has only just drawn it may miss the first turn. */
export async function scrollDown(page: Page, column: Locator): Promise<void> {
  const list = column.locator(".tasks-kanban-column-list");
  while ((await list.evaluate((element) => element.scrollTop)) === 0) await page.mouse.wheel(0, 100_000);
}

/** Settles when every change that was begun is saved: until then no other can be. */
export const whenSaved = (page: Page) => page.waitForFunction(() => !TamselTasks.store.getState().mutation.pending);

/** New tasks with these titles. */
export const inStatus = (status: string, ...titles: string[]) =>
  titles.map((title) => ({ title, statusId: `status_${status}` }));
