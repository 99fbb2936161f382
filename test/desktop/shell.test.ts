/*
 * Runs the whole shell on the recording runtime with a real HTTP server, and reads the outcome
 * from the log, the menu and the settings file. The start helper prepares stored settings, starts
 * the shell and returns handles with which a test clicks tray items or fires window and
 * application events. Order matters in most checks, so they compare the log itself or its last
 * lines.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import http from "node:http";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { startShell } from "../../desktop/shell.ts";
import { lockFolder } from "../../src/storage/folder-lock.ts";
import { createRecordingRuntime, findItem, type RecordingOptions } from "./recording-runtime.ts";

const FIRST_RUN = "Первый запуск Tamsel Quillet";
const buildSettings = {
  appId: "test.quillet",
  licenceUrl: "https://maker.example/licence",
  privacyUrl: "",
  updateFeedUrl: "",
};

async function start(context: TestContext, options: RecordingOptions & { stored?: object; failure?: Error } = {}) {
  const { runtime, recorded } = createRecordingRuntime(options);
  // An installed build uses the user data folder the runtime reports; any other is expected to
  // move to a folder of its own for development.
  const settingsFile = path.join(
    recorded.folder,
    options.isPackaged ? "installed" : "Tamsel Quillet Dev",
    "desktop-settings.json",
  );
  // Must be written before startShell, which reads it. Without stored settings the start counts as
  // the first.
  if (options.stored) {
    fs.mkdirSync(path.dirname(settingsFile), { recursive: true });
    fs.writeFileSync(settingsFile, JSON.stringify(options.stored));
  }
  // The shell writes the data folder into this object, and loadServer below reads it back, so the
  // log proves that it was set before the server was loaded.
  const environment: NodeJS.ProcessEnv = {};
  // Created out here so that a test can ask for its port and whether it still listens.
  const server = http.createServer();
  // A failed start sets the exit code of this very process, so the earlier value is put back
  // afterwards.
  const exitCode = process.exitCode;
  context.after(() => {
    server.close();
    process.exitCode = exitCode;
    fs.rmSync(recorded.folder, { recursive: true, force: true });
  });
  await startShell({
    runtime,
    buildSettings,
    environment,
    async loadServer() {
      if (options.failure) throw options.failure;
      recorded.log.push(`load server for ${path.relative(recorded.folder, environment.TAMSEL_QUILLET_DATA_DIR ?? "")}`);
      return { HOST: "127.0.0.1", startServer: ({ port }) => ({ server: server.listen(port, "127.0.0.1") }) };
    },
  });
  const readSettings = () => JSON.parse(fs.readFileSync(settingsFile, "utf8"));
  const click = async (label: string, checked = true) => {
    // Looked up anew at each click, because the shell replaces the menu when something changes.
    const item = findItem(recorded.menu, label);
    if (item.kind === "checkbox") item.click(checked);
    else item.click?.();
    // Lets the handler's promises go on before the test looks at the result. Work that needs
    // longer isn't waited for.
    await new Promise(setImmediate);
  };
  return { recorded, server, settingsFile, readSettings, click };
}

test("the first start asks how to open the page, then shows it in a window", async (context) => {
  const { recorded, readSettings } = await start(context, {
    isPackaged: true,
    answers: { [FIRST_RUN]: { button: 0, checked: true } },
  });
  // The server is loaded before the question is asked, and the window comes last, when there is a
  // page to show.
  assert.deepEqual(recorded.log, [
    "identify Tamsel Quillet test.quillet",
    "remove menu",
    `load server for ${path.join("installed", "quillet-data")}`,
    `ask ${FIRST_RUN}`,
    "create tray",
    "open window 127.0.0.1",
  ]);
  // Comes from the ticked checkbox in the first-run box, not from the chosen button.
  assert.equal(recorded.opensAtLogin, true);
  assert.equal(findItem(recorded.menu, "Запускать вместе с Windows").kind, "checkbox");
  const isEnabled = (label: string) => {
    const item = findItem(recorded.menu, label);
    return item.kind === "command" && item.enabled;
  };
  assert.equal(isEnabled("Лицензионное соглашение"), true);
  assert.equal(isEnabled("Конфиденциальность"), false, "the build has no address for it");
  assert.equal(isEnabled("Проверить обновления"), false, "nor for updates");
  assert.deepEqual(readSettings(), {
    schemaVersion: 2,
    firstRunCompleted: true,
    launchMode: "desktop",
    closeAction: "quit",
  });
});

test("a user who chose the browser gets the page there, and the program stays in the tray", async (context) => {
  // Button 1 is the browser and button 0, in the test above, the program's own window.
  const { recorded, readSettings, click } = await start(context, { answers: { [FIRST_RUN]: { button: 1 } } });
  assert.equal(recorded.boxes[0]?.checkbox, undefined, "only installed Windows builds can start with the system");
  assert.equal(recorded.log.at(-1), "browse 127.0.0.1");

  await click("В отдельном приложении");
  assert.equal(recorded.log.at(-1), "open window 127.0.0.1");
  await click("В браузере");
  // Closing the window also fires allWindowsClosed, which in window mode ends the program. The log
  // has no "quit" between the two lines, so the shell must count as being in browser mode by then.
  assert.deepEqual(recorded.log.slice(-2), ["close window", "browse 127.0.0.1"]);
  assert.equal(readSettings().launchMode, "browser");

  // With no window to bring up, another start opens the page in the browser once more.
  recorded.events?.secondInstance();
  assert.equal(recorded.log.at(-1), "browse 127.0.0.1");
  assert.ok(!recorded.log.includes("quit"));
});

test("the close button quits or hides the window, as chosen in the tray", async (context) => {
  // Just one member is stored; launch mode and close action fall back to the window and to
  // quitting.
  const { recorded, server, click } = await start(context, { stored: { firstRunCompleted: true } });
  assert.deepEqual(recorded.boxes, []);
  assert.equal(recorded.window?.closing(), "close");
  await click("Сворачивать в трей");
  assert.equal(recorded.window?.closing(), "hide");

  recorded.events?.secondInstance();
  assert.equal(recorded.log.at(-1), "bring window up");

  // From here the runtime answers a quit with keptOpen instead of quitting.
  recorded.keepsWindow = true;
  await click("Выход");
  // The attempt to quit must be forgotten, or the close button would from now on end the program
  // instead of hiding the window.
  assert.equal(recorded.window?.closing(), "hide", "the user stayed, for something that isn't saved");
  assert.equal(server.listening, true, "and can still save it");

  recorded.keepsWindow = false;
  await click("Выход");
  assert.equal(recorded.window?.closing(), "close", "a program that quits doesn't hide its window");
  assert.equal(server.listening, false);
});

test("closing the last window ends the program in window mode", async (context) => {
  const { recorded } = await start(context, { stored: { firstRunCompleted: true } });
  // The two events are fired by hand, in the order the runtime itself uses, since here it is the
  // user who closes the window and not the shell.
  recorded.window?.closed();
  recorded.events?.allWindowsClosed();
  assert.equal(recorded.log.at(-1), "quit");
});

test("the window stays on the page; other web addresses open in the browser, other schemes nowhere", async (context) => {
  const { recorded, server } = await start(context, { stored: { firstRunCompleted: true } });
  const address = server.address();
  // address() may also give null or a pipe's name, so this narrows the type before the port is
  // used.
  assert.ok(address && typeof address === "object");
  const count = recorded.log.length;
  // True lets the window go to the address itself; a fragment on the page's own origin is still
  // the page.
  assert.equal(recorded.window?.navigating(`http://127.0.0.1:${address.port}/#board`), true);
  // The same host on another port is another origin: the window refuses it and the browser gets
  // it.
  assert.equal(recorded.window?.navigating(`http://127.0.0.1:${address.port + 1}/`), false);
  assert.equal(recorded.window?.navigating("file:///etc/passwd"), false);
  recorded.window?.openingWindow("https://example.org/a");
  recorded.window?.openingWindow("javascript:alert(1)");
  recorded.window?.openingWindow(`http://127.0.0.1:${address.port}/`);
  // Two entries for six addresses: the file and javascript schemes and the page's own address
  // reach no browser.
  assert.deepEqual(recorded.log.slice(count), ["browse 127.0.0.1", "browse example.org"]);
});

test("a choice that can't be stored is not shown as stored", async (context) => {
  const { recorded, settingsFile, click } = await start(context, { stored: { firstRunCompleted: true } });
  context.mock.method(console, "error", () => {});
  // A file in the folder's place makes writing fail on any system, without touching permissions.
  fs.rmSync(path.dirname(settingsFile), { recursive: true });
  fs.writeFileSync(path.dirname(settingsFile), "a file where the folder was");
  const { menu } = recorded;
  await click("В браузере");
  assert.notEqual(recorded.menu, menu, "the menu is built anew, since the system has ticked the item");
  const item = findItem(recorded.menu, "В отдельном приложении");
  // The old choice is still ticked, since the new one didn't reach the disk.
  assert.equal(item.kind === "radio" && item.checked, true);
  assert.ok(!recorded.log.includes("close window"));
});

test("a second start quits at once", async (context) => {
  const { recorded } = await start(context, { locked: false });
  // No line about a server or a box: the lock is asked for before anything else is touched.
  assert.deepEqual(recorded.log, ["identify Tamsel Quillet test.quillet", "quit"]);
});

test("a start on data that another program works with says so and quits", async (context) => {
  const { runtime, recorded } = createRecordingRuntime();
  context.after(() => fs.rmSync(recorded.folder, { recursive: true }));
  const TAMSEL_QUILLET_DATA_DIR = path.join(recorded.folder, "data");
  // Held by this same process, which is enough to make the folder count as taken.
  await lockFolder(TAMSEL_QUILLET_DATA_DIR, "data", {});
  // Reaching the server at all would fail the test, so the lock has to be checked before loading
  // it.
  const loadServer = () => assert.fail("the server would change the data");
  await startShell({ runtime, buildSettings, environment: { TAMSEL_QUILLET_DATA_DIR }, loadServer });
  assert.deepEqual(recorded.log.slice(-2), ["ask Tamsel Quillet уже запущен", "quit"]);
});

test("a failed start says why and quits", async (context) => {
  context.mock.method(console, "error", () => {});
  const { recorded } = await start(context, { failure: new Error("Папка данных недоступна.") });
  assert.deepEqual(recorded.log.slice(-2), ["ask Tamsel Quillet не запустился", "quit"]);
  // The error's own message is what the user reads, so it has to be fit for display.
  assert.equal(recorded.boxes[0]?.detail, "Папка данных недоступна.");
  assert.equal(process.exitCode, 1);
});
