/*
 * Checks atomic writes, proven reads and retries on real files in a temporary folder. Faults come
 * in through `replaceDisk`: a wrapper takes the place of the disk that the stores use, passes most
 * steps on to the real one, and stays until the returned function is called. `failing` builds the
 * wrapper for steps that break a set number of times. The folder and the replaced disk are shared,
 * so a test takes file names of its own and puts the disk back before the next one runs.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { after, test } from "node:test";
import {
  ensureFolder,
  readJsonFile,
  readTextIfExists,
  verifyJsonFile,
  writeJsonAtomic,
  writeTextAtomic,
} from "../../../src/storage/atomic-json.ts";
import { type Disk, replaceDisk } from "../../../src/storage/disk.ts";
import { removeFolderWithRetries, runWithFilesystemRetries } from "../../../src/storage/retries.ts";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-"));
after(() => fs.rmSync(folder, { recursive: true }));

test("a document is stored in its own member order, with its missing folders, and proven", (context) => {
  const file = path.join(folder, "new", "folder", "document.json");
  // The expected text shows the rules: "б" stays ahead of "a", the undefined member is left out,
  // the control character is escaped, and 1e20 is written with all its digits.
  const text = writeJsonAtomic(file, { б: "ё/\u0001", a: [], missing: undefined, n: 1e20 });
  assert.equal(text, '{\n  "б": "ё/\\u0001",\n  "a": [],\n  "n": 100000000000000000000\n}\n');
  assert.equal(fs.readFileSync(file, "utf8"), text);

  // Passes in silence while file and text agree; the same call must raise further down, once the
  // file holds "{}".
  verifyJsonFile(file, text);
  const flushed: string[] = [];
  // Taken before the mock is set, so that the mock can flush for real without calling itself.
  const { fsyncSync } = fs;
  context.mock.method(fs, "fsyncSync", (descriptor: number) => {
    // A descriptor that is no file belongs to the folder, whose flush makes the new name last. The
    // contents must go first, or a power cut could leave the name on unfinished contents.
    flushed.push(fs.fstatSync(descriptor).isFile() ? "contents" : "name");
    fsyncSync(descriptor);
  });
  writeTextAtomic(file, "{}");
  assert.equal(flushed[0], "contents");
  if (process.platform !== "win32") assert.equal(flushed[1], "name"); // there the system may refuse it
  assert.throws(() => verifyJsonFile(file, text), {
    code: "JSON_WRITE_VERIFICATION_FAILED",
    statusCode: 500,
    message: "Контрольная сумма document.json не совпала после записи.",
  });
  // A byte order mark isn't white space to `JSON.parse`, so this text is refused although "{}"
  // follows it.
  writeTextAtomic(file, "\uFEFF{}");
  assert.throws(() => readJsonFile(file), {
    code: "INVALID_JSON",
    message: /^document\.json содержит некорректный JSON: /,
  });

  assert.deepEqual(fs.readdirSync(path.dirname(file)), ["document.json"]);
  removeFolderWithRetries(path.join(folder, "new"));
  assert.equal(fs.existsSync(path.join(folder, "new")), false);
});

test("a temporary file lies beside its target, whatever names the write", () => {
  const file = path.join(folder, "named.json");
  const renamed: string[] = [];
  // What remains of the id "../a b/c_1-2" when dots, slashes and the space are dropped: an id
  // can't lead the temporary file out of its folder. The file is there already, so the write must
  // also get past a leftover of the same name.
  const leftover = `${file}.tmp-abc_1-2`;
  fs.writeFileSync(leftover, "from an interrupted write");
  const restoreDisk = replaceDisk((real) => ({
    ...real,
    rename(from, to) {
      renamed.push(from);
      real.rename(from, to);
    },
  }));
  writeTextAtomic(file, "1", { transactionId: "../a b/c_1-2" });
  writeTextAtomic(file, "2");
  restoreDisk();
  assert.equal(renamed[0], leftover);
  assert.match(renamed[1] ?? "", /named\.json\.tmp-[0-9a-f]{32}$/);
});

test("a file that another program holds for a moment is written and read all the same", () => {
  const file = path.join(folder, "held.json");
  writeTextAtomic(file, "1");
  const step = { rename: "EPERM", read: "EBUSY", remove: "EACCES" } as const;
  for (const [name, code] of Object.entries(step) as [keyof typeof step, string][]) {
    // Two failures, then the step works: few enough for the retries to get through.
    const restoreDisk = replaceDisk((real) => failing(real, name, code, 2));
    writeTextAtomic(file, name);
    assert.equal(readTextIfExists(file), name);
    restoreDisk();
  }
});

test("a write that fails for good leaves the old text and no temporary file", () => {
  const file = path.join(folder, "kept.json");
  writeTextAtomic(file, "old");
  // EPERM on a rename may pass, so it is tried 6 times; a full disk doesn't get better by waiting,
  // so ENOSPC is raised at the first attempt.
  for (const [name, code, attempts] of [
    ["rename", "EPERM", 6],
    ["writeNew", "ENOSPC", 1],
  ] as const) {
    let failures = 0;
    const restoreDisk = replaceDisk((real) => failing(real, name, code, Number.POSITIVE_INFINITY, () => failures++));
    assert.throws(() => writeTextAtomic(file, "new", { delayMs: 0 }), { code });
    restoreDisk();
    assert.equal(failures, attempts);
    assert.equal(fs.readFileSync(file, "utf8"), "old");
    // The dot at the end of the prefix leaves out kept.json itself and catches the temporary names
    // beside it.
    assert.deepEqual(
      fs.readdirSync(folder).filter((entry) => entry.startsWith("kept.json.")),
      [],
    );
  }
});

test("a folder may be made by another program at the same moment", () => {
  const restoreDisk = replaceDisk((real) => ({
    ...real,
    makeFolder(made) {
      // Makes the folder just ahead of the real step, which so finds it there already, once for
      // "both" and once for "make".
      fs.mkdirSync(made);
      real.makeFolder(made);
    },
  }));
  ensureFolder(path.join(folder, "both", "make"));
  restoreDisk();
  assert.ok(fs.existsSync(path.join(folder, "both", "make")));
});

test("the waits between attempts grow", () => {
  const startedAt = performance.now();
  let failures = 0;
  runWithFilesystemRetries(() => {
    // Three attempts fail and the fourth returns, which makes three waits.
    if (failures === 3) return;
    failures += 1;
    throw Object.assign(new Error("held"), { code: "EBUSY" });
  });
  assert.equal(failures, 3);
  // Waits of 25, 50 and 75 ms add up to 150; with 5 ms of slack, at least 145 must have passed.
  // Equal waits of 25 would give only 75.
  assert.ok(performance.now() - startedAt >= 25 + 50 + 75 - 5);
});

/** A disk on which one kind of step fails that many times. */
function failing(
  real: Disk,
  name: "rename" | "read" | "remove" | "writeNew",
  code: string,
  times: number,
  onFailure = () => {},
): Disk {
  // One count for all calls on this disk, whatever their file; infinity minus one stays infinity,
  // so such a step never recovers.
  let left = times;
  const step = real[name] as (...parameters: unknown[]) => unknown;
  const failingStep = (...parameters: unknown[]) => {
    if (left <= 0) return step(...parameters);
    left -= 1;
    onFailure();
    throw Object.assign(new Error(code), { code });
  };
  // The failing step comes after the spread, or the real one would replace it.
  return { ...real, [name]: failingStep };
}
