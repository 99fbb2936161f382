/*
 * Drives the update controller with a recording runtime and hand-run timers, so that no time
 * passes and no network is used. A test fires the updater's events itself and then settles, which
 * lets the controller show its boxes and act on the answers. The last test needs no controller: it
 * checks how the tray's item and tooltip put an update state into words.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { type TestContext, test } from "node:test";
import { trayMenu, trayTooltip } from "../../desktop/tray-menu.ts";
import { createUpdateController } from "../../desktop/updates.ts";
import { createRecordingRuntime, findItem, type RecordingOptions } from "./recording-runtime.ts";

const AVAILABLE = "Доступно обновление Tamsel Quillet";
const READY = "Обновление готово";
const FAILED = "Не удалось проверить обновление";

function start(context: TestContext, options: RecordingOptions = {}) {
  // The options come last, so a test can turn isPackaged off again.
  const { runtime, recorded } = createRecordingRuntime({ isPackaged: true, ...options });
  context.after(() => fs.rmSync(recorded.folder, { recursive: true, force: true }));
  // Holds the actions that are scheduled and not cancelled. Running one by hand doesn't remove it,
  // so the length tells whether stop has cancelled them.
  const timers: (() => void)[] = [];
  const add = (action: () => void) => {
    timers.push(action);
    return () => timers.splice(timers.indexOf(action), 1);
  };
  const updates = createUpdateController({
    autoUpdater: runtime.autoUpdater,
    dialog: runtime,
    currentVersion: runtime.version,
    isPackaged: runtime.isPackaged,
    platform: runtime.platform,
    logger: { error: () => recorded.log.push("log error") },
    beforeInstall: () => recorded.log.push("prepare to quit"),
    timers: { once: add, repeat: add },
  });
  // Waits until pending promise callbacks have run, such as those after an answered box.
  const settle = () => new Promise(setImmediate);
  return { updates, recorded, timers, settle };
}

test("an update is offered, downloaded and installed, each step with the user's consent", async (context) => {
  const { updates, recorded, timers, settle } = start(context, {
    answers: { [AVAILABLE]: { button: 0 }, [READY]: { button: 0 } },
  });
  assert.equal(updates.start(), true);
  // Runs the first scheduled action, which is what asks for the automatic check.
  timers[0]?.();
  recorded.updater?.checking();
  assert.equal(updates.getState().status, "checking");
  // Even a manual check is turned away while one is under way, and it adds no second request to
  // the log.
  assert.equal(await updates.checkForUpdates({ manual: true }), false, "one check at a time");
  // The spaces are there on purpose: the state and the boxes must show the trimmed version.
  recorded.updater?.available({ version: " 1.2.0 " });
  await settle();
  recorded.updater?.progress({ percent: 37.6 });
  // 37.6 is rounded to 38; below, 104 is held to 100.
  assert.deepEqual(updates.getState(), { status: "downloading", availableVersion: "1.2.0", progress: 38 });
  recorded.updater?.progress({ percent: 104 });
  assert.equal(updates.getState().progress, 100);
  // The event brings no version, so the message checked below has to use the one remembered from
  // the offer.
  recorded.updater?.downloaded({});
  await settle();
  // "prepare to quit" must come before "install update", as the installer ends the program.
  assert.deepEqual(recorded.log, [
    "check for updates",
    `ask ${AVAILABLE}`,
    "download update",
    `ask ${READY}`,
    "prepare to quit",
    "install update",
  ]);
  assert.equal(recorded.boxes[1]?.message, "Версия 1.2.0 готова к установке");
  updates.stop();
  // Stopping cancels the scheduled checks and also unsubscribes from the updater.
  assert.deepEqual([timers.length, recorded.updater], [0, null]);
});

test("a version put off is offered again only when the user asks", async (context) => {
  // No answers are given, so each offer is closed unanswered, which counts as putting it off.
  const { updates, recorded, settle } = start(context);
  updates.start();
  const find = async (manual: boolean) => {
    await updates.checkForUpdates({ manual });
    recorded.updater?.available({ version: "1.2.0" });
    await settle();
    // Counts all the boxes so far: 1 after the first offer, still 1 after an automatic check finds
    // the same version, 2 after a manual one.
    return recorded.boxes.length;
  };
  assert.equal(await find(false), 1);
  assert.equal(await find(false), 1);
  // Putting a version off silences the box but not the state, so the tray can still offer the
  // download.
  assert.equal(updates.getState().status, "available");
  assert.equal(await find(true), 2);
});

test("a failure is shown once, and only to a user who asked for something", async (context) => {
  const { updates, recorded } = start(context);
  updates.start();
  recorded.updaterFailure = new Error("no network");
  assert.equal(await updates.checkForUpdates(), false);
  // Nobody asked for this check, so the failure shows in the state and not in a box.
  assert.deepEqual([recorded.boxes.length, updates.getState().status], [0, "error"]);
  // Not awaited yet: the updater reports one failure twice, by an event and by a rejected request,
  // and the two together may open one box.
  const check = updates.checkForUpdates({ manual: true });
  recorded.updater?.failed(recorded.updaterFailure);
  assert.equal(await check, false);
  assert.deepEqual(
    recorded.boxes.map((box) => box.title),
    [FAILED],
  );
});

test("only installed Windows builds update themselves", async (context) => {
  // Each option breaks one condition and leaves the other met: a Windows build that isn't
  // packaged, and a packaged one on Linux.
  for (const options of [{ isPackaged: false }, { platform: "linux" as const }]) {
    const { updates, recorded } = start(context, options);
    assert.equal(updates.start(), false);
    assert.equal(await updates.checkForUpdates({ manual: true }), false);
    // The empty log shows that the updater wasn't asked, not even for the manual check.
    assert.deepEqual([updates.getState().status, recorded.log], ["unsupported", []]);
  }
});

test("the tray tells the state of the update", () => {
  const nothing = () => {};
  // Each row has the status, version, progress, expected label and whether the item can be
  // clicked. Rows with null check that the label still reads well when the version or percentage
  // isn't known.
  const cases = [
    ["idle", null, null, "Проверить обновления", true],
    ["checking", null, null, "Проверка обновлений…", false],
    ["available", "1.2.0", null, "Скачать обновление 1.2.0", true],
    ["available", null, null, "Скачать обновление", true],
    ["downloading", "1.2.0", 38, "Скачивание обновления: 38%", false],
    ["downloading", "1.2.0", null, "Скачивание обновления…", false],
    ["downloaded", "1.2.0", 100, "Установить обновление 1.2.0", true],
    ["error", "1.2.0", null, "Проверить обновления", true],
  ] as const;
  for (const [status, availableVersion, progress, label, enabled] of cases) {
    const menu = trayMenu({
      settings: { schemaVersion: 2, firstRunCompleted: true, launchMode: "desktop", closeAction: "quit" },
      version: "1.1.3",
      update: { status, availableVersion, progress },
      updatesSupported: true,
      openAtLogin: false,
      canOpenAtLogin: true,
      open: nothing,
      changeLaunchMode: nothing,
      changeCloseAction: nothing,
      changeOpenAtLogin: nothing,
      checkForUpdates: nothing,
      downloadUpdate: nothing,
      installUpdate: nothing,
      licenceUrl: "",
      privacyUrl: "",
      openDocument: nothing,
      openNotices: nothing,
      quit: nothing,
    });
    // Throws when no item has this label, so the wording is checked here and the next line is left
    // with the enabled state.
    const item = findItem(menu, label);
    // An item that says nothing about enabled counts as enabled.
    assert.equal(item.kind === "command" && (item.enabled ?? true), enabled, label);
  }
  const downloading = { status: "downloading", availableVersion: null, progress: 38 } as const;
  assert.equal(trayTooltip("Tamsel Quillet", downloading), "Tamsel Quillet — обновление 38%");
});
