import { existsSync } from "node:fs";
import path from "node:path";

/** The program file of an installed Chromium, Chrome or Edge. */
export function findBrowser(): string | null {
  return browserFiles().find((file) => existsSync(file)) ?? null;
}

function browserFiles(): string[] {
  const inFolders = (folders: (string | undefined)[], files: string[]) =>
    folders.flatMap((folder) => (folder ? files.map((file) => path.join(folder, file)) : []));
  switch (process.platform) {
    case "win32":
      return inFolders(
        [process.env.PROGRAMFILES, process.env["PROGRAMFILES(X86)"], process.env.LOCALAPPDATA],
        [
          "Chromium/Application/chrome.exe",
          "Google/Chrome/Application/chrome.exe",
          "Microsoft/Edge/Application/msedge.exe",
        ],
      );
    case "darwin":
      return inFolders(
        ["/Applications", path.join(process.env.HOME ?? "", "Applications")],
        ["Chromium", "Google Chrome", "Microsoft Edge"].map((name) => `${name}.app/Contents/MacOS/${name}`),
      );
    default:
      return inFolders(process.env.PATH?.split(path.delimiter) ?? [], [
        "chromium",
        "chromium-browser",
        "google-chrome",
        "google-chrome-stable",
        "microsoft-edge",
        "microsoft-edge-stable",
      ]);
  }
}
