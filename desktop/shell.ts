import { once } from "node:events";
import type { Server } from "node:http";
import path from "node:path";
import { errorMessage } from "../model/coded-error.ts";
import { DATA_FOLDER_ENV, getDataFolder } from "../src/storage/data-folder.ts";
import { describeHolder, lockFolder } from "../src/storage/folder-lock.ts";
import { DEVELOPMENT_FOLDER } from "./application-data.ts";
import type { DesktopRuntime, DesktopWindow, Tray } from "./runtime.ts";
import { type CloseAction, type DesktopSettings, DesktopSettingsStore, type LaunchMode } from "./settings.ts";
import { trayMenu, trayTooltip } from "./tray-menu.ts";
import { createUpdateController, type UpdateController, type UpdateState } from "./updates.ts";

const APP_NAME = "Tamsel Quillet";
const AUTO_START_ARGUMENT = "--autostart";

export interface ShellOptions {
  runtime: DesktopRuntime;
  /** Loads the server's code, which fixes its paths at that moment: never before the data folder is set. */
  loadServer: () => Promise<{ HOST: string; startServer(options: { port: number }): { server: Server } }>;
  buildSettings: { appId: string; licenceUrl: string; privacyUrl: string; updateFeedUrl: string };
  environment?: NodeJS.ProcessEnv;
}

/** The desktop process: one copy runs the local server and shows its page in a window or in the system browser. */
export async function startShell({
  runtime,
  loadServer,
  buildSettings,
  environment = process.env,
}: ShellOptions): Promise<void> {
  const onInstalledWindows = runtime.isPackaged && runtime.platform === "win32";
  const icon = path.join(runtime.applicationFolder, "build", "icon.png");
  let server: Server | null = null;
  let localUrl: string | null = null;
  let mainWindow: DesktopWindow | null = null;
  let tray: Tray | null = null;
  let updates: UpdateController | null = null;
  let settingsStore: DesktopSettingsStore;
  let settings: DesktopSettings;
  let isQuitting = false;

  runtime.identify(APP_NAME, buildSettings.appId);
  if (!runtime.isPackaged) runtime.setUserDataFolder(path.join(runtime.applicationDataFolder, DEVELOPMENT_FOLDER));
  if (!(await runtime.lockSingleInstance())) {
    runtime.quit();
    return;
  }
  runtime.listen({
    secondInstance: reopen,
    activate: reopen,
    allWindowsClosed() {
      if (settings?.launchMode === "desktop" && !isQuitting) runtime.quit();
    },
    beforeQuit() {
      isQuitting = true;
    },
    quitting() {
      updates?.stop();
      if (server?.listening) server.close();
    },
  });
  await runtime.whenReady();
  await runDesktopApplication();

  async function runDesktopApplication(): Promise<void> {
    try {
      runtime.removeApplicationMenu();
      settingsStore = new DesktopSettingsStore(path.join(runtime.userDataFolder(), "desktop-settings.json"));
      settings = settingsStore.read();
      if (!(await startLocalServer())) {
        runtime.quit();
        return;
      }
      await completeFirstRun();
      createTray();
      startAutoUpdates();
      await openQuillet();
    } catch (error) {
      console.error(error);
      process.exitCode = 1;
      await runtime.showMessage({
        type: "error",
        title: "Tamsel Quillet не запустился",
        message: "Не удалось запустить локальное приложение.",
        detail: errorMessage(error) || "Неизвестная ошибка запуска.",
        buttons: ["OK"],
        defaultId: 0,
        cancelId: 0,
      });
      runtime.quit();
    }
  }

  function configureDataFolder(): void {
    if (environment[DATA_FOLDER_ENV]?.trim()) return;
    environment[DATA_FOLDER_ENV] = runtime.isPackaged
      ? path.join(runtime.userDataFolder(), "quillet-data")
      : path.join(runtime.applicationFolder, "data");
  }

  /** False when the data already have a program. */
  async function startLocalServer(): Promise<boolean> {
    const given = environment[DATA_FOLDER_ENV];
    configureDataFolder();
    if (!(await lockDataFolder())) return false;
    const { HOST, startServer } = await loadServer();
    // The server keeps its folder. Programs opened from links would inherit the variable, another copy of this one too.
    if (given === undefined) delete environment[DATA_FOLDER_ENV];
    server = startServer({ port: 0 }).server;
    if (!server.listening) await once(server, "listening");
    const address = server.address();
    if (!address || typeof address !== "object") throw new Error("Локальный сервер не сообщил адрес запуска.");
    localUrl = `http://${HOST}:${address.port}`;
    return true;
  }

  /** Two programs on the same data would overwrite each other's changes. The running one shows its page again. */
  async function lockDataFolder(): Promise<boolean> {
    const dataFolder = getDataFolder(environment);
    const holder = await lockFolder(dataFolder, "data", { secondProgram: reopen });
    if (!holder) return true;
    await runtime.showMessage({
      type: "info",
      title: "Tamsel Quillet уже запущен",
      message: describeHolder(holder, dataFolder),
      detail: "",
      buttons: ["OK"],
      defaultId: 0,
      cancelId: 0,
    });
    return false;
  }

  async function completeFirstRun(): Promise<void> {
    if (settings.firstRunCompleted) return;
    const answer = await runtime.showMessage({
      type: "question",
      title: "Первый запуск Tamsel Quillet",
      message: "Как открывать Tamsel Quillet?",
      detail: "Выбор можно изменить позже через значок Tamsel Quillet рядом с часами.",
      buttons: ["В отдельном приложении", "В браузере"],
      defaultId: 0,
      cancelId: 0,
      ...(onInstalledWindows && { checkbox: { label: "Запускать вместе с Windows", checked: false } }),
    });
    settings = settingsStore.update({
      firstRunCompleted: true,
      launchMode: answer.button === 1 ? "browser" : "desktop",
    });
    setOpenAtLogin(answer.checked);
  }

  async function openQuillet(): Promise<void> {
    if (!localUrl) return;
    if (settings.launchMode === "desktop") {
      createMainWindow(localUrl);
      return;
    }
    mainWindow?.close();
    await runtime.openInBrowser(localUrl);
  }

  /** Where nobody waits for the page to open. */
  function reopen(): void {
    openQuillet().catch((error) => console.error(error));
  }

  function createMainWindow(address: string): void {
    if (mainWindow) {
      mainWindow.bringUp();
      return;
    }
    const window = runtime.createWindow(
      {
        address,
        title: APP_NAME,
        icon,
        width: 1440,
        height: 900,
        minWidth: 1024,
        minHeight: 700,
        backgroundColor: "#0B1230",
      },
      {
        closing: () => (!isQuitting && settings.closeAction === "tray" ? "hide" : "close"),
        keptOpen() {
          isQuitting = false;
        },
        closed() {
          if (mainWindow === window) mainWindow = null;
        },
        navigating(target) {
          if (isLocalUrl(target)) return true;
          openExternalUrl(target);
          return false;
        },
        openingWindow(target) {
          if (!isLocalUrl(target)) openExternalUrl(target);
        },
      },
    );
    mainWindow = window;
  }

  function isLocalUrl(value: string): boolean {
    return localUrl !== null && URL.canParse(value) && new URL(value).origin === localUrl;
  }

  function openExternalUrl(value: string): void {
    if (!URL.canParse(value)) return;
    const address = new URL(value);
    if (address.protocol !== "http:" && address.protocol !== "https:") return;
    runtime.openInBrowser(address.href).catch((error) => console.error(error));
  }

  function createTray(): void {
    tray = runtime.createTray({ icon, size: 24, tooltip: APP_NAME, doubleClicked: reopen });
    rebuildTrayMenu();
  }

  function rebuildTrayMenu(): void {
    if (!tray) return;
    const update: UpdateState = updates?.getState() ?? {
      status: "unsupported",
      availableVersion: null,
      progress: null,
    };
    tray.setTooltip(trayTooltip(APP_NAME, update));
    tray.setMenu(
      trayMenu({
        settings,
        version: runtime.version,
        update,
        updatesSupported: updates?.isSupported() ?? false,
        openAtLogin: getOpenAtLogin(),
        canOpenAtLogin: onInstalledWindows,
        open: reopen,
        changeLaunchMode,
        changeCloseAction,
        changeOpenAtLogin(open) {
          setOpenAtLogin(open);
          rebuildTrayMenu();
        },
        checkForUpdates: () => void updates?.checkForUpdates({ manual: true }),
        downloadUpdate: () => void updates?.downloadAvailable(),
        installUpdate: () => void updates?.installDownloaded(),
        licenceUrl: buildSettings.licenceUrl,
        privacyUrl: buildSettings.privacyUrl,
        openDocument: openExternalUrl,
        openNotices() {
          const folder = runtime.isPackaged ? runtime.resourcesFolder : runtime.applicationFolder;
          runtime
            .openFile(path.join(folder, "legal", "THIRD_PARTY_NOTICES.txt"))
            .catch((error) => console.error(error));
        },
        quit() {
          isQuitting = true;
          runtime.quit();
        },
      }),
    );
  }

  function changeLaunchMode(launchMode: LaunchMode): void {
    if (storeChoice({ launchMode })) reopen();
  }

  function changeCloseAction(closeAction: CloseAction): void {
    storeChoice({ closeAction });
  }

  /** A choice that can't be stored is not taken, and the menu goes back to what holds. */
  function storeChoice(choice: Partial<DesktopSettings>): boolean {
    try {
      settings = settingsStore.update(choice);
      return true;
    } catch (error) {
      console.error("Не удалось сохранить настройки Tamsel Quillet:", error);
      return false;
    } finally {
      rebuildTrayMenu();
    }
  }

  function startAutoUpdates(): void {
    updates = createUpdateController({
      autoUpdater: runtime.autoUpdater,
      dialog: runtime,
      currentVersion: runtime.version,
      // A build without an address for updates has nowhere to ask.
      isPackaged: runtime.isPackaged && buildSettings.updateFeedUrl !== "",
      platform: runtime.platform,
      onStateChange: rebuildTrayMenu,
      beforeInstall() {
        isQuitting = true;
      },
    });
    updates.start();
    rebuildTrayMenu();
  }

  function getOpenAtLogin(): boolean {
    return onInstalledWindows && runtime.opensAtLogin([AUTO_START_ARGUMENT]);
  }

  function setOpenAtLogin(open: boolean): void {
    if (onInstalledWindows) runtime.setOpensAtLogin([AUTO_START_ARGUMENT], open);
  }
}
