import { after, type TestContext } from "node:test";
import { type Browser, type BrowserContextOptions, chromium, type Page, type Route } from "playwright-core";
import { findBrowser } from "../../desktop/installed-browser.ts";
import { createProgressCookie } from "./seen-tours.ts";

let browser: Promise<Browser> | null = null;

after(async () => (await browser)?.close());

export interface OpenedPage {
  page: Page;
  /** What the page reported as errors. The test fails if any is left at its end: take out those that you expect. */
  errors: string[];
}

/**
 * Opens an address for one test, with storage of its own; all tests share the browser. The user has seen every tour: for
 * a new one, who gets them, `storageState` is undefined.
 */
export async function openPage(
  test: TestContext,
  address: string,
  options: BrowserContextOptions = {},
): Promise<OpenedPage> {
  browser ??= startBrowser();
  const context = await (await browser).newContext({
    locale: "ru-RU",
    viewport: { width: 1440, height: 900 },
    storageState: { cookies: [createProgressCookie()], origins: [] },
    ...options,
  });
  // The tests are translated as they run, which marks named functions so, also those that the page is given.
  await context.addInitScript("globalThis.__name = (marked) => marked");
  const errors: string[] = [];
  test.after(async () => {
    await context.close();
    if (errors.length > 0) throw new Error(`The page reported errors:\n${errors.join("\n")}`);
  });
  const page = await context.newPage();
  page.setDefaultTimeout(15_000); // enough for a busy computer too
  waitAfterActs(page);
  page.on("pageerror", (error) => errors.push(error.stack ?? error.message));
  page.on("console", (message) => {
    if (message.type() === "error") errors.push(`${message.text()} (${message.location().url})`);
  });
  await page.goto(address);
  return { page, errors };
}

/**
 * After each click and key the page gets the time to draw its answer, as it does between two acts of a user. A page whose
 * clock a test has stopped draws nothing: let the clock run before you act on it.
 */
function waitAfterActs(page: Page): void {
  const slowDown = <Name extends string>(
    actor: Record<Name, (...details: never[]) => Promise<void>>,
    names: Name[],
  ) => {
    for (const name of names) {
      const act = actor[name].bind(actor);
      actor[name] = async (...details) => {
        await act(...details);
        await page.evaluate(drawTwice).catch(() => {}); // the act may have led elsewhere
      };
    }
  };
  slowDown(page.mainFrame(), ["click", "dblclick", "press", "fill", "check", "uncheck", "focus"]);
  slowDown(page.keyboard, ["press", "type"]);
}

const drawTwice = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

/** Stops the next request to an address. What it gives waits until the page has sent that request, and lets it go on. */
export async function holdRequest(page: Page, address: string): Promise<() => Promise<void>> {
  let hold = (_route: Route) => {};
  const held = new Promise<Route>((resolve) => {
    hold = resolve;
  });
  await page.route(address, (route) => hold(route), { times: 1 });
  return async () => (await held).continue().catch(() => {}); // the page may have called it back
}

/** `npm test` has one running for all test files; a file that is run by itself starts its own. */
function startBrowser(): Promise<Browser> {
  if (process.env.TEST_BROWSER) return chromium.connect(process.env.TEST_BROWSER);
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("Install Chromium, Chrome or Edge: the tests open the page in it.");
  return chromium.launch({ executablePath });
}
