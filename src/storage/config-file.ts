import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson } from "../../model/json.ts";
import { parseJsonText } from "./atomic-json.ts";
import { normalizeAndValidateCompleteConfig } from "./complete-config.ts";
import { readAgain, type StoredText } from "./stored-text.ts";

export interface ConfigFile {
  stored: StoredText;
  /** What the text holds; undefined when it is blank. Nobody may change it. */
  value: unknown;
  /** The same, once it was checked. */
  config?: DashboardConfig;
}

/** To decode and parse a long text takes longer than to write it, so the last one keeps what is known of it. */
let known: ConfigFile | null = null;

/** Reads the file at every call; null when it does not exist. */
export function readConfigFile(configPath: string): ConfigFile | null {
  const stored = readAgain(configPath, known?.stored);
  if (stored === null || stored === known?.stored) return stored && known;
  const value = stored.text.trim() === "" ? undefined : parseJsonText(stored.text, "config.json");
  known = { stored, value };
  return known;
}

/** The complete document of a text that isn't blank, or its first fault. */
export function getCheckedConfig(file: ConfigFile): DashboardConfig {
  file.config ??= normalizeAndValidateCompleteConfig(file.value);
  return file.config;
}

/** Takes note of a complete document that was written. */
export function rememberConfig(stored: StoredText, written: DashboardConfig): void {
  const config = cloneJson(written);
  known = { stored, value: config, config };
}
