import { createHash } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import net from "node:net";
import path from "node:path";
import { errorCode } from "../model/coded-error.ts";

/**
 * Holds the name of a running copy for as long as the process lives. A second copy gets false, and the first one is
 * told of it. Linux and Windows forget the name with the process; elsewhere it is a file that may have been left over.
 */
export async function lockSingleInstance(userDataFolder: string, secondInstance: () => void): Promise<boolean> {
  const address = lockAddress(userDataFolder);
  if (await listen(address, secondInstance)) return true;
  if (await callRunningCopy(address)) return false;
  fs.rmSync(address, { force: true });
  return listen(address, secondInstance);
}

async function listen(address: string, secondInstance: () => void): Promise<boolean> {
  const server = net.createServer((caller) => {
    caller.on("error", () => {}).end();
    secondInstance();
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

async function callRunningCopy(address: string): Promise<boolean> {
  const call = net.connect(address);
  try {
    await once(call, "connect");
    return true;
  } catch {
    return false;
  } finally {
    call.destroy();
  }
}

function lockAddress(userDataFolder: string): string {
  const name = `tamsel-quillet-${createHash("sha256").update(path.resolve(userDataFolder)).digest("hex").slice(0, 32)}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  if (process.platform === "linux") return `\0${name}`;
  fs.mkdirSync(userDataFolder, { recursive: true });
  return path.join(userDataFolder, "instance.sock");
}
