/*
 * Checks how the data folder and the old config path are found from environment variables, and
 * which values are refused.
 */
import assert from "node:assert/strict";
import path from "node:path";
import { test } from "node:test";
import {
  getDataFolder,
  getLegacyConfigPath,
  PROJECT_DATA_FOLDER,
  PROJECT_ROOT,
} from "../../../src/storage/data-folder.ts";

test('the data folder is the named one, else "data" in the application folder', () => {
  // Resolved first, so that it is absolute on Windows too, where it needs a drive.
  const named = path.resolve("/somewhere/else");
  assert.equal(getDataFolder({}), PROJECT_DATA_FOLDER);
  assert.equal(PROJECT_ROOT, path.resolve(import.meta.dirname, "../../.."));
  assert.equal(getDataFolder({ TAMSEL_QUILLET_DATA_DIR: "  " }), PROJECT_DATA_FOLDER);
  // The spaces go, "./x/.." cancels itself out and the last separator is dropped, which leaves
  // `named`.
  assert.equal(getDataFolder({ TAMSEL_QUILLET_DATA_DIR: ` ${named}/./x/..${path.sep} ` }), named);
  assert.equal(getLegacyConfigPath({}), path.join(PROJECT_ROOT, "config.json"));
});

test("a relative path is refused by the name of its variable", () => {
  // Pairs each variable with the function that reads it, so the message must name the right one.
  for (const [name, resolve] of Object.entries({
    TAMSEL_QUILLET_DATA_DIR: getDataFolder,
    TAMSEL_QUILLET_LEGACY_CONFIG_PATH: getLegacyConfigPath,
  })) {
    assert.throws(() => resolve({ [name]: "some/folder" }), {
      code: "DATA_FOLDER_PATH_INVALID",
      message: `${name} должен содержать абсолютный путь.`,
    });
  }
});
