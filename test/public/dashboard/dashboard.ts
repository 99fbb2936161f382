import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { TestContext } from "node:test";
import type { BrowserContextOptions, Page } from "playwright-core";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { startProgram } from "../../src/program.ts";
import { openPage } from "../browser.ts";

const ICON = '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><rect width="16" height="16"/></svg>';

/** Starts the program on a stored dashboard (members that a test doesn't care for may be missing) and opens its page. */
export async function openDashboard(test: TestContext, config: object = {}, options: BrowserContextOptions = {}) {
  const opened = await openPage(test, "about:blank", options); // first, so that it closes before its server ends
  const dataDir = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-"));
  fs.writeFileSync(path.join(dataDir, "config.json"), JSON.stringify(config));
  const program = await startProgram({ dataDir });
  test.after(async () => {
    await program.stop(); // or it may write into the folder while that is being removed
    fs.rmSync(dataDir, { recursive: true, force: true });
  });
  /** What is stored now. */
  const readConfig = (): DashboardConfig => JSON.parse(fs.readFileSync(path.join(dataDir, "config.json"), "utf8"));
  /** Saves as another tab would. */
  const saveElsewhere = async (change: (config: DashboardConfig) => void) => {
    const config = readConfig();
    change(config);
    const headers = { "Content-Type": "application/json" };
    const answer = await fetch(`${program.url}/api/config`, { method: "PUT", headers, body: JSON.stringify(config) });
    assert.equal(answer.status, 200);
  };

  // Icons of invented sites and programs would each be reported as missing.
  await opened.page.route(/\/api\/(favicon|app-icon)\?/, (route) =>
    route.fulfill({ contentType: "image/svg+xml", body: ICON }),
  );
  await opened.page.addInitScript(keepStatus);
  await opened.page.goto(program.url);
  await opened.page.waitForSelector("#grid .card");
  return { ...opened, program, readConfig, saveElsewhere };
}

/** Settles when each change of the dashboard is saved or taken back: until then the page asks before it is left. */
export const whenSettled = (page: Page) =>
  page.waitForFunction(() => window.dispatchEvent(new Event("beforeunload", { cancelable: true })));

/** The status line shows most messages for so long. A busy computer may look for one later, so here they stay. */
function keepStatus(): void {
  const times: unknown[] = [1400, 2200, 3200];
  const { setTimeout } = window;
  const later = (react: () => void, time?: number) => setTimeout(react, times.includes(time) ? 60_000 : time);
  window.setTimeout = later as typeof setTimeout;
}
