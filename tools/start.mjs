// Runs the program in this very process, so that signals and exit codes are its own.
import fs from "node:fs";

// npm puts a shell between, which dies of a signal without passing it on.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    process.kill(process.pid, "SIGTERM");
  }, 500).unref();
}

if (await isRunning()) process.exit();
const { areInstalled } = await import("./dependencies.mjs");
if (areInstalled || !fs.existsSync(new URL(built("start-plain.js")))) await import("./build.mjs");
else {
  // An update without a connection must not keep anybody from his data: what was built last runs by itself.
  console.error("Обновление установить не удалось. Открывается прежняя версия.");
  process.exitCode = 0;
}

// Named only now, because the build has just made it.
await import(built("start-plain.js"));

/** Asked before building: the program serves its page from dist/, which must not change under it. */
async function isRunning() {
  if (!fs.existsSync(new URL(built("second-start.js")))) return false;
  // A build that was broken off is no use, and about to be replaced.
  const { meetRunningProgram } = await import(built("second-start.js")).catch(() => ({}));
  return meetRunningProgram?.();
}

/** @param {string} file */
function built(file) {
  return new URL(`../dist/desktop/${file}`, import.meta.url).href;
}
