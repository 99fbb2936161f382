import { createHash } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import net from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import { errorCode } from "../../model/coded-error.ts";
import { ensureFolder } from "./atomic-json.ts";

/** What of a program is in the folder: one program may keep both in the same one. */
type FolderUse = "data" | "settings";

/** The program that works in a folder. */
export interface FolderHolder {
  /** What it says to a second one; null when it is stopped or hangs. */
  answer: string | null;
}

interface Reception {
  /** Hears of each second program. */
  secondProgram?: () => void;
  /** What it is told. */
  answer?: string;
}

/** A program that is only busy answers within this time. */
const PATIENCE_MS = 5000;

/**
 * Keeps other programs out of a folder for as long as this process lives, or gives the one that keeps this one out. The
 * system itself forgets the lock with the process, however that ends, so nothing left over can lock anybody out.
 */
export async function lockFolder(folder: string, use: FolderUse, reception: Reception): Promise<FolderHolder | null> {
  try {
    ensureFolder(folder);
  } catch {
    // The start will tell what is wrong with it.
  }
  const address = findAddress(folder, use);
  if (process.platform !== "win32" && process.platform !== "linux") {
    return lockFile(folder, use, address, reception);
  }
  let holder: FolderHolder | null = null;
  // Where nobody answers although the address is taken, a program has just ended.
  while (!holder && !(await listen(address, reception))) holder = await call(address);
  return holder;
}

/** The program that works in the folder and hears of this one, if there is any. */
export function callHolder(folder: string, use: FolderUse): Promise<FolderHolder | null> {
  return call(findAddress(folder, use));
}

/** What a second program tells its user. */
export function describeHolder({ answer }: FolderHolder, folder: string): string {
  const outcome =
    answer === null
      ? "но она не отвечает. Завершите её, а если она приостановлена (Ctrl+Z), верните командой fg."
      : "и её страница открывается снова. Если вы её обновили, закройте её и запустите ещё раз.";
  return `С данными в ${folder} уже работает другая копия программы, ${outcome}`;
}

function findAddress(folder: string, use: FolderUse): string {
  const realFolder = findRealPath(folder);
  if (process.platform !== "win32" && process.platform !== "linux") return path.join(realFolder, `.${use}.sock`);
  const hash = createHash("sha256").update(`${use} ${realFolder}`).digest("hex");
  // Names of these kinds exist only while somebody listens.
  return `${process.platform === "win32" ? "\\\\.\\pipe\\" : "\0"}tamsel-quillet-${hash.slice(0, 32)}`;
}

/** However the folder is spelled, and whatever links lead there. */
function findRealPath(folder: string): string {
  try {
    return fs.realpathSync.native(folder);
  } catch {
    return path.resolve(folder);
  }
}

/** macOS has no such names, but locks a file as it is opened. The socket beside it only carries the call. */
async function lockFile(
  folder: string,
  use: FolderUse,
  address: string,
  reception: Reception,
): Promise<FolderHolder | null> {
  const { O_RDWR, O_CREAT, O_NONBLOCK } = fs.constants;
  const O_EXLOCK = 0x20;
  try {
    // Never closed: the lock lasts as long as the file is open.
    fs.openSync(path.join(folder, `.${use}.lock`), O_RDWR | O_CREAT | O_NONBLOCK | O_EXLOCK, 0o600);
  } catch (error) {
    // Any other failure is the folder's own: some network folders know no locks.
    return errorCode(error) === "EAGAIN" ? ((await call(address)) ?? { answer: null }) : null;
  }
  fs.rmSync(address, { force: true });
  // Where the path is too long for a socket, a second program is turned away all the same.
  await listen(address, reception).catch(() => {});
  return null;
}

/** False when the address is taken. */
async function listen(address: string, { secondProgram, answer = "" }: Reception): Promise<boolean> {
  const server = net.createServer((caller) => {
    caller.on("error", () => {}).end(answer);
    secondProgram?.();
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

/** Null when nobody listens there. The system takes a call for a stopped program too, so only an answer tells. */
async function call(address: string): Promise<FolderHolder | null> {
  const caller = net.connect(address);
  try {
    await once(caller, "connect");
  } catch (error) {
    return ["ECONNREFUSED", "ENOENT"].includes(errorCode(error) ?? "") ? null : { answer: null };
  }
  caller.setTimeout(PATIENCE_MS, () => caller.destroy(new Error("no answer")));
  try {
    return { answer: await text(caller) };
  } catch (error) {
    // It ended with the call in its ear.
    return errorCode(error) === "ECONNRESET" ? null : { answer: null };
  }
}
