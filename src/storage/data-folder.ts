import fs from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { CodedError } from "../../model/coded-error.ts";

export const DATA_FOLDER_ENV = "TAMSEL_QUILLET_DATA_DIR";
const LEGACY_CONFIG_ENV = "TAMSEL_QUILLET_LEGACY_CONFIG_PATH";

/** The application folder. The same rule finds it from the sources, from `dist/` and from an installed build. */
export const PROJECT_ROOT = findApplicationFolder(path.dirname(fileURLToPath(import.meta.url)));
export const PROJECT_DATA_FOLDER = path.join(PROJECT_ROOT, "data");

/** Where the data lie. Modules ask once, when they load, so the variable must be set before that. */
export function getDataFolder(environment: NodeJS.ProcessEnv = process.env): string {
  return resolveAbsoluteFolder(environment[DATA_FOLDER_ENV]) ?? PROJECT_DATA_FOLDER;
}

/** The configuration file of an older version, which the first start takes over. */
export function getLegacyConfigPath(environment: NodeJS.ProcessEnv = process.env): string {
  return (
    resolveAbsoluteFolder(environment[LEGACY_CONFIG_ENV], LEGACY_CONFIG_ENV) ?? path.join(PROJECT_ROOT, "config.json")
  );
}

/** The path in its normal absolute form; null when the value is absent or blank. */
function resolveAbsoluteFolder(value: string | null | undefined, label = DATA_FOLDER_ENV): string | null {
  const folder = (value ?? "").trim();
  if (folder === "") return null;
  if (!path.isAbsolute(folder)) {
    throw new CodedError("DATA_FOLDER_PATH_INVALID", `${label} должен содержать абсолютный путь.`);
  }
  return path.resolve(folder);
}

function findApplicationFolder(start: string): string {
  let folder = start;
  while (!fs.existsSync(path.join(folder, "package.json"))) {
    const parent = path.dirname(folder);
    if (parent === folder) return start;
    folder = parent;
  }
  return folder;
}
