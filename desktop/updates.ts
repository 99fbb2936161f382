import type { AutoUpdater, MessageAnswer, MessageBox, UpdateInfo } from "./runtime.ts";

const INITIAL_UPDATE_CHECK_DELAY_MS = 15_000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;

export type UpdateStatus = "unsupported" | "idle" | "checking" | "available" | "downloading" | "downloaded" | "error";

export interface UpdateState {
  status: UpdateStatus;
  availableVersion: string | null;
  /** Whole percent. */
  progress: number | null;
}

export interface UpdateControllerOptions {
  autoUpdater: AutoUpdater;
  dialog: { showMessage(box: MessageBox): Promise<MessageAnswer> };
  currentVersion: string;
  isPackaged: boolean;
  platform?: NodeJS.Platform;
  logger?: Pick<Console, "error">;
  onStateChange?: (state: UpdateState) => void;
  /** Called just before the program quits to install. */
  beforeInstall?: () => void;
  timers?: Timers;
}

export interface Timers {
  once(action: () => void, milliseconds: number): () => void;
  repeat(action: () => void, milliseconds: number): () => void;
}

export type UpdateController = ReturnType<typeof createUpdateController>;

/** Checks for updates now and then, and asks the user before every download and every installation. */
export function createUpdateController({
  autoUpdater,
  dialog,
  currentVersion,
  isPackaged,
  platform = process.platform,
  logger = console,
  onStateChange = () => {},
  beforeInstall = () => {},
  timers = backgroundTimers,
}: UpdateControllerOptions) {
  const supported = isPackaged && platform === "win32";
  const state: UpdateState = { status: supported ? "idle" : "unsupported", availableVersion: null, progress: null };
  const deferredVersions = new Set<string>();
  let undoStart: (() => void)[] | null = null;
  let manualCheckRequested = false;
  let reportDownloadError = false;
  let downloadQuestionOpen = false;
  let installQuestionOpen = false;

  return { checkForUpdates, downloadAvailable, getState, installDownloaded, isSupported, start, stop };

  function getState(): UpdateState {
    return { ...state };
  }

  function isSupported(): boolean {
    return supported;
  }

  function start(): boolean {
    if (!supported || undoStart) return supported;
    autoUpdater.leaveDecisionsToUser();
    const check = () => void checkForUpdates();
    undoStart = [
      autoUpdater.listen({
        checking: () => change({ status: "checking", progress: null }),
        available: (update) => void offerAvailableUpdate(update),
        notAvailable,
        progress: ({ percent }) => change({ status: "downloading", progress: wholePercent(percent) }),
        downloaded: (update) => void offerDownloadedUpdate(update),
        failed: (error) => void showError(error),
      }),
      timers.once(check, INITIAL_UPDATE_CHECK_DELAY_MS),
      timers.repeat(check, UPDATE_CHECK_INTERVAL_MS),
    ];
    return true;
  }

  function stop(): void {
    for (const undo of undoStart ?? []) undo();
    undoStart = null;
  }

  async function checkForUpdates({ manual = false } = {}): Promise<boolean> {
    if (!supported) return false;
    if (state.status === "downloaded") {
      if (manual) await offerDownloadedUpdate({ version: state.availableVersion });
      return true;
    }
    if (state.status === "checking" || state.status === "downloading") return false;
    manualCheckRequested = manual;
    change({ status: "checking", progress: null });
    return request(() => autoUpdater.check());
  }

  async function downloadAvailable(): Promise<boolean> {
    if (!supported || state.status !== "available") return false;
    reportDownloadError = true;
    change({ status: "downloading", progress: 0 });
    return request(() => autoUpdater.download());
  }

  function installDownloaded(): boolean {
    if (!supported || state.status !== "downloaded") return false;
    beforeInstall();
    autoUpdater.quitAndInstall();
    return true;
  }

  /** The updater may report one failure twice, as an event and as this rejection; the first one has set "error". */
  async function request(action: () => Promise<unknown>): Promise<boolean> {
    try {
      await action();
      return true;
    } catch (error) {
      if (getState().status !== "error") await showError(error);
      return false;
    }
  }

  async function offerAvailableUpdate(update: UpdateInfo): Promise<void> {
    const version = normalizeVersion(update?.version);
    const manual = manualCheckRequested;
    manualCheckRequested = false;
    change({ status: "available", availableVersion: version, progress: null });
    if (downloadQuestionOpen || (!manual && version !== null && deferredVersions.has(version))) return;
    downloadQuestionOpen = true;
    const accepted = await ask({
      title: "Доступно обновление Tamsel Quillet",
      message: version ? `Доступна версия ${version}` : "Доступна новая версия",
      detail: `Сейчас установлена версия ${currentVersion}. Скачать обновление?`,
      buttons: ["Скачать обновление", "Напомнить позже"],
    }).finally(() => {
      downloadQuestionOpen = false;
    });
    if (accepted) await downloadAvailable();
    else if (version) deferredVersions.add(version);
  }

  async function offerDownloadedUpdate(update: UpdateInfo): Promise<void> {
    const version = normalizeVersion(update?.version) ?? state.availableVersion;
    reportDownloadError = false;
    change({ status: "downloaded", availableVersion: version, progress: 100 });
    if (installQuestionOpen) return;
    installQuestionOpen = true;
    const accepted = await ask({
      title: "Обновление готово",
      message: version ? `Версия ${version} готова к установке` : "Обновление готово к установке",
      detail: "Для установки Tamsel Quillet закроется и запустится снова. Пользовательские данные останутся на месте.",
      buttons: ["Установить и перезапустить", "Позже"],
    }).finally(() => {
      installQuestionOpen = false;
    });
    if (accepted) installDownloaded();
  }

  function notAvailable(): void {
    const manual = manualCheckRequested;
    manualCheckRequested = false;
    change({ status: "idle", availableVersion: null, progress: null });
    if (!manual) return;
    void ask({
      title: "Обновлений нет",
      message: "У вас установлена актуальная версия Tamsel Quillet.",
      detail: `Текущая версия: ${currentVersion}`,
      buttons: ["Понятно"],
    });
  }

  async function showError(error: unknown): Promise<void> {
    const report = manualCheckRequested || reportDownloadError;
    manualCheckRequested = false;
    reportDownloadError = false;
    change({ status: "error", progress: null });
    logger.error("Tamsel Quillet update error:", error);
    if (!report) return;
    await ask({
      type: "error",
      title: "Не удалось проверить обновление",
      message: "Tamsel Quillet не смог получить обновление.",
      detail: "Проверьте подключение к интернету и повторите попытку через меню значка рядом с часами.",
      buttons: ["Понятно"],
    });
  }

  /** Whether the first button was chosen; closing the box is the last one. */
  async function ask(box: Pick<MessageBox, "title" | "message" | "detail" | "buttons"> & { type?: "error" }) {
    const answer = await dialog.showMessage({ type: "info", defaultId: 0, cancelId: box.buttons.length - 1, ...box });
    return answer.button === 0;
  }

  function change(patch: Partial<UpdateState>): void {
    Object.assign(state, patch);
    onStateChange(getState());
  }
}

function normalizeVersion(value: unknown): string | null {
  return typeof value === "string" ? value.trim() || null : null;
}

function wholePercent(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : null;
}

/** Timers that don't keep the process alive. */
const backgroundTimers: Timers = {
  once(action, milliseconds) {
    const timer = setTimeout(action, milliseconds).unref();
    return () => clearTimeout(timer);
  },
  repeat(action, milliseconds) {
    const timer = setInterval(action, milliseconds).unref();
    return () => clearInterval(timer);
  },
};
