import path from "node:path";
import type { Disk } from "../../../src/storage/disk.ts";

/** A file or, without contents, a folder. It never changes: a write makes a new one. */
export interface MemoryNode {
  inode: number;
  contents: Buffer | null;
  modifiedMs: number;
}

/** Every file and folder by its absolute path. */
export type MemoryFiles = Map<string, MemoryNode>;

/** What changes the disk, or makes the names in a folder last. */
export type DiskStep =
  | { kind: "create"; target: string; node: MemoryNode }
  | { kind: "rename"; from: string; target: string; node: MemoryNode }
  | { kind: "remove"; target: string; node: MemoryNode }
  | { kind: "flush"; target: string };

export interface MemoryDisk extends Disk {
  files: MemoryFiles;
  steps: DiskStep[];
}

/** A disk in memory that records its steps, for `replaceDisk`. It raises the codes that a real one does. */
export function createMemoryDisk(files: MemoryFiles = new Map([[path.resolve("/"), createNode(null)]])): MemoryDisk {
  const steps: DiskStep[] = [];

  const take = (step: DiskStep) => {
    applyStep(files, step);
    steps.push(step);
  };
  const find = (target: string) => {
    const node = files.get(path.resolve(target));
    if (!node) throw diskError("ENOENT", target);
    return node;
  };
  const findFolder = (folder: string) => {
    if (find(folder).contents) throw diskError("ENOTDIR", folder);
    return path.resolve(folder);
  };
  const create = (target: string, contents: Buffer | null) => {
    findFolder(path.dirname(path.resolve(target)));
    if (files.has(path.resolve(target))) throw diskError("EEXIST", target);
    take({ kind: "create", target: path.resolve(target), node: createNode(contents) });
  };
  const childrenOf = (folder: string) => {
    const parent = findFolder(folder);
    return [...files].filter(([target]) => path.dirname(target) === parent && target !== parent);
  };

  return {
    files,
    steps,
    read(file) {
      const { contents } = find(file);
      if (!contents) throw diskError("EISDIR", file);
      return Buffer.from(contents);
    },
    holds: (file, contents) => find(file).contents?.equals(contents) ?? false,
    writeNew: (file, contents) => create(file, Buffer.from(contents)),
    rename(from, to) {
      const node = find(from);
      findFolder(path.dirname(path.resolve(to)));
      if (files.get(path.resolve(to))?.contents === null) throw diskError("EISDIR", to);
      take({ kind: "rename", from: path.resolve(from), target: path.resolve(to), node });
    },
    remove(target) {
      const node = find(target);
      if (!node.contents && childrenOf(target).length > 0) throw diskError("ENOTEMPTY", target);
      take({ kind: "remove", target: path.resolve(target), node });
    },
    makeFolder: (folder) => create(folder, null),
    flushFolder: (folder) => take({ kind: "flush", target: findFolder(folder) }),
    list: (folder) =>
      childrenOf(folder).map(([target, { contents }]) => {
        return { name: path.basename(target), isFile: contents !== null, isFolder: contents === null };
      }),
    stat(target) {
      const node = files.get(path.resolve(target));
      if (!node) return null;
      const { inode, contents, modifiedMs } = node;
      const kind = { isFile: contents !== null, isFolder: contents === null };
      return { ...kind, size: contents?.length ?? 0, modifiedMs, changedMs: modifiedMs, inode };
    },
  };
}

/** Takes a step again, on files that may lack what came before it. */
export function applyStep(files: MemoryFiles, step: DiskStep): void {
  if (step.kind === "flush") return;
  const source = step.kind === "rename" ? step.from : step.target;
  const moved = step.kind === "create" ? [] : takeAway(files, source, step.node);
  if (step.kind === "remove" || !files.has(path.dirname(step.target))) return;
  files.set(step.target, step.node);
  for (const [inside, node] of moved) files.set(step.target + inside.slice(source.length), node);
}

let lastInode = 0;

export function createNode(contents: Buffer | null): MemoryNode {
  lastInode += 1;
  return { inode: lastInode, contents, modifiedMs: Date.now() };
}

/** Removes the name with all that lies below it, unless it stands for something else by now. */
function takeAway(files: MemoryFiles, target: string, node: MemoryNode): [string, MemoryNode][] {
  if (files.get(target) !== node) return [];
  const taken = [...files].filter(([name]) => name === target || name.startsWith(target + path.sep));
  for (const [name] of taken) files.delete(name);
  return taken;
}

function diskError(code: string, target: string): Error {
  return Object.assign(new Error(`${code}: ${target}`), { code });
}
