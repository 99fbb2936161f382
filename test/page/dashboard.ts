import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { TestContext } from "node:test";
import type { BrowserContextOptions } from "playwright-core";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { type RunningProgram, startProgram } from "../server/program.ts";
import { openPage } from "./browser.ts";

const ICON = '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><rect width="16" height="16"/></svg>';

/** Starts the program on a stored dashboard (members that a test doesn't care for may be missing) and opens its page. */
export async function openDashboard(test: TestContext, config: object = {}, options: BrowserContextOptions = {}) {
  const dataDir = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-"));
  fs.writeFileSync(path.join(dataDir, "config.json"), JSON.stringify(config));
  const program = await startProgram({ dataDir });
  test.after(async () => {
    await program.stop(); // or it may write into the folder while that is being removed
    fs.rmSync(dataDir, { recursive: true, force: true });
  });

  const opened = await openPage(test, "about:blank", options);
  // Icons of invented sites and programs would each be reported as missing.
  await opened.page.route(/\/api\/(favicon|app-icon)\?/, (route) =>
    route.fulfill({ contentType: "image/svg+xml", body: ICON }),
  );
  await opened.page.goto(program.url);
  await opened.page.waitForSelector("#grid .card");
  return { ...opened, program, readConfig: () => readConfig(program) };
}

/** What is stored now. */
function readConfig({ dataDir }: RunningProgram): DashboardConfig {
  return JSON.parse(fs.readFileSync(path.join(dataDir, "config.json"), "utf8"));
}
