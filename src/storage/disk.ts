import fs from "node:fs";
import { errorCode } from "../../model/coded-error.ts";

/**
 * Everything that the stores do on the disk, in the steps that a power cut can come between.
 * All of it is synchronous: a queued change runs from its first read to its last check uninterrupted.
 */
export interface Disk {
  read(file: string): Buffer;
  /** Whether the file holds just these bytes. To read a large one only for that would take memory again and again. */
  holds(file: string, contents: Buffer): boolean;
  /** Creates the file (it must not exist), writes it whole and flushes its contents. */
  writeNew(file: string, contents: string | Buffer): void;
  rename(from: string, to: string): void;
  /** Removes a file or an empty folder. */
  remove(target: string): void;
  /** Creates the folder; it must not exist, and its parent must. */
  makeFolder(folder: string): void;
  /** Makes the names in a folder last: creations, renames and removals before this survive a power cut. */
  flushFolder(folder: string): void;
  list(folder: string): DiskEntry[];
  /** Null when nothing has that name. */
  stat(target: string): DiskStat | null;
}

export interface DiskEntry {
  name: string;
  isFile: boolean;
  isFolder: boolean;
}

export interface DiskStat {
  isFile: boolean;
  isFolder: boolean;
  size: number;
  modifiedMs: number;
  changedMs: number;
  inode: number;
}

/** Another one as soon as the file is, without reading it. */
export function stampOf(stat: DiskStat | null): string {
  return stat ? [stat.size, stat.modifiedMs, stat.changedMs, stat.inode].join(" ") : "missing";
}

const UNFLUSHABLE_FOLDER_CODES = new Set(["EINVAL", "EBADF", "ENOTSUP", "EPERM", "EACCES"]);

const comparedPiece = Buffer.alloc(64 * 1024);

const realDisk: Disk = {
  read: (file) => fs.readFileSync(file),
  holds(file, contents) {
    const descriptor = fs.openSync(file, "r");
    try {
      let position = 0;
      for (let count = -1; count !== 0; position += count) {
        count = fs.readSync(descriptor, comparedPiece, 0, comparedPiece.length, position);
        if (!contents.subarray(position, position + count).equals(comparedPiece.subarray(0, count))) return false;
      }
      return position === contents.length;
    } finally {
      fs.closeSync(descriptor);
    }
  },
  writeNew(file, contents) {
    const descriptor = fs.openSync(file, "wx");
    try {
      fs.writeFileSync(descriptor, contents);
      fs.fsyncSync(descriptor);
    } finally {
      fs.closeSync(descriptor);
    }
  },
  rename: (from, to) => fs.renameSync(from, to),
  remove(target) {
    if (fs.lstatSync(target).isDirectory()) fs.rmdirSync(target);
    else fs.unlinkSync(target);
  },
  // Not recursive: where a folder can't be made, below "/proc" for one, that may try again for ever.
  makeFolder: (folder) => void fs.mkdirSync(folder),
  flushFolder(folder) {
    try {
      // Windows flushes a folder only through a descriptor that may write.
      const descriptor = fs.openSync(folder, process.platform === "win32" ? "r+" : "r");
      try {
        fs.fsyncSync(descriptor);
      } finally {
        fs.closeSync(descriptor);
      }
    } catch (error) {
      // Windows may refuse, and some file systems can't: they keep the order of names and soon write them themselves.
      if (process.platform !== "win32" && !UNFLUSHABLE_FOLDER_CODES.has(errorCode(error) ?? "")) throw error;
    }
  },
  list: (folder) =>
    fs
      .readdirSync(folder, { withFileTypes: true })
      .map((entry) => ({ name: entry.name, isFile: entry.isFile(), isFolder: entry.isDirectory() })),
  stat(target) {
    const stat = fs.statSync(target, { throwIfNoEntry: false });
    if (!stat) return null;
    return {
      isFile: stat.isFile(),
      isFolder: stat.isDirectory(),
      size: stat.size,
      modifiedMs: stat.mtimeMs,
      changedMs: stat.ctimeMs,
      inode: stat.ino,
    };
  },
};

/** The disk that every store uses. Read it at each call (`disk.read(…)`), never keep its members. */
export let disk: Disk = realDisk;

/** Empty when there is no such folder. */
export function listFolder(folder: string): DiskEntry[] {
  return disk.stat(folder) ? disk.list(folder) : [];
}

/** Puts another disk in place, for a test that cuts the power; returns what puts the old one back. */
export function replaceDisk(next: Disk | ((real: Disk) => Disk)): () => void {
  const previous = disk;
  disk = typeof next === "function" ? next(previous) : next;
  return () => {
    disk = previous;
  };
}
