/*
 * Runs the project's start scripts as real processes in a temporary copy, with a shell script in
 * place of npm. Each test supplies the script's body, which decides how long an install takes and
 * what it leaves behind, and then judges by exit codes or by the output stream closing.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";

const options = { skip: process.platform === "win32" && "stands in for npm with a shell script", timeout: 60_000 };

/** A fresh clone that lacks one dependency, and has an npm that runs the script. Starts programs as npm does. */
function cloneProject(context: TestContext, npm: string) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-clone-"));
  context.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  // The source path is relative, so the tests have to run from the project's root.
  fs.cpSync("tools", path.join(folder, "tools"), { recursive: true });
  const lock = { packages: { "": {}, "node_modules/a": { version: "1.0.0" } } };
  fs.writeFileSync(path.join(folder, "package-lock.json"), JSON.stringify(lock));
  fs.writeFileSync(path.join(folder, "npm"), `#!/bin/sh\n${npm}`, { mode: 0o755 });
  // The folder comes first in PATH, so its npm is found before an installed one.
  const env = { ...process.env, PATH: `${folder}:${process.env.PATH}`, npm_lifecycle_event: "start" };
  // The trailing exit gives sh something left to do, so it stays as the parent and does not
  // replace itself with the command. A kill then hits the shell, not the script itself.
  return (command: string) => spawn("sh", ["-c", `${command}; exit $?`], { cwd: folder, env, stdio: "pipe" });
}

test("a start beside one that still installs waits for it", options, async (context) => {
  // Without -p, mkdir fails if the folder exists, so a second install running beside the first
  // would fail. The pause leaves time for the two to overlap.
  const install = "mkdir node_modules && sleep 1 && mkdir node_modules/a";
  const start = cloneProject(context, `${install} && cp package-lock.json node_modules/.package-lock.json`);
  const starts = [1, 2].map(() => once(start("node tools/dependencies.mjs"), "exit"));
  assert.deepEqual(await Promise.all(starts), [
    [0, null],
    [0, null],
  ]);
});

test("a start that is killed while it installs leaves nothing running", options, async (context) => {
  const shell = cloneProject(context, "echo installs; exec sleep 600")("node tools/start.mjs");
  // The loop ends when the output closes, which needs every process that holds it to be gone. A
  // surviving sleep with that output would keep it open until the timeout of 60 seconds fails the
  // test.
  for await (const output of shell.stdout) if (String(output).includes("installs")) shell.kill();
});
