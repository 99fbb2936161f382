import fs from "node:fs";
import path from "node:path";
import { isPlainObject } from "../model/json.ts";

const SETTINGS_SCHEMA_VERSION = 2;
const LAUNCH_MODES = ["desktop", "browser"] as const;
const CLOSE_ACTIONS = ["quit", "tray"] as const;

export type LaunchMode = (typeof LAUNCH_MODES)[number];
export type CloseAction = (typeof CLOSE_ACTIONS)[number];

export interface DesktopSettings {
  schemaVersion: number;
  firstRunCompleted: boolean;
  launchMode: LaunchMode;
  closeAction: CloseAction;
}

export const DEFAULT_DESKTOP_SETTINGS: Readonly<DesktopSettings> = {
  schemaVersion: SETTINGS_SCHEMA_VERSION,
  firstRunCompleted: false,
  launchMode: "desktop",
  closeAction: "quit",
};

/** The shell's own choices, in one small file apart from the data folder. What can't be read falls back to its default. */
export class DesktopSettingsStore {
  private readonly file: string;

  constructor(file: string) {
    if (!path.isAbsolute(file)) throw new TypeError("Desktop settings path должен быть абсолютным.");
    this.file = file;
  }

  read(): DesktopSettings {
    try {
      return normalizeSettings(JSON.parse(fs.readFileSync(this.file, "utf8")));
    } catch {
      return { ...DEFAULT_DESKTOP_SETTINGS };
    }
  }

  write(value: unknown): DesktopSettings {
    const settings = normalizeSettings(value);
    const temporary = `${this.file}.tmp-${process.pid}-${Date.now()}`;
    fs.mkdirSync(path.dirname(this.file), { recursive: true });
    try {
      fs.writeFileSync(temporary, `${JSON.stringify(settings, null, 2)}\n`);
      fs.renameSync(temporary, this.file);
    } finally {
      fs.rmSync(temporary, { force: true });
    }
    return settings;
  }

  update(patch: unknown): DesktopSettings {
    return this.write({ ...this.read(), ...(isPlainObject(patch) ? patch : {}) });
  }
}

function normalizeSettings(value: unknown): DesktopSettings {
  const stored = isPlainObject(value) ? value : {};
  return {
    schemaVersion: SETTINGS_SCHEMA_VERSION,
    firstRunCompleted: stored.firstRunCompleted === true,
    launchMode: LAUNCH_MODES.find((mode) => mode === stored.launchMode) ?? DEFAULT_DESKTOP_SETTINGS.launchMode,
    closeAction: CLOSE_ACTIONS.find((action) => action === stored.closeAction) ?? DEFAULT_DESKTOP_SETTINGS.closeAction,
  };
}
