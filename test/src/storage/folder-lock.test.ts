/*
 * Checks the folder lock between real processes, since a kill or a stop can't be tried on the
 * test's own. Small scripts passed to Node take the lock and then kill or stop themselves; the
 * test process next tries to lock the same folder or calls the holder. `lockFolder` gives null
 * when the lock was taken.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { callHolder, lockFolder } from "../../../src/storage/folder-lock.ts";

const pathOf = (file: string) => fileURLToPath(new URL(`../../../${file}`, import.meta.url));

test("one program at a time works in a folder, however it is spelled; one that was killed is forgotten", async (context) => {
  const parent = fs.mkdtempSync(path.join(os.tmpdir(), "tq-"));
  context.after(() => fs.rmSync(parent, { recursive: true }));
  const folder = path.join(parent, "data");
  const link = path.join(parent, "link");
  // The link is made before "data" exists and points to nothing until then. "junction" matters on
  // Windows alone, where such a link needs no special rights.
  fs.symlinkSync(folder, link, "junction");

  const module = JSON.stringify(new URL("../../../src/storage/folder-lock.ts", import.meta.url).href);
  // The script kills itself only if it got the lock, so the SIGKILL checked below proves that it
  // held it; a killed process has no chance to clean up.
  const killed = `const { lockFolder } = await import(${module});
    if (!(await lockFolder(${JSON.stringify(folder)}, "data", {}))) process.kill(process.pid, "SIGKILL");`;
  const other = spawnSync(process.execPath, ["--import", "tsx", "--input-type=module", "--eval", killed]);
  assert.equal(other.signal, "SIGKILL", other.stderr.toString());

  let calls = 0;
  // From here on this process holds the lock.
  assert.equal(await lockFolder(folder, "data", { secondProgram: () => calls++ }), null);
  // Runs the built server, so dist/server.js has to exist. It is given the same folder through the
  // link and with "/." behind it.
  const server = spawnSync(process.execPath, [pathOf("dist/server.js")], {
    env: { ...process.env, TAMSEL_QUILLET_DATA_DIR: `${link}/.` },
    encoding: "utf8",
    timeout: 120_000,
  });
  assert.equal(server.status, 1);
  assert.match(server.stderr, /уже работает другая копия программы/);
  assert.deepEqual(fs.readdirSync(folder), [], "it must not touch the data");
  // `spawnSync` blocks the event loop, so the callback can't run before this process waits here.
  while (calls === 0) await pause(10);
  // A lock belongs to a folder and a name: "settings" is free while "data" is held.
  assert.equal(await lockFolder(folder, "settings", {}), null, "the same program may keep its settings there");
});

test("a stopped program still keeps others out, and doesn't pass for one that answers", {
  skip: process.platform === "win32" && "no program can be stopped there",
}, async (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tq-"));
  const module = JSON.stringify(new URL("../../../src/storage/folder-lock.ts", import.meta.url).href);
  const stopped = `const { lockFolder } = await import(${module});
    await lockFolder(${JSON.stringify(folder)}, "data", {});
    console.log("locked");
    process.kill(process.pid, "SIGSTOP");`;
  const other = spawn(process.execPath, ["--import", "tsx", "--input-type=module", "--eval", stopped]);
  // SIGKILL ends a stopped process as well; without it the child would outlive the test.
  context.after(() => {
    other.kill("SIGKILL");
    fs.rmSync(folder, { recursive: true });
  });
  // The script prints only after `lockFolder` is done, so its first output means that the lock is
  // held.
  await once(other.stdout, "data");
  // A holder was found, but it gave no answer.
  assert.deepEqual(await callHolder(folder, "data"), { answer: null });
});
