/** What the shell expects of the desktop runtime that it runs on, and nothing more. */
export interface DesktopRuntime {
  /** Whether this is an installed build. */
  readonly isPackaged: boolean;
  readonly platform: NodeJS.Platform;
  readonly version: string;
  /** Holds "build" and, when not installed, "legal" and "data". */
  readonly applicationFolder: string;
  /** Holds "legal" in an installed build. */
  readonly resourcesFolder: string;
  /** The system's folder for the data of this user's applications. */
  readonly applicationDataFolder: string;
  readonly autoUpdater: AutoUpdater;

  identify(name: string, id: string): void;
  userDataFolder(): string;
  setUserDataFolder(folder: string): void;

  /** False when another copy runs. */
  lockSingleInstance(): Promise<boolean>;
  /** Subscribes to the life of the application; called once, before it is ready. */
  listen(events: ApplicationEvents): void;
  whenReady(): Promise<void>;
  /** Calls `beforeQuit`, closes every window and, unless the user keeps one open, ends the process after `quitting`. */
  quit(): void;

  removeApplicationMenu(): void;
  showMessage(box: MessageBox): Promise<MessageAnswer>;
  createWindow(options: WindowOptions, events: WindowEvents): DesktopWindow;
  createTray(options: TrayOptions): Tray;

  openInBrowser(address: string): Promise<void>;
  openFile(file: string): Promise<void>;

  opensAtLogin(programArguments: string[]): boolean;
  setOpensAtLogin(programArguments: string[], open: boolean): void;
}

export interface ApplicationEvents {
  secondInstance(): void;
  activate(): void;
  allWindowsClosed(): void;
  /** The windows are about to be closed. */
  beforeQuit(): void;
  /** Nothing can keep the program any more. */
  quitting(): void;
}

export interface MessageBox {
  type: "question" | "info" | "error";
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  /** The answer when the box is closed without one. */
  cancelId: number;
  checkbox?: { label: string; checked: boolean };
}

export interface MessageAnswer {
  button: number;
  checked: boolean;
}

export interface WindowOptions {
  address: string;
  title: string;
  icon: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  backgroundColor: string;
}

export interface WindowEvents {
  /** Decides what the close button does. */
  closing(): "close" | "hide";
  /** The user keeps the window open, and with it the program, for something typed that isn't saved. */
  keptOpen(): void;
  closed(): void;
  /** Whether the window itself may go to that address. */
  navigating(address: string): boolean;
  /** The page asked for another window; none ever opens. */
  openingWindow(address: string): void;
}

export interface DesktopWindow {
  /** Restores, shows and focuses the window. */
  bringUp(): void;
  /** Closes it without asking `closing`. */
  close(): void;
}

export interface TrayOptions {
  icon: string;
  /** Width and height in pixels. */
  size: number;
  tooltip: string;
  doubleClicked(): void;
}

export interface Tray {
  setMenu(items: MenuItem[]): void;
  setTooltip(text: string): void;
}

export type MenuItem =
  | { kind: "separator" }
  | { kind: "command"; label: string; enabled?: boolean; click?: () => void }
  | { kind: "radio"; label: string; checked: boolean; click: () => void }
  | { kind: "checkbox"; label: string; checked: boolean; enabled: boolean; click: (checked: boolean) => void }
  | { kind: "submenu"; label: string; items: MenuItem[] };

export interface UpdaterEvents {
  checking(): void;
  available(update: UpdateInfo): void;
  notAvailable(): void;
  progress(download: { percent?: unknown }): void;
  downloaded(update: UpdateInfo): void;
  failed(error: unknown): void;
}

export interface UpdateInfo {
  version?: unknown;
}

export interface AutoUpdater {
  /** Neither downloads nor installs by itself, and offers no pre-releases. */
  leaveDecisionsToUser(): void;
  /** Returns what ends the subscription. */
  listen(events: UpdaterEvents): () => void;
  check(): Promise<unknown>;
  download(): Promise<unknown>;
  /** Quits like `quit`, installs with a visible installer and starts the program again. */
  quitAndInstall(): void;
}
