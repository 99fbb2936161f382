// Brings node_modules to what the lock file names. Runs before anything is installed, so it needs Node.js alone.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import net from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

// An older one, as some systems bring it, would install everything and fail later for reasons that nobody understands.
if (Number.parseInt(process.versions.node, 10) < 20) {
  console.error(`Node.js 20 or later is needed: this is ${process.version}.`);
  process.exit(1);
}

/** False where npm couldn't install them. It has said why. */
export const areInstalled = dependenciesAreCurrent() || (await install());
if (!areInstalled) process.exitCode = 1;

async function install() {
  console.log("Installing dependencies…");
  const turn = await takeTurn();
  try {
    return dependenciesAreCurrent() || (await runNpm());
  } finally {
    turn.close();
  }
}

/** Two installations at once take each other's files away. The later one waits, and finds everything in its place. */
async function takeTurn() {
  const name = `tamsel-quillet-install-${createHash("sha256").update(root).digest("hex").slice(0, 32)}`;
  const turn = net.createServer();
  for (;;) {
    // Names of these kinds go with the process, however it ends. macOS has none, and no turns.
    turn.listen(process.platform === "win32" ? `\\\\.\\pipe\\${name}` : `\0${name}`);
    const isTaken = await once(turn, "listening").then(
      () => false,
      ({ code }) => code === "EADDRINUSE",
    );
    if (!isTaken) return turn;
    await pause(500);
  }
}

async function runNpm() {
  const command = "npm ci --include=dev --no-audit --no-fund --loglevel=error";
  // `exec` puts npm in the place of the shell, so that it can be stopped.
  const shellCommand = process.platform === "win32" ? command : `exec ${command}`;
  const npm = spawn(shellCommand, { cwd: root, stdio: "inherit", shell: true });
  // When it is interrupted, npm tidies up for half a minute, and would be in the way of whoever starts again at once.
  const stop = () => {
    npm.kill("SIGKILL");
    process.exit(1);
  };
  const signals = ["SIGINT", "SIGHUP", "SIGTERM"];
  for (const signal of signals) process.on(signal, stop);
  const [exitCode] = await once(npm, "exit");
  for (const signal of signals) process.off(signal, stop);
  return exitCode === 0;
}

/** npm notes what it installed in a lock file of its own, written last. */
function dependenciesAreCurrent() {
  const wanted = readPackages("package-lock.json");
  const installed = readInstalled();
  return Object.entries(wanted).every(([folder, { version, optional }]) => {
    // The first entry is the project itself; optional packages are left out where the system can't use them.
    if (folder === "" || (optional && !installed[folder])) return true;
    return installed[folder]?.version === version && fs.existsSync(`${root}/${folder}`);
  });
}

/** Nothing where it is missing, or was left empty by a power cut. */
function readInstalled() {
  try {
    return readPackages("node_modules/.package-lock.json");
  } catch {
    return {};
  }
}

/**
 * @param {string} lockFile
 * @returns {Record<string, { version: string, optional?: boolean }>}
 */
function readPackages(lockFile) {
  return JSON.parse(fs.readFileSync(`${root}/${lockFile}`, "utf8")).packages;
}
