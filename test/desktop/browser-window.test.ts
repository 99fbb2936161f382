/*
 * Puts a small fake program named chromium on the PATH and lets openBrowserWindow find and start
 * it as if it were a real browser. One fake refuses the debugging pipe, so the window must be
 * shown without it; the other speaks just enough of the protocol to refuse a close request. The
 * tests watch the closed and keptOpen callbacks to see when a window counts as gone. Both change
 * process.env for the whole process, so they rely on running one after the other.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { openBrowserWindow } from "../../desktop/browser-window.ts";

const skip = process.platform !== "linux" && "stands in for a browser found on Linux";

/** Ends at once where it is told to listen to a pipe that doesn't reach it. The pipe's own end may be noticed first. */
const BROWSER = `#!/bin/sh
case "$*" in *--remote-debugging-pipe*) exec 3<&- 4>&-; /bin/sleep 0.1; exit 0 ;; esac
: > "\${0%/*}/shown"
`;

/** Its user keeps the page when the program asks to close it, and closes it later. The browser itself stays. */
const ASKING_BROWSER = `#!${process.execPath}
const fs = require("node:fs");
const say = (message) => fs.writeSync(4, JSON.stringify(message) + "\\0");
fs.createReadStream("", { fd: 3, encoding: "utf8" }).on("data", (text) => {
  for (const message of text.split("\\0").filter(Boolean)) {
    const { id, method } = JSON.parse(message);
    say({ id, result: {} });
    if (method === "Target.setDiscoverTargets") {
      say({ method: "Target.targetCreated", params: { targetInfo: { targetId: "a", type: "page" } } });
    }
    if (method === "Page.close") {
      say({ method: "Page.javascriptDialogClosed", params: { result: false } });
      say({ method: "Target.targetDestroyed", params: { targetId: "a" } });
    }
    if (method === "Browser.close") process.exit();
  }
});
`;

/**
 * The fake browsers don't load the address, so nothing has to listen on port 1.
 */
const WINDOW = {
  address: "http://127.0.0.1:1",
  title: "",
  icon: "",
  width: 1440,
  height: 900,
  minWidth: 1024,
  minHeight: 700,
  backgroundColor: "",
};
/**
 * Lacks closed, so that a test has to bring its own.
 */
const EVENTS = { navigating: () => true, openingWindow: () => {}, keptOpen: () => {} };

function installBrowser(context: TestContext, program: string): string {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-window-"));
  context.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  fs.writeFileSync(path.join(folder, "chromium"), program, { mode: 0o755 });
  // PATH holds nothing but this folder, so a browser installed on the machine can't be found
  // instead. For the same reason the scripts name their interpreters, and sleep, by full path.
  Object.assign(process.env, { PATH: folder, DISPLAY: ":0" });
  return folder;
}

test("a closed window is noticed at once, but a page handed to a left-over browser is not closed", {
  skip,
}, async (context) => {
  const folder = installBrowser(context, BROWSER);
  const heldProfile = path.join(folder, "held");
  fs.mkdirSync(heldProfile);
  // Chromium marks a profile in use with a link of this name whose target is the host and process
  // id. The target need not exist.
  fs.symlinkSync("computer-123", path.join(heldProfile, "SingletonLock"));

  let isHeldClosed = false;
  openBrowserWindow(WINDOW, heldProfile, {
    ...EVENTS,
    closed() {
      isHeldClosed = true;
    },
  });
  // The second window has a profile without a lock, so the end of its browser does mean that the
  // page is gone. The test hangs here if closed isn't called.
  await new Promise<void>((closed) => {
    openBrowserWindow(WINDOW, path.join(folder, "free"), { ...EVENTS, closed });
  });
  assert.ok(fs.existsSync(path.join(folder, "shown")), "a browser that the pipe doesn't reach starts without it");
  // Gives the held window time to report a late closing, which would otherwise go unseen.
  await wait(100);
  assert.equal(isHeldClosed, false, "the left-over window still shows the page");
});

test("the user may keep the window, and its browser ends when they close it", {
  skip,
  timeout: 60_000,
}, async (context) => {
  const folder = installBrowser(context, ASKING_BROWSER);
  let isKept = false;
  await new Promise<void>((closed) => {
    const keptOpen = () => {
      isKept = true;
    };
    // The fake reports the refused dialog before the destroyed page, so keptOpen has to run before
    // closed settles the promise.
    const window = openBrowserWindow(WINDOW, path.join(folder, "profile"), { ...EVENTS, keptOpen, closed });
    // The browser answers by then, and so can be asked to close.
    void Promise.resolve(window.bringUp()).then(() => window.close());
  });
  assert.equal(isKept, true);
});
