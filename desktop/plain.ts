import fs from "node:fs";
import path from "node:path";
import { openWithSystem } from "../src/computer/system-opener.ts";
import { PROJECT_ROOT } from "../src/storage/data-folder.ts";
import { lockFolder } from "../src/storage/folder-lock.ts";
import { findApplicationDataFolder } from "./application-data.ts";
import { openBrowserWindow, openInBrowser } from "./browser-window.ts";
import type { ApplicationEvents, AutoUpdater, DesktopRuntime, DesktopWindow } from "./runtime.ts";
import { meetRunningProgram, nameDataFolder } from "./second-start.ts";

/** A window that is still open by then has a question. Until then npm may repeat what the terminal has said already. */
const WINDOW_CLOSES_WITHIN_MS = 3000;

/**
 * Plain Node.js as the desktop runtime, for `npm start`. It has neither a tray nor message boxes: a question takes the
 * answer that closing its box would give.
 */
export function createPlainRuntime(): DesktopRuntime {
  const applicationDataFolder = findApplicationDataFolder();
  let userDataFolder = applicationDataFolder;
  let events: ApplicationEvents | null = null;
  let window: DesktopWindow | null = null;
  /** Set while the windows close. */
  let quittingSince: number | null = null;

  return {
    isPackaged: false,
    platform: process.platform,
    version: JSON.parse(fs.readFileSync(path.join(PROJECT_ROOT, "package.json"), "utf8")).version,
    applicationFolder: PROJECT_ROOT,
    resourcesFolder: PROJECT_ROOT,
    applicationDataFolder,
    autoUpdater: noUpdates,

    identify: () => {},
    userDataFolder: () => userDataFolder,
    setUserDataFolder(folder) {
      userDataFolder = folder;
    },

    async lockSingleInstance() {
      if (!(await lockFolder(userDataFolder, "settings", { answer: nameDataFolder() }))) return true;
      // With the same data it hears of this start by the lock of its data folder.
      await meetRunningProgram();
      return false;
    },
    listen(application) {
      events = application;
      process.on("SIGINT", stop).on("SIGTERM", stop).on("SIGHUP", stop);
      // A terminal that is closed takes no more output.
      for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
    },
    whenReady: async () => {},
    quit,

    removeApplicationMenu: () => {},
    async showMessage({ type, title, message, detail, buttons, cancelId }) {
      if (type === "error") console.error(`${title}. ${message} ${detail}`);
      else if (buttons.length === 1) console.log(`${title}. ${message} ${detail}`);
      else console.log(`${message} Выбрано без вопроса: «${buttons[cancelId]}».`);
      return { button: cancelId, checked: false };
    },
    createWindow(options, windowEvents) {
      window = openBrowserWindow(options, path.join(userDataFolder, "window"), {
        ...windowEvents,
        keptOpen() {
          quittingSince = null;
          windowEvents.keptOpen();
        },
        closed() {
          // A hidden window is one whose browser has ended and that can be brought up again.
          if (windowEvents.closing() === "hide") return;
          window = null;
          windowEvents.closed();
          events?.allWindowsClosed();
          if (quittingSince) end();
        },
      });
      return window;
    },
    createTray() {
      console.log("Значка рядом с часами нет: выйти из программы можно по Ctrl+C.");
      return { setMenu: () => {}, setTooltip: () => {} };
    },

    openInBrowser,
    openFile: openWithSystem,
    opensAtLogin: () => false,
    setOpensAtLogin: () => {},
  };

  /** The window may have a question first. Who asks again while it stands gets no more questions. */
  function stop(): void {
    if (!quittingSince) quit();
    else if (Date.now() - quittingSince > WINDOW_CLOSES_WITHIN_MS) end();
  }

  function quit(): void {
    quittingSince = Date.now();
    events?.beforeQuit();
    if (!window) end();
    window.close();
    setTimeout(() => {
      if (!quittingSince) return;
      console.log("Окно ещё открыто: возможно, в нём осталось несохранённое. Ctrl+C ещё раз закроет его без вопроса.");
    }, WINDOW_CLOSES_WITHIN_MS).unref();
  }

  function end(): never {
    events?.quitting();
    process.exit();
  }
}

/** Only installed builds update themselves. */
const noUpdates: AutoUpdater = {
  leaveDecisionsToUser: () => {},
  listen: () => () => {},
  check: () => Promise.reject(new Error("no updater")),
  download: () => Promise.reject(new Error("no updater")),
  quitAndInstall: () => {},
};
