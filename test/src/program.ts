import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import type { Socket } from "node:net";
import os from "node:os";
import path from "node:path";

export interface RunningProgram {
  /** Address of the page and the API, without a final slash. */
  url: string;
  dataDir: string;
  /** Ends the server, and removes its data folder unless the caller gave it. */
  stop(): Promise<void>;
  /** Ends the server in the middle of whatever it does; the data folder stays, to start on it again. */
  kill(): Promise<void>;
}

const BUILT_SERVER = new URL("../../dist/server.js", import.meta.url);

/** Ends itself with its parent, so that a test that crashes leaves no server behind. */
const RUN_SERVER = `
  process.stdin.on("end", () => process.exit()).resume();
  const { startServer } = await import(${JSON.stringify(BUILT_SERVER.href)});
  startServer({ port: 0 });
`;

/** Starts the built server in a process of its own, on a free port and, unless given, a fresh data folder. */
export async function startProgram(
  options: { dataDir?: string; legacyConfigPath?: string } = {},
): Promise<RunningProgram> {
  const dataDir = options.dataDir ?? fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-"));
  const server = spawn(process.execPath, ["--input-type=module", "--eval", RUN_SERVER], {
    env: {
      ...process.env,
      TAMSEL_QUILLET_DATA_DIR: dataDir,
      // A developer's own old configuration must not slip into a test.
      TAMSEL_QUILLET_LEGACY_CONFIG_PATH: options.legacyConfigPath ?? path.join(dataDir, "no-legacy-config.json"),
    },
    stdio: ["pipe", "pipe", "pipe"],
  });
  const end = async (signal: NodeJS.Signals) => {
    if (server.exitCode !== null || server.signalCode !== null) return;
    server.ref();
    const exited = once(server, "exit");
    server.kill(signal);
    await exited;
  };
  const url = await readAddress(server);
  // A test that fails before it stops the server must not wait for it until its time is up.
  server.unref();
  for (const stream of [server.stdin, server.stdout, server.stderr]) (stream as Socket).unref();
  return {
    url,
    dataDir,
    kill: () => end("SIGKILL"),
    async stop() {
      await end("SIGTERM");
      if (!options.dataDir) fs.rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/** The server prints its address once it listens. */
function readAddress(server: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = "";
    const read = (text: string) => {
      output += text;
      const address = /запущен: (http:\S+)/.exec(output)?.[1];
      if (address) resolve(address);
    };
    server.stdout?.setEncoding("utf8").on("data", read);
    server.stderr?.setEncoding("utf8").on("data", read);
    server.once("close", () => reject(new Error(`The server ended before it listened:\n${output}`)));
  });
}
