import fs from "node:fs";
import {
  app,
  BrowserWindow,
  dialog,
  Menu,
  type MenuItemConstructorOptions,
  nativeImage,
  Tray as SystemTray,
  shell,
} from "electron";
import electronUpdater from "electron-updater";
import type {
  AutoUpdater,
  DesktopRuntime,
  DesktopWindow,
  MenuItem,
  Tray,
  TrayOptions,
  WindowEvents,
  WindowOptions,
} from "./runtime.ts";

/** The user wants the downloaded update, once every window has closed. */
let isInstalling = false;

/** The runtime of installed builds and of `npm run desktop`. */
export function createElectronRuntime(): DesktopRuntime {
  return {
    isPackaged: app.isPackaged,
    platform: process.platform,
    version: app.getVersion(),
    applicationFolder: app.getAppPath(),
    resourcesFolder: process.resourcesPath,
    applicationDataFolder: app.getPath("appData"),
    autoUpdater: createAutoUpdater(),

    identify(name, id) {
      app.setName(name);
      app.setAppUserModelId(id);
    },
    userDataFolder: () => app.getPath("userData"),
    setUserDataFolder(folder) {
      // A folder that is not there is refused.
      fs.mkdirSync(folder, { recursive: true });
      app.setPath("userData", folder);
    },

    lockSingleInstance: async () => app.requestSingleInstanceLock(),
    listen(events) {
      app.on("second-instance", () => events.secondInstance());
      app.on("activate", () => events.activate());
      app.on("window-all-closed", () => events.allWindowsClosed());
      app.on("before-quit", () => events.beforeQuit());
      app.on("will-quit", (event) => {
        if (isInstalling) {
          isInstalling = false;
          event.preventDefault();
          electronUpdater.autoUpdater.quitAndInstall(false, true);
        } else events.quitting();
      });
    },
    whenReady: () => app.whenReady(),
    quit: () => app.quit(),

    removeApplicationMenu: () => Menu.setApplicationMenu(null),
    async showMessage({ checkbox, ...box }) {
      const answer = await dialog.showMessageBox({
        ...box,
        noLink: true,
        ...(checkbox && { checkboxLabel: checkbox.label, checkboxChecked: checkbox.checked }),
      });
      return { button: answer.response, checked: answer.checkboxChecked };
    },
    createWindow,
    createTray,

    openInBrowser: (address) => shell.openExternal(address),
    async openFile(file) {
      const failure = await shell.openPath(file);
      if (failure) throw new Error(failure);
    },

    opensAtLogin(programArguments) {
      const item = app.getLoginItemSettings({ path: process.execPath, args: programArguments });
      // The second one is false when the user has disabled the item in the system's own settings.
      return item.openAtLogin && item.executableWillLaunchAtLogin;
    },
    setOpensAtLogin(programArguments, open) {
      app.setLoginItemSettings({ path: process.execPath, args: programArguments, openAtLogin: open, enabled: open });
    },
  };
}

function createWindow({ address, ...options }: WindowOptions, events: WindowEvents): DesktopWindow {
  const window = new BrowserWindow({
    ...options,
    show: false,
    autoHideMenuBar: true,
    webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false, webSecurity: true },
  });
  let mustClose = false;
  window.once("ready-to-show", () => window.show());
  window.on("close", (event) => {
    if (mustClose || events.closing() === "close") return;
    event.preventDefault();
    window.hide();
  });
  window.on("closed", () => events.closed());
  window.webContents.on("will-prevent-unload", (event) => {
    if (mayLeave(window)) {
      event.preventDefault();
      return;
    }
    mustClose = false;
    isInstalling = false;
    events.keptOpen();
  });
  window.webContents.on("will-navigate", (event) => {
    if (!events.navigating(event.url)) event.preventDefault();
  });
  window.webContents.setWindowOpenHandler(({ url }) => {
    events.openingWindow(url);
    return { action: "deny" };
  });
  window.loadURL(address).catch((error) => console.error(error));
  return {
    bringUp: () => bringUp(window),
    close() {
      mustClose = true;
      window.close();
    },
  };
}

function bringUp(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** Electron keeps a page that holds something unsaved, but doesn't ask as a browser does. */
function mayLeave(window: BrowserWindow): boolean {
  // A question that stands unseen would keep the program from ending.
  bringUp(window);
  const answer = dialog.showMessageBoxSync(window, {
    type: "question",
    title: "Tamsel Quillet",
    message: "Введённое ещё не сохранено.",
    detail: "Если закрыть страницу сейчас, оно пропадёт.",
    buttons: ["Закрыть без сохранения", "Вернуться"],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  });
  return answer === 0;
}

function createTray({ icon, size, tooltip, doubleClicked }: TrayOptions): Tray {
  const tray = new SystemTray(nativeImage.createFromPath(icon).resize({ width: size, height: size }));
  tray.setToolTip(tooltip);
  tray.on("double-click", doubleClicked);
  return {
    setMenu(items) {
      if (!tray.isDestroyed()) tray.setContextMenu(Menu.buildFromTemplate(items.map(menuItem)));
    },
    setTooltip(text) {
      if (!tray.isDestroyed()) tray.setToolTip(text);
    },
  };
}

function menuItem(item: MenuItem): MenuItemConstructorOptions {
  switch (item.kind) {
    case "separator":
      return { type: "separator" };
    case "submenu":
      return { label: item.label, submenu: item.items.map(menuItem) };
    case "command":
      return { label: item.label, enabled: item.enabled ?? true, click: () => item.click?.() };
    case "radio":
      return { type: "radio", label: item.label, checked: item.checked, click: () => item.click() };
    case "checkbox":
      return {
        type: "checkbox",
        label: item.label,
        checked: item.checked,
        enabled: item.enabled,
        click: (clicked) => item.click(clicked.checked),
      };
  }
}

function createAutoUpdater(): AutoUpdater {
  // Reading `autoUpdater` makes the platform's updater, so it waits until somebody asks for it.
  const updater = () => electronUpdater.autoUpdater;
  return {
    leaveDecisionsToUser() {
      updater().autoDownload = false;
      updater().autoInstallOnAppQuit = false;
      updater().allowPrerelease = false;
    },
    listen(events) {
      const subscriptions = [
        ["checking-for-update", events.checking],
        ["update-available", events.available],
        ["update-not-available", events.notAvailable],
        ["download-progress", events.progress],
        ["update-downloaded", events.downloaded],
        ["error", events.failed],
      ] as const;
      for (const [name, listener] of subscriptions) updater().on(name, listener as () => void);
      return () => {
        for (const [name, listener] of subscriptions) updater().off(name, listener as () => void);
      };
    },
    check: () => updater().checkForUpdates(),
    download: () => updater().downloadUpdate(),
    quitAndInstall() {
      // The installer ends the program by force when it is still there a moment later, whatever its window holds.
      isInstalling = true;
      app.quit();
    },
  };
}
