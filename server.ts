import fs from "node:fs";
import { createServer, type Server } from "node:http";
import { fileURLToPath } from "node:url";
import { errorCode } from "./model/coded-error.ts";
import { createApp } from "./src/app.ts";
import { openWithSystem } from "./src/computer/system-opener.ts";
import { recoveryGate } from "./src/gate/gate.ts";
import { SERVER_BUILD } from "./src/health.ts";
import { runApplicationStartup, type StartupResult } from "./src/recovery/startup.ts";
import { describeHolder, lockFolder } from "./src/storage/folder-lock.ts";
import { DATA_FOLDER } from "./src/storage/paths.ts";

export { SERVER_BUILD };
export const HOST = "127.0.0.1";
const PORT = 3030;

export interface ServerOptions {
  startupRunner?: () => StartupResult;
  /** 0 lets the system choose. */
  port?: number;
}

/**
 * Checks the stored data, then listens, whatever the checks found: in recovery mode the page needs the server most.
 * Returns before the server listens.
 */
export function startServer({ startupRunner = runApplicationStartup, port = PORT }: ServerOptions = {}): {
  server: Server;
  startupResult: StartupResult;
} {
  const startupResult = runStartup(startupRunner);
  // Cookies of other local programs come along with every request; more than Node's 16 KiB would lock the page out.
  const server = createServer({ maxHeaderSize: 1024 * 1024 }, createApp());
  logStartup(startupResult);
  server.once("listening", () => {
    const address = server.address();
    const boundPort = typeof address === "object" && address ? address.port : port;
    console.log(`Server build: ${SERVER_BUILD}`);
    console.log(`Tamsel Quillet запущен: http://${HOST}:${boundPort}`);
  });
  server.listen(port, HOST);
  return { server, startupResult };
}

function runStartup(startupRunner: () => StartupResult): StartupResult {
  try {
    return startupRunner();
  } catch (error) {
    const gate = recoveryGate.enterRecovery({
      primaryState: "recovery_only",
      blockingIssues: [
        {
          code: "STARTUP_ORCHESTRATION_FAILED",
          message: "Startup orchestration завершился непредвиденной ошибкой.",
          sourceCode: errorCode(error),
        },
      ],
    });
    return { ok: false, gate, migrationResult: null, storageStatus: null };
  }
}

function logStartup({ gate, migrationResult, storageStatus }: StartupResult): void {
  if (migrationResult) {
    const { status, assignedCardIds } = migrationResult;
    console.log(`Stable card ID migration: ${status === "migrated" ? `назначено ${assignedCardIds} ID` : status}.`);
  }
  const { recovered = 0 } = gate.authoritativeState.transactions ?? {};
  if (recovered > 0) console.log(`Transaction recovery: обработано ${recovered}.`);
  if (storageStatus?.status === "ready") {
    const { created, revision } = storageStatus;
    console.log(`Task storage: ${created ? "created" : "validated"}, revision ${revision}.`);
  }
  if (gate.mode === "normal") {
    console.log("Recovery Gate: Normal Mode.");
    return;
  }
  console.error(`Recovery Gate: Recovery Mode (${gate.primaryState}).`);
  for (const { code, message } of gate.blockingIssues) console.error(`${code}: ${message}`);
}

/** Whether Node runs this file itself, and not a program that loads it. */
function isProgram(): boolean {
  const program = process.argv[1];
  return program !== undefined && fs.existsSync(program) && fs.realpathSync(program) === fileURLToPath(import.meta.url);
}

/** A second copy ends before it touches the files that the first one may be writing. */
async function startAlone(): Promise<void> {
  const openPage = () => void openWithSystem(`http://${HOST}:${PORT}`).catch((error) => console.error(error));
  const holder = await lockFolder(DATA_FOLDER, "data", { secondProgram: openPage });
  if (!holder) {
    startServer().server.once("error", (error) => {
      console.error(errorCode(error) === "EADDRINUSE" ? `Порт ${PORT} занят другой программой.` : error);
      process.exitCode = 1;
    });
    return;
  }
  console.error(describeHolder(holder, DATA_FOLDER));
  process.exitCode = 1;
}

if (isProgram()) await startAlone();
