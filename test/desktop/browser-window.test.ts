import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { openBrowserWindow } from "../../desktop/browser-window.ts";

const skip = process.platform !== "linux" && "stands in for a browser found on Linux";

/** Ends at once where it is told to listen to a pipe that doesn't reach it. */
const BROWSER = `#!/bin/sh
case "$*" in *--remote-debugging-pipe*) exit 0 ;; esac
: > "\${0%/*}/shown"
`;

test("a closed window is noticed at once, but a page handed to a left-over browser is not closed", {
  skip,
}, async (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-window-"));
  context.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  fs.writeFileSync(path.join(folder, "chromium"), BROWSER, { mode: 0o755 });
  Object.assign(process.env, { PATH: folder, DISPLAY: ":0" });
  const heldProfile = path.join(folder, "held");
  fs.mkdirSync(heldProfile);
  fs.symlinkSync("computer-123", path.join(heldProfile, "SingletonLock"));

  const window = {
    address: "http://127.0.0.1:1",
    title: "",
    icon: "",
    width: 1440,
    height: 900,
    minWidth: 1024,
    minHeight: 700,
    backgroundColor: "",
  };
  const events = { navigating: () => true, openingWindow: () => {} };
  let isHeldClosed = false;
  openBrowserWindow(window, heldProfile, {
    ...events,
    closed() {
      isHeldClosed = true;
    },
  });
  await new Promise<void>((closed) => {
    openBrowserWindow(window, path.join(folder, "free"), { ...events, closed });
  });
  assert.ok(fs.existsSync(path.join(folder, "shown")), "a browser that the pipe doesn't reach starts without it");
  await wait(100);
  assert.equal(isHeldClosed, false, "the left-over window still shows the page");
});
