import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import {
  backupConfig,
  hasBackupConfig,
  listLegacyConfigHistory,
  rotateLegacyConfigHistory,
} from "../../../src/dashboard/history.ts";
import { replaceDisk } from "../../../src/storage/disk.ts";
import { StoredText } from "../../../src/storage/stored-text.ts";

test("history keeps the newest copy of each content up to the limit, and reads each copy once", (context) => {
  const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-history-"));
  const backups = path.join(dataFolder, "backups");
  context.after(() => fs.rmSync(dataFolder, { recursive: true, force: true }));
  fs.mkdirSync(backups);
  const put = (name: string, text: string, minute: number) => {
    const file = path.join(backups, `config.${name}.backup.json`);
    fs.writeFileSync(file, text);
    fs.utimesSync(file, minute * 60, minute * 60);
  };
  // Thirty contents, the first of them twice, and what isn't JSON: the newest by name is the oldest by time.
  for (let n = 0; n < 30; n += 1) put(`by-hand-${99 - n}`, `{"n":${n}}`, 10 + n);
  put("again", '{"n":0}', 50);
  put("damaged", "{", 1);
  // From before the clock was set right.
  put("ahead", '{"n":"ahead"}', Date.now());
  fs.writeFileSync(path.join(backups, "other.json"), "{}");

  const text = '{ "n" : "new" }';
  assert.equal(hasBackupConfig({ dataFolder }), false);
  const copy = backupConfig(new StoredText(text), { dataFolder });
  assert.equal(fs.readFileSync(copy, "utf8"), text);
  assert.equal(hasBackupConfig({ dataFolder }), true);
  assert.equal(fs.readFileSync(path.join(dataFolder, "config.backup.json"), "utf8"), text);
  rotateLegacyConfigHistory({ dataFolder });
  const names = listLegacyConfigHistory({ dataFolder }).map((entry) => entry.fileName.split(".")[1]);
  assert.equal(names.length, 31);
  assert.deepEqual([...names.slice(0, 2), ...names.slice(-2, -1)], ["damaged", "by-hand-97", "again"]);

  const read: string[] = [];
  const restoreDisk = replaceDisk((disk) => ({
    ...disk,
    read(file) {
      read.push(path.basename(file));
      return disk.read(file);
    },
  }));
  context.after(restoreDisk);
  put("changed", "{}", 60);
  const removed = rotateLegacyConfigHistory({ dataFolder, maxHistoryFiles: 1 });
  assert.deepEqual(read, ["config.changed.backup.json"]);
  assert.equal(removed.removedOverflow.length, 30);
  assert.deepEqual(
    fs.readdirSync(backups).sort(),
    [path.basename(copy), "config.damaged.backup.json", "other.json"].sort(),
  );
});
