import type { ChildProcess } from "node:child_process";

/** By this time a program that could not do what was asked has said so; some stay as long as their window. */
export const PATIENCE_MS = 2000;

/**
 * Completes when the program has ended well or, given some patience, has run that long without failing; it then runs on
 * by itself. A failure carries `code`: the exit status, or the system's error name when the program did not start.
 */
export function hasStarted(program: ChildProcess, patienceMs?: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const stopWaiting = () => {
      program.unref();
      resolve();
    };
    const patience = patienceMs === undefined ? undefined : setTimeout(stopWaiting, patienceMs);
    program.once("error", (error) => {
      clearTimeout(patience);
      reject(error);
    });
    program.once("exit", (status) => {
      clearTimeout(patience);
      if (status === 0) resolve();
      else reject(Object.assign(new Error(`${program.spawnfile} ended with status ${status}.`), { code: status }));
    });
  });
}
