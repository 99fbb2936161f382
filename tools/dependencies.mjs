// Brings node_modules to what the lock file names. Runs before anything is installed, so it needs Node.js alone.
import { execSync } from "node:child_process";
import fs from "node:fs";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

if (!dependenciesAreCurrent()) {
  console.log("Installing dependencies…");
  try {
    execSync("npm ci --include=dev --no-audit --no-fund --loglevel=error", { cwd: root, stdio: "inherit" });
  } catch {
    process.exit(1); // npm has said what is wrong
  }
}

/** npm notes what it installed in a lock file of its own, written last. */
function dependenciesAreCurrent() {
  const wanted = readPackages("package-lock.json");
  const installed = readPackages("node_modules/.package-lock.json");
  return Object.entries(wanted).every(([folder, { version, optional }]) => {
    // The first entry is the project itself; optional packages are left out where the system can't use them.
    if (folder === "" || (optional && !installed[folder])) return true;
    return installed[folder]?.version === version && fs.existsSync(`${root}/${folder}`);
  });
}

/**
 * @param {string} lockFile
 * @returns {Record<string, { version: string, optional?: boolean }>}
 */
function readPackages(lockFile) {
  const file = `${root}/${lockFile}`;
  return fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, "utf8")).packages : {};
}
