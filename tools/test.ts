// `npm test` checks types, format and lint and runs every test; `npm test -- test/src/some.test.ts` runs that one.
import { execSync, spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { chromium } from "playwright-core";
import { findBrowser } from "../desktop/installed-browser.ts";

const chosen = process.argv.slice(2);
process.exit(chosen.length > 0 ? await runTests(chosen) : await checkEverything());

async function checkEverything(): Promise<number> {
  run("tsc");
  run("biome check --error-on-warnings");
  // One browser for all test files: to start it costs more than most tests of the page. Without its address bar's menus,
  // which take two seconds of a processor for each window.
  const browser = await chromium.launchServer({
    executablePath: ensureBrowser(),
    args: ["--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup"],
  });
  const exitCode = await runTests(everyTest(), { TEST_BROWSER: browser.wsEndpoint() });
  await browser.close();
  return exitCode;
}

async function runTests(files: string[], environment: NodeJS.ProcessEnv = {}): Promise<number> {
  // Whatever a test forgets to give a folder of its own must not reach the developer's own data.
  const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-tests-"));
  const tests = spawn(
    process.execPath,
    ["--import", "tsx", "--test", "--test-reporter=spec", "--test-timeout=900000", ...files],
    { stdio: "inherit", env: { ...process.env, ...environment, TAMSEL_QUILLET_DATA_DIR: dataFolder } },
  );
  const [exitCode] = await once(tests, "exit");
  fs.rmSync(dataFolder, { recursive: true });
  return exitCode ?? 1;
}

function run(command: string): void {
  try {
    execSync(command, { stdio: "inherit" });
  } catch {
    process.exit(1);
  }
}

function everyTest(): string[] {
  return fs
    .readdirSync("test", { recursive: true, encoding: "utf8" })
    .filter((file) => file.endsWith(".test.ts"))
    .map((file) => `test/${file}`);
}

/** The program file of the browser in which the page is tested. */
function ensureBrowser(): string {
  const isRootOnDebian =
    process.platform === "linux" &&
    process.getuid?.() === 0 &&
    /^ID=debian$/m.test(fs.readFileSync("/etc/os-release", "utf8"));
  if (!findBrowser() && isRootOnDebian) {
    run("apt-get update && DEBIAN_FRONTEND=noninteractive apt-get install --yes --no-install-recommends chromium");
  }
  const browserFile = findBrowser();
  if (browserFile) return browserFile;
  console.error("Install Chromium, Chrome or Edge: the tests open the page in it.");
  process.exit(1);
}
