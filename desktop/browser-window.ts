import { type ChildProcess, spawn } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { hasStarted, PATIENCE_MS } from "../src/computer/has-started.ts";
import { openWithSystem } from "../src/computer/system-opener.ts";
import { type BrowserPage, keepToPage } from "./browser-page.ts";
import { findBrowser } from "./installed-browser.ts";
import type { DesktopWindow, WindowEvents, WindowOptions } from "./runtime.ts";

/**
 * An application window of an installed browser. It gets a profile of its own, so that the browser's process ends
 * when the window closes. Without such a browser the page opens in the system browser, and the window never closes.
 */
export function openBrowserWindow(
  options: WindowOptions,
  profile: string,
  events: Omit<WindowEvents, "closing">,
): DesktopWindow {
  /**
   * Usually one: after its window has closed, a browser may still be ending while the next one starts. Of a browser that
   * doesn't listen nothing is known. It may show pages of the user's own by now, so it outlives this program.
   */
  const browsers = new Map<ChildProcess, BrowserPage | null>();

  launch();
  return {
    async bringUp() {
      for (const page of browsers.values()) if (await page?.bringUp()) return;
      launch();
    },
    async close() {
      for (const [browser, page] of browsers) {
        if (page && !(await page.close())) {
          events.keptOpen();
          return;
        }
        browser.removeAllListeners("exit");
      }
      events.closed();
    },
  };

  function launch(piped = true): void {
    const program = hasDisplay() ? findBrowser() : null;
    if (!program) {
      void openInBrowser(options.address);
      return;
    }
    const browser = spawn(program, browserArguments(options, profile, piped), {
      stdio: piped ? ["ignore", "ignore", "ignore", "pipe", "pipe"] : "ignore",
      // Ctrl+C in the terminal is for this program alone, which then closes the window itself.
      detached: process.platform !== "win32",
    });
    const page = piped ? keepToPage(browser, events) : null;
    browsers.set(browser, page);
    browser.once("error", () => {
      browsers.delete(browser);
      void openInBrowser(options.address);
    });
    browser.once("exit", (code) => {
      browsers.delete(browser);
      // A browser that runs already takes the page over, and the process started for it ends at once.
      if (browsers.size > 0) return;
      // One left over from a killed program may do so too: that window's closing can't be noticed.
      const isHandedOver = code === 0 && isInUse(profile);
      if (page?.isConnected()) events.closed();
      // Some are packed so that the pipe doesn't reach them, and end at once.
      else if (piped && !isHandedOver) launch(false);
      else if (code !== 0) void openInBrowser(options.address);
      else if (!isHandedOver) events.closed();
    });
  }
}

/** Opens the address in the system browser, or says it where that can't be done. */
export async function openInBrowser(address: string): Promise<void> {
  if (!hasDisplay()) {
    console.log(`Дисплея нет, поэтому окно не открылось. Страница доступна по адресу ${address}`);
    return;
  }
  try {
    // A computer may have a browser and not know that addresses open in it.
    await openWithSystem(address).catch(() => openWithBrowser(address));
  } catch {
    console.log(`Не удалось открыть браузер. Страница доступна по адресу ${address}`);
  }
}

/** In the user's own profile. */
async function openWithBrowser(address: string): Promise<void> {
  const program = findBrowser();
  if (!program) throw new Error("no browser");
  const opener = spawn(program, [address, ...rootArguments()], {
    stdio: "ignore",
    detached: process.platform !== "win32",
  });
  await hasStarted(opener, PATIENCE_MS);
}

/** A browser marks the profile that it holds with a link, on Windows with a file, and takes the mark away as it ends. */
function isInUse(profile: string): boolean {
  const marks = ["SingletonLock", "lockfile"].map((name) => path.join(profile, name));
  return marks.some((mark) => fs.lstatSync(mark, { throwIfNoEntry: false }));
}

function hasDisplay(): boolean {
  if (process.platform === "win32" || process.platform === "darwin") return true;
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

function browserArguments({ address, width, height }: WindowOptions, profile: string, piped: boolean): string[] {
  return [
    `--app=${address}`,
    `--user-data-dir=${profile}`,
    `--window-size=${width},${height}`,
    "--no-first-run",
    "--no-default-browser-check",
    ...(piped ? ["--remote-debugging-pipe"] : []),
    ...rootArguments(),
  ];
}

/** The browser refuses to start for root with its sandbox on. */
function rootArguments(): string[] {
  return process.getuid?.() === 0 ? ["--no-sandbox"] : [];
}
