// `npm test` checks types, format and lint and runs every test; `npm test -- test/server/some.test.ts` runs that one.
import { execSync, spawnSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { findBrowser } from "../desktop/installed-browser.ts";

const chosen = process.argv.slice(2);

if (chosen.length === 0) {
  run("tsc");
  run("biome check --error-on-warnings");
}
ensureBrowser();
// Whatever a test forgets to give a folder of its own must not reach the developer's own data.
const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-tests-"));
const tests = spawnSync(
  process.execPath,
  [
    ...["--import", "tsx", "--test", "--test-reporter=spec", "--test-timeout=120000"],
    ...(chosen.length > 0 ? chosen : everyTest()),
  ],
  { stdio: "inherit", env: { ...process.env, TAMSEL_QUILLET_DATA_DIR: dataFolder } },
);
fs.rmSync(dataFolder, { recursive: true });
process.exit(tests.status ?? 1);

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

/** The page is tested in a real browser. */
function ensureBrowser(): void {
  if (findBrowser()) return;
  if (
    process.platform === "linux" &&
    process.getuid?.() === 0 &&
    /^ID=debian$/m.test(fs.readFileSync("/etc/os-release", "utf8"))
  ) {
    run("apt-get update && DEBIAN_FRONTEND=noninteractive apt-get install --yes --no-install-recommends chromium");
  } else {
    console.error("Install Chromium, Chrome or Edge: the tests open the page in it.");
    process.exit(1);
  }
}
