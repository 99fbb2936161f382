// Runs the program in this very process, so that signals and exit codes are its own.
import "./build.mjs";

// Named only now, because the build has just made it.
const program = new URL("../dist/desktop/start-plain.js", import.meta.url);
await import(program.href);

// npm puts a shell between, which dies of a signal without passing it on.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid;
  setInterval(() => {
    if (process.ppid !== shell) process.kill(process.pid, "SIGTERM");
  }, 500).unref();
}
