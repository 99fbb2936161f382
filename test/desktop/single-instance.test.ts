/*
 * Has a child process take the lock and die without cleaning up, then takes the lock twice in this
 * process: the first call must succeed in spite of what was left behind, the second must be
 * refused.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { lockSingleInstance } from "../../desktop/single-instance.ts";

test("a second copy is turned away and the first one hears of it; a copy that was killed is forgotten", async (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tq-"));
  context.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  // JSON.stringify turns the address into a quoted literal that can stand in the child's source,
  // whatever characters it has.
  const module = JSON.stringify(new URL("../../desktop/single-instance.ts", import.meta.url).href);
  const killed = `const { lockSingleInstance } = await import(${module});
    if (await lockSingleInstance(${JSON.stringify(folder)}, () => {})) process.kill(process.pid, "SIGKILL");`;
  const other = spawnSync(process.execPath, ["--import", "tsx", "--input-type=module", "--eval", killed]);
  // The child kills itself only after getting the lock, so this signal also proves that it held
  // it.
  assert.equal(other.signal, "SIGKILL", other.stderr.toString());

  let calls = 0;
  assert.equal(await lockSingleInstance(folder, () => calls++), true);
  assert.equal(await lockSingleInstance(folder, () => assert.fail("the second copy was called")), false);
  // The first copy may hear of the second slightly after the second has its answer.
  await new Promise((resolve) => setTimeout(resolve, 20));
  assert.equal(calls, 1);
});
