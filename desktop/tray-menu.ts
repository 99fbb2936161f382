import type { MenuItem } from "./runtime.ts";
import type { CloseAction, DesktopSettings, LaunchMode } from "./settings.ts";
import type { UpdateState } from "./updates.ts";

export interface TrayMenuOptions {
  settings: DesktopSettings;
  version: string;
  update: UpdateState;
  updatesSupported: boolean;
  openAtLogin: boolean;
  canOpenAtLogin: boolean;
  open(): void;
  changeLaunchMode(mode: LaunchMode): void;
  changeCloseAction(action: CloseAction): void;
  changeOpenAtLogin(open: boolean): void;
  checkForUpdates(): void;
  downloadUpdate(): void;
  installUpdate(): void;
  /** Empty where the build has none. */
  licenceUrl: string;
  privacyUrl: string;
  openDocument(address: string): void;
  openNotices(): void;
  quit(): void;
}

export function trayMenu(options: TrayMenuOptions): MenuItem[] {
  const { settings } = options;
  const launchMode = (label: string, mode: LaunchMode): MenuItem => ({
    kind: "radio",
    label,
    checked: settings.launchMode === mode,
    click: () => options.changeLaunchMode(mode),
  });
  const closeAction = (label: string, action: CloseAction): MenuItem => ({
    kind: "radio",
    label,
    checked: settings.closeAction === action,
    click: () => options.changeCloseAction(action),
  });
  const webDocument = (label: string, address: string): MenuItem => ({
    kind: "command",
    label,
    enabled: address !== "",
    click: () => options.openDocument(address),
  });
  return [
    { kind: "command", label: "Открыть Tamsel Quillet", click: options.open },
    { kind: "separator" },
    {
      kind: "submenu",
      label: "Способ запуска",
      items: [launchMode("В отдельном приложении", "desktop"), launchMode("В браузере", "browser")],
    },
    {
      kind: "checkbox",
      label: "Запускать вместе с Windows",
      checked: options.openAtLogin,
      enabled: options.canOpenAtLogin,
      click: options.changeOpenAtLogin,
    },
    {
      kind: "submenu",
      label: "Действие при нажатии крестика",
      items: [closeAction("Закрывать приложение", "quit"), closeAction("Сворачивать в трей", "tray")],
    },
    { kind: "separator" },
    { kind: "command", label: `Версия ${options.version}`, enabled: false },
    updateItem(options),
    webDocument("Лицензионное соглашение", options.licenceUrl),
    webDocument("Конфиденциальность", options.privacyUrl),
    { kind: "command", label: "Лицензии сторонних компонентов", click: options.openNotices },
    { kind: "separator" },
    { kind: "command", label: "Выход", click: options.quit },
  ];
}

export function trayTooltip(appName: string, { status, progress }: UpdateState): string {
  return status === "downloading" && progress !== null ? `${appName} — обновление ${progress}%` : appName;
}

function updateItem(options: TrayMenuOptions): MenuItem {
  const { status, availableVersion, progress } = options.update;
  const version = availableVersion ? ` ${availableVersion}` : "";
  switch (status) {
    case "checking":
      return { kind: "command", label: "Проверка обновлений…", enabled: false };
    case "downloading": {
      const label = progress === null ? "Скачивание обновления…" : `Скачивание обновления: ${progress}%`;
      return { kind: "command", label, enabled: false };
    }
    case "available":
      return { kind: "command", label: `Скачать обновление${version}`, click: options.downloadUpdate };
    case "downloaded":
      return { kind: "command", label: `Установить обновление${version}`, click: options.installUpdate };
    default:
      return {
        kind: "command",
        label: "Проверить обновления",
        enabled: options.updatesSupported,
        click: options.checkForUpdates,
      };
  }
}
