import { spawn } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { Router } from "express";
import { getExecutablePathFromCommandValue } from "../../model/link-text.ts";
import { findLinkInConfig } from "../dashboard/store.ts";
import { DATA_FOLDER } from "../storage/paths.ts";
import { getUserEnvironment } from "./environment.ts";
import { createIconCache, fileNamePart, sendIcon } from "./icon-cache.ts";

export const CACHE_DIR = path.join(DATA_FOLDER, "app-icons");
const ICON_EXTRACTION_TIMEOUT_MS = 8000;
const SUPPORTED_APP_EXTENSIONS: readonly string[] = [".exe", ".lnk"];

interface AppIconEntry {
  file: string;
  sourcePath: string;
  mtimeMs: number;
  updatedAt: string;
}

export interface CachedAppIcon {
  filePath: string;
  contentType: "image/png";
  cached: boolean;
}

/** Both paths travel in the environment, never inside the script. */
const EXTRACTION_SCRIPT = [
  "$ErrorActionPreference = 'Stop'",
  "Add-Type -AssemblyName System.Drawing",
  "$icon = [System.Drawing.Icon]::ExtractAssociatedIcon($env:TAMSEL_APP_ICON_SOURCE)",
  "if ($null -eq $icon) { throw 'No associated icon.' }",
  "$bitmap = $icon.ToBitmap()",
  "$bitmap.Save($env:TAMSEL_APP_ICON_TARGET, [System.Drawing.Imaging.ImageFormat]::Png)",
  "$bitmap.Dispose()",
  "$icon.Dispose()",
].join("; ");

const cache = createIconCache<AppIconEntry>(CACHE_DIR);

export const appIconRouter = Router();

appIconRouter.get("/", async (request, response) => {
  const value = typeof request.query.value === "string" ? request.query.value : "";
  if (value.trim() === "") {
    response.status(400).json({ error: "Не передано значение command-ссылки" });
    return;
  }
  try {
    if (!findLinkInConfig("command", value)) {
      response.status(404).json({ error: "Command-ссылка не найдена в config.json" });
      return;
    }
    const icon = await getCachedAppIcon(value);
    if (icon) sendIcon(response, icon.filePath, icon.contentType);
    else response.status(404).json({ error: "Иконка приложения не найдена" });
  } catch (error) {
    console.error("Не удалось получить иконку приложения:", error);
    response.status(500).json({ error: "Не удалось получить иконку приложения" });
  }
});

/** The icon of the program that a command starts, taken out of it once and again whenever the program changes. */
export async function getCachedAppIcon(
  commandValue: string,
  extract: ExtractIcon = extractIcon,
): Promise<CachedAppIcon | null> {
  const sourcePath = getSupportedPath(commandValue);
  if (!sourcePath) return null;
  // A drive that doesn't answer must not hold up the server.
  const source = await fs.promises.stat(sourcePath).catch(() => null);
  if (!source) return null;
  const { mtimeMs } = source;
  const key = createHash("sha1").update(sourcePath.toLowerCase()).digest("hex");
  const entry = cache.find(key);
  if (entry?.mtimeMs === mtimeMs && fs.existsSync(cache.fileFor(entry.file))) {
    return { filePath: cache.fileFor(entry.file), contentType: "image/png", cached: true };
  }
  const file = `${fileNamePart(path.parse(sourcePath).name, 48) || "app"}-${key.slice(0, 12)}.png`;
  const filePath = cache.fileFor(file);
  // Under a name of its own: the script writes into whatever stands there, be it a link to another file.
  const extracted = cache.fileFor(`${randomUUID()}.png`);
  try {
    await extract(sourcePath, extracted);
    fs.renameSync(extracted, filePath);
  } catch {
    fs.rmSync(extracted, { force: true });
    return null;
  }
  cache.replace(key, { file, sourcePath, mtimeMs, updatedAt: new Date().toISOString() });
  return { filePath, contentType: "image/png", cached: false };
}

/** Programs on a network share get no icon: showing the page would ask another computer, and tell it who does. */
function getSupportedPath(commandValue: string): string | null {
  const executable = path.normalize(getExecutablePathFromCommandValue(commandValue) || ".");
  const isSupported = SUPPORTED_APP_EXTENSIONS.includes(path.extname(executable).toLowerCase());
  return isSupported && path.isAbsolute(executable) && !executable.startsWith("\\\\") ? executable : null;
}

type ExtractIcon = (source: string, target: string) => Promise<void>;

const extractIcon: ExtractIcon = (source, target) =>
  new Promise((resolve, reject) => {
    if (process.platform !== "win32") throw new Error("Иконки приложений есть только в Windows");
    const args = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", EXTRACTION_SCRIPT];
    const host = spawn("powershell.exe", args, {
      windowsHide: true,
      stdio: ["ignore", "ignore", "pipe"],
      env: { ...getUserEnvironment(), TAMSEL_APP_ICON_SOURCE: source, TAMSEL_APP_ICON_TARGET: target },
    });
    let errorOutput = "";
    host.stderr.setEncoding("utf8").on("data", (text) => {
      errorOutput += text;
    });
    const timeout = setTimeout(() => {
      host.kill();
      reject(new Error("Таймаут извлечения иконки приложения"));
    }, ICON_EXTRACTION_TIMEOUT_MS);
    host.once("error", (error) => {
      clearTimeout(timeout);
      reject(error);
    });
    host.once("close", (status) => {
      clearTimeout(timeout);
      if (status === 0 && fs.existsSync(target)) resolve();
      else reject(new Error(errorOutput.trim() || `PowerShell завершился с кодом ${status}`));
    });
  });
