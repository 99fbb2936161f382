/*
 * Plays a running program by taking the locks on a settings folder and a data folder, then calls
 * meetRunningProgram as a second start would. The settings lock answers with the data folder in
 * use, and the data lock counts how often its page was asked for. The answer, the console text and
 * that count together show which case was chosen.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { meetRunningProgram } from "../../desktop/second-start.ts";
import { lockFolder } from "../../src/storage/folder-lock.ts";

test("a second start shows the running program's page only if that has the same data", async (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tq-"));
  const [first = "", second = ""] = ["first", "second"].map((name) => path.join(folder, name));
  const said = ["log" as const, "error" as const].map((name) => context.mock.method(console, name, () => {}).mock);
  context.after(() => {
    // An exit code left behind would make the whole test process count as failed.
    process.exitCode = undefined;
    fs.rmSync(folder, { recursive: true });
  });
  Object.assign(process.env, { XDG_CONFIG_HOME: folder, APPDATA: folder, HOME: folder });
  const start = async (dataFolder: string) => {
    process.env.TAMSEL_QUILLET_DATA_DIR = dataFolder;
    // Without the reset, text from an earlier start would show up in the next result.
    for (const mock of said) mock.resetCalls();
    const isRunning = await meetRunningProgram();
    return [isRunning, said.flatMap((mock) => mock.calls.map((call) => call.arguments[0])).join("\n")] as const;
  };

  // No lock is held yet, so the start may go on and nothing is printed.
  assert.deepEqual(await start(first), [false, ""]);
  let shown = 0;
  const settingsFolder = path.join(folder, process.platform === "darwin" ? "Library/Application Support" : "");
  await lockFolder(path.join(settingsFolder, "Tamsel Quillet Dev"), "settings", { answer: first });
  await lockFolder(first, "data", { secondProgram: () => shown++ });

  assert.match((await start(first))[1], /её страница открывается снова/);
  assert.equal(shown, 1);
  const [isRunning, text] = await start(second);
  assert.equal(isRunning, true);
  assert.ok(text.includes(`с другими данными: ${first}`) && text.includes(`Чтобы открыть ${second}`), text);
  // Still one: with other data the running program isn't asked to show its page.
  assert.equal(shown, 1);
  assert.equal(fs.existsSync(second), false);
});
