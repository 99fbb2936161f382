import { createHash } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import net from "node:net";
import path from "node:path";
import { errorCode } from "../../model/coded-error.ts";
import { ensureFolder } from "./atomic-json.ts";

/** What of a program is in the folder: one program may keep both in the same one. */
type FolderUse = "data" | "settings";

/**
 * Keeps other programs out of a folder for as long as this process lives; a second one gets false, and this one hears of
 * it. The system itself forgets the lock with the process, however that ends, so nothing left over can lock anybody out.
 */
export async function lockFolder(folder: string, use: FolderUse, secondProgram: () => void): Promise<boolean> {
  const realFolder = findRealPath(folder);
  if (process.platform !== "win32" && process.platform !== "linux") return lockFile(realFolder, use, secondProgram);
  const hash = createHash("sha256").update(`${use} ${realFolder}`).digest("hex");
  // Names of these kinds exist only while somebody listens.
  const address = `${process.platform === "win32" ? "\\\\.\\pipe\\" : "\0"}tamsel-quillet-${hash.slice(0, 32)}`;
  if (await listen(address, secondProgram)) return true;
  if (await call(address)) return false;
  // It has just ended.
  return listen(address, secondProgram);
}

/** However the folder is spelled, and whatever links lead there. */
function findRealPath(folder: string): string {
  try {
    ensureFolder(folder);
    return fs.realpathSync.native(folder);
  } catch {
    // The start will tell what is wrong with it.
    return path.resolve(folder);
  }
}

/** macOS has no such names, but locks a file as it is opened. The socket beside it only carries the call. */
async function lockFile(folder: string, use: FolderUse, secondProgram: () => void): Promise<boolean> {
  const address = path.join(folder, `.${use}.sock`);
  const { O_RDWR, O_CREAT, O_NONBLOCK } = fs.constants;
  const O_EXLOCK = 0x20;
  try {
    // Never closed: the lock lasts as long as the file is open.
    fs.openSync(path.join(folder, `.${use}.lock`), O_RDWR | O_CREAT | O_NONBLOCK | O_EXLOCK, 0o600);
  } catch (error) {
    // Any other failure is the folder's own: some network folders know no locks.
    if (errorCode(error) !== "EAGAIN") return true;
    await call(address);
    return false;
  }
  fs.rmSync(address, { force: true });
  // Where the path is too long for a socket, a second program is turned away all the same.
  await listen(address, secondProgram).catch(() => {});
  return true;
}

/** False when the address is taken. */
async function listen(address: string, secondProgram: () => void): Promise<boolean> {
  const server = net.createServer((caller) => {
    caller.on("error", () => {}).end();
    secondProgram();
  });
  try {
    server.listen(address);
    await once(server, "listening");
    server.unref();
    return true;
  } catch (error) {
    if (errorCode(error) === "EADDRINUSE") return false;
    throw error;
  }
}

/** Whether anybody listens there. */
async function call(address: string): Promise<boolean> {
  const caller = net.connect(address);
  try {
    await once(caller, "connect");
    return true;
  } catch {
    return false;
  } finally {
    caller.destroy();
  }
}
