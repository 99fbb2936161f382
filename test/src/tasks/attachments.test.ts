import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { openWithSystem } from "../../../src/computer/system-opener.ts";
import { createTaskAttachmentService, isAbsoluteWindowsPath } from "../../../src/tasks/attachments.ts";

const code = (expected: string) => (error: unknown) => (error as { code: string }).code === expected;

test("only drive paths and shares of network computers are absolute, whatever the system", () => {
  const cases: [target: unknown, isAbsolute: boolean][] = [
    ["C:\\Работа\\план.txt", true],
    ["c:/plan.txt", true],
    ["  C:\\plan.txt  ", true],
    ["\\\\server\\share", true],
    ["//server/share/plan.txt", true],
    ["C:plan.txt", false],
    ["/home/user", false],
    ["/home/\0user", false],
    ["home/user", false],
    ["\\\\server", false],
    ["\\\\?\\C:\\plan.txt", false],
    ["\\\\.\\pipe\\name", false],
    ["//./pipe/name", false],
    ["C:\\plan\0.txt", false],
    [null, false],
  ];
  for (const [target, isAbsolute] of cases) assert.equal(isAbsoluteWindowsPath(target), isAbsolute, String(target));
});

test("a target is refused for the first reason that applies", async () => {
  const folder = "//server/share";
  const answers: Record<string, string> = { [`${folder}/gone`]: "ENOENT", [`${folder}/file/x`]: "ENOTDIR" };
  const service = createTaskAttachmentService({
    async stat(target) {
      const failure = answers[target] ?? (target === `${folder}/locked` ? "EACCES" : null);
      if (failure) throw Object.assign(new Error(), { code: failure });
      return { isFile: () => target !== folder, isDirectory: () => target === folder };
    },
  });
  const cases: [type: string, target: string, refusal: string | null][] = [
    ["url", "https://example.org/a?b", null],
    ["url", "example.org", "TASK_ATTACHMENT_URL_INVALID"],
    ["url", "ftp://example.org", "TASK_ATTACHMENT_URL_INVALID"],
    ["managed_file", "reserved", "TASK_MANAGED_ATTACHMENT_NOT_IMPLEMENTED"],
    ["note", "C:\\plan.txt", "TASK_ATTACHMENT_LOCAL_TYPE_REQUIRED"],
    ["local_file", "plan.txt", "TASK_ATTACHMENT_PATH_INVALID"],
    ["local_file", "C:\\plan.txt", null],
    ["local_folder", folder, null],
    ["local_file", folder, "TASK_ATTACHMENT_PATH_TYPE_MISMATCH"],
    ["local_folder", "C:\\plan.txt", "TASK_ATTACHMENT_PATH_TYPE_MISMATCH"],
    ["local_file", `${folder}/gone`, "TASK_ATTACHMENT_PATH_MISSING"],
    ["local_folder", `${folder}/file/x`, "TASK_ATTACHMENT_PATH_MISSING"],
    ["local_file", `${folder}/locked`, "TASK_ATTACHMENT_PATH_UNAVAILABLE"],
  ];
  for (const [type, target, refusal] of cases) {
    const findings = await service.findPaths([target]);
    const validate = () => service.validateTarget(type, target, findings);
    if (refusal) assert.throws(validate, code(refusal), `${type} ${target}`);
    else validate();
  }
});

test("the system's opener gets the target as one argument, and its failure is told", {
  skip: process.platform !== "linux",
}, async (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-opener-"));
  const searchPath = process.env.PATH;
  process.env.PATH = `${folder}:${searchPath}`;
  context.after(() => {
    process.env.PATH = searchPath;
    fs.rmSync(folder, { recursive: true });
  });
  const opener = path.join(folder, "xdg-open");
  const opened = path.join(folder, "opened");
  fs.writeFileSync(opener, `#!/bin/sh\nprintf '%s|' "$@" > '${opened}'\n[ -z "$REFUSE" ]\n`, { mode: 0o755 });

  await openWithSystem("/a $(b) 'c'; \"d\"");
  assert.equal(fs.readFileSync(opened, "utf8"), "/a $(b) 'c'; \"d\"|");
  await openWithSystem("--help");
  assert.equal(fs.readFileSync(opened, "utf8"), "./--help|");
  await openWithSystem("~/Документы");
  assert.equal(fs.readFileSync(opened, "utf8"), `${os.homedir()}/Документы|`);

  process.env.REFUSE = "yes";
  context.after(() => delete process.env.REFUSE);
  const { openLocalTarget } = createTaskAttachmentService();
  // Two slashes make a share's name of it, and the same folder.
  const target = `/${folder}`;
  await assert.rejects(openLocalTarget("local_folder", target), (error: { code: string; details: unknown }) => {
    assert.equal(error.code, "TASK_ATTACHMENT_OPEN_FAILED");
    assert.deepEqual(error.details, { type: "local_folder", target, causeCode: 1 });
    return true;
  });
});
