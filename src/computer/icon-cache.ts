import fs from "node:fs";
import path from "node:path";
import type { Response } from "express";
import { isPlainObject } from "../../model/json.ts";
import { writeTextAtomic } from "../storage/atomic-json.ts";

/**
 * A folder of cached images with an "index.json". Its files are replaced, never written into: where the data came from
 * elsewhere, one may be a link to any file of this computer, and so may the folder.
 */
export interface IconCache<Entry extends { file: string }> {
  fileFor(name: string): string;
  find(key: string): Entry | null;
  /** Puts an entry in place of an older one, whose file goes if it had another name; null only removes. */
  replace(key: string, entry: Entry | null): void;
}

export function createIconCache<Entry extends { file: string }>(folder: string): IconCache<Entry> {
  const indexFile = path.join(folder, "index.json");
  const fileFor = (name: string) => path.join(folder, name);

  return {
    fileFor,
    find: (key) => readIndex().get(key) ?? null,
    replace(key, entry) {
      // Read again right before writing: other icons may have arrived while this one was on its way.
      const index = readIndex();
      const older = index.get(key);
      if (older && older.file !== entry?.file) removeIgnoringErrors(fileFor(older.file));
      if (entry) index.set(key, entry);
      else index.delete(key);
      writeIndex(index);
    },
  };

  function readIndex(): Map<string, Entry> {
    if (fs.lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) fs.unlinkSync(folder);
    if (!fs.existsSync(indexFile)) writeIndex(new Map());
    try {
      const stored: unknown = JSON.parse(fs.readFileSync(indexFile, "utf8"));
      const entries = isPlainObject(stored) ? Object.entries(stored) : [];
      return new Map(entries.filter((entry): entry is [string, Entry] => hasFile(entry[1])));
    } catch {
      return new Map();
    }
  }

  function writeIndex(index: Map<string, Entry>): void {
    writeTextAtomic(indexFile, JSON.stringify(Object.fromEntries(index), null, 2), { lasting: false });
  }
}

/** Sends an image that came from outside: opened by itself, it may neither run scripts nor load anything. */
export function sendIcon(response: Response, file: string, contentType: string): void {
  const image = fs.readFileSync(file);
  response.setHeader("Content-Type", contentType);
  response.setHeader("Cache-Control", "private, max-age=604800");
  response.setHeader("Content-Security-Policy", "sandbox; default-src 'none'; style-src 'unsafe-inline'");
  response.send(image);
}

/** What of a name is safe in a file's name on every system. */
export function fileNamePart(name: string, length: number): string {
  return name
    .replace(/[^a-z0-9-]+/gi, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, length);
}

/** An index that came with a folder from elsewhere may name any file of this computer: only its own images count. */
function hasFile(entry: unknown): boolean {
  return isPlainObject(entry) && typeof entry.file === "string" && /^[\w-]+\.(?!json$)\w+$/.test(entry.file);
}

function removeIgnoringErrors(file: string): void {
  try {
    fs.rmSync(file, { force: true });
  } catch {
    // A picture that stays behind does no harm.
  }
}
