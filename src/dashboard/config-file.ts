import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson } from "../../model/json.ts";
import { parseJsonText } from "../storage/atomic-json.ts";
import { readAgain, type StoredText } from "../storage/stored-text.ts";
import { normalizeAndValidateCompleteConfig } from "./complete-config.ts";

export interface ConfigFile {
  stored: StoredText;
  /** The document, once it was checked. */
  config?: DashboardConfig;
}

/** The last text that was read or written: to decode, parse and check a long one takes longer than to write it. */
let known: ConfigFile | null = null;

/** Reads the file at every call; null when it does not exist. */
export function readConfigFile(configPath: string): ConfigFile | null {
  const stored = readAgain(configPath, known?.stored);
  if (!stored) return null;
  if (stored !== known?.stored) known = { stored };
  return known;
}

export function isBlank({ stored, config }: ConfigFile): boolean {
  return !config && stored.text.trim() === "";
}

export function assertJson({ stored, config }: ConfigFile): void {
  if (!config) parseJsonText(stored.text, "config.json");
}

/** The complete document, or the first fault of the text. Everybody gets the same object, so nobody may change it. */
export function getCheckedConfig(file: ConfigFile): DashboardConfig {
  file.config ??= normalizeAndValidateCompleteConfig(parseJsonText(file.stored.text, "config.json"));
  return file.config;
}

/** Takes note of a document that was written, as it will be read: a link whose name was blank gets one then. */
export function rememberConfig(stored: StoredText, written: DashboardConfig): void {
  known = { stored, config: normalizeAndValidateCompleteConfig(cloneJson(written)) };
}
