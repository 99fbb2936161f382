import fs from "node:fs";
import path from "node:path";
import { openWithSystem } from "../src/computer/system-opener.ts";
import { PROJECT_ROOT } from "../src/storage/data-folder.ts";
import { lockFolder } from "../src/storage/folder-lock.ts";
import { findApplicationDataFolder } from "./application-data.ts";
import { openBrowserWindow, openInBrowser } from "./browser-window.ts";
import type { ApplicationEvents, AutoUpdater, DesktopRuntime, DesktopWindow } from "./runtime.ts";
import { meetRunningProgram, nameDataFolder } from "./second-start.ts";

/**
 * Plain Node.js as the desktop runtime, for `npm start`. It has neither a tray nor message boxes: a question takes the
 * answer that closing its box would give.
 */
export function createPlainRuntime(): DesktopRuntime {
  const applicationDataFolder = findApplicationDataFolder();
  let userDataFolder = applicationDataFolder;
  let events: ApplicationEvents | null = null;
  let window: DesktopWindow | null = null;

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
      for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);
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
      const forget = () => {
        window = null;
        windowEvents.closed();
        events?.allWindowsClosed();
      };
      const opened = openBrowserWindow(options, path.join(userDataFolder, "window"), {
        ...windowEvents,
        closed() {
          // A hidden window is one whose browser has ended and that can be brought up again.
          if (windowEvents.closing() === "close") forget();
        },
      });
      window = opened;
      return {
        bringUp: opened.bringUp,
        close() {
          opened.close();
          forget();
        },
      };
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

  function quit(): void {
    events?.beforeQuit();
    events?.quitting();
    window?.close();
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
