import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type {
  ApplicationEvents,
  DesktopRuntime,
  MenuItem,
  MessageBox,
  UpdaterEvents,
  WindowEvents,
} from "../../desktop/runtime.ts";

export interface RecordingOptions {
  isPackaged?: boolean;
  platform?: NodeJS.Platform;
  locked?: boolean;
  /** Answers by the box's title; a box without one is closed. */
  answers?: Record<string, { button: number; checked?: boolean }>;
}

/** A desktop runtime that does nothing but write down what the shell asked of it, and lets a test act as the user. */
export function createRecordingRuntime(options: RecordingOptions = {}) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-desktop-"));
  const log: string[] = [];
  const boxes: MessageBox[] = [];
  const recorded = {
    folder,
    log,
    boxes,
    menu: [] as MenuItem[],
    tooltip: "",
    events: null as ApplicationEvents | null,
    window: null as WindowEvents | null,
    updater: null as UpdaterEvents | null,
    opensAtLogin: false,
    /** The user answers that what is typed in the window must not be lost. */
    keepsWindow: false,
    /** What the updater's next request fails with. */
    updaterFailure: null as Error | null,
  };
  let userDataFolder = path.join(folder, "installed");
  // Logs before it fails, so a refused request still shows in the log. The failure is read at the
  // time of the call, so a test can set or clear it between two requests.
  const updaterRequest = (name: string) => async () => {
    log.push(name);
    if (recorded.updaterFailure) throw recorded.updaterFailure;
  };
  const runtime: DesktopRuntime = {
    isPackaged: options.isPackaged ?? false,
    platform: options.platform ?? "win32",
    version: "1.1.3",
    applicationFolder: path.join(folder, "app"),
    resourcesFolder: path.join(folder, "resources"),
    applicationDataFolder: folder,
    autoUpdater: {
      leaveDecisionsToUser: () => {},
      listen(events) {
        recorded.updater = events;
        // Stopping the subscription puts null back, which lets a test see that the listener was
        // removed.
        return () => {
          recorded.updater = null;
        };
      },
      check: updaterRequest("check for updates"),
      download: updaterRequest("download update"),
      quitAndInstall: () => log.push("install update"),
    },
    identify: (name, id) => log.push(`identify ${name} ${id}`),
    userDataFolder: () => userDataFolder,
    setUserDataFolder(chosen) {
      userDataFolder = chosen;
    },
    // Without the option the program counts as the first one running.
    lockSingleInstance: async () => options.locked ?? true,
    listen(events) {
      recorded.events = events;
    },
    whenReady: async () => {},
    quit() {
      log.push("quit");
      // Quitting has two stages: beforeQuit is announced first, then either quitting follows or,
      // when the user holds on to the window, keptOpen calls it off.
      recorded.events?.beforeQuit();
      if (!recorded.keepsWindow) recorded.events?.quitting();
      else recorded.window?.keptOpen();
    },
    removeApplicationMenu: () => log.push("remove menu"),
    async showMessage(box) {
      boxes.push(box);
      log.push(`ask ${box.title}`);
      // An unanswered box gives its cancelId, as if the user had closed it.
      const answer = options.answers?.[box.title];
      return { button: answer?.button ?? box.cancelId, checked: answer?.checked ?? false };
    },
    createWindow(window, events) {
      // Only the host is logged, since the port differs from run to run.
      log.push(`open window ${new URL(window.address).hostname}`);
      recorded.window = events;
      return {
        bringUp: () => log.push("bring window up"),
        close() {
          log.push("close window");
          // Cleared before the handlers run, so they already find no window. Both handlers are
          // called before close returns.
          recorded.window = null;
          events.closed();
          recorded.events?.allWindowsClosed();
        },
      };
    },
    createTray(tray) {
      log.push("create tray");
      recorded.tooltip = tray.tooltip;
      return {
        setMenu(items) {
          // The list is replaced, not changed, so a test can tell a rebuilt menu by identity.
          recorded.menu = items;
        },
        setTooltip(text) {
          recorded.tooltip = text;
        },
      };
    },
    // The void drops the new length that push returns, so the promise gives undefined.
    openInBrowser: async (address) => void log.push(`browse ${new URL(address).hostname}`),
    // Logged relative to the folder and with forward slashes, so the line is the same on Windows.
    openFile: async (file) => void log.push(`open ${path.relative(folder, file).replaceAll("\\", "/")}`),
    opensAtLogin: () => recorded.opensAtLogin,
    setOpensAtLogin(_arguments, open) {
      recorded.opensAtLogin = open;
    },
  };
  return { runtime, recorded };
}

/** The menu's item with that label, submenus included. */
export function findItem(menu: MenuItem[], label: string): Exclude<MenuItem, { kind: "separator" | "submenu" }> {
  // Opens submenus one level deep; a submenu inside another is passed over.
  const items = menu.flatMap((item) => (item.kind === "submenu" ? item.items : [item]));
  for (const item of items) {
    if (item.kind !== "separator" && item.kind !== "submenu" && item.label === label) return item;
  }
  // Throwing makes a lookup an assertion of its own, and the labels found make the failure
  // readable.
  throw new Error(`The menu has no "${label}", only: ${items.map((item) => ("label" in item ? item.label : "—"))}`);
}
