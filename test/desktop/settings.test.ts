/*
 * Takes a DesktopSettingsStore through a missing file, two updates and several damaged files, and
 * compares what it reads or writes with the defaults.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { DEFAULT_DESKTOP_SETTINGS, DesktopSettingsStore } from "../../desktop/settings.ts";

test("settings that can't be read fall back one by one", (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-settings-"));
  context.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  const file = path.join(folder, "new", "desktop-settings.json");
  const store = new DesktopSettingsStore(file);
  // Not even the folder "new" exists yet; reading gives the defaults, and the first update creates
  // both.
  assert.deepEqual(store.read(), DEFAULT_DESKTOP_SETTINGS);
  store.update({ launchMode: "browser", unknown: 1 });
  assert.equal(
    fs.readFileSync(file, "utf8"),
    '{\n  "schemaVersion": 2,\n  "firstRunCompleted": false,\n  "launchMode": "browser",\n  "closeAction": "quit"\n}\n',
  );
  assert.equal(store.update({ closeAction: "tray" }).launchMode, "browser", "a second change keeps the first");
  // Pairs a file's text with what should differ from the defaults. "Browser" is refused for its
  // capital letter while "tray" beside it is kept, and the text "true" doesn't pass for a boolean.
  const cases: [string, object][] = [
    ["", {}],
    ["[1]", {}],
    ['{"launchMode":"Browser","closeAction":"tray"}', { closeAction: "tray" }],
    ['{"schemaVersion":1,"firstRunCompleted":"true"}', {}],
  ];
  for (const [text, differing] of cases) {
    fs.writeFileSync(file, text);
    assert.deepEqual(store.read(), { ...DEFAULT_DESKTOP_SETTINGS, ...differing }, text);
  }
  // Nothing else, such as a temporary file, may remain beside the settings.
  assert.deepEqual(fs.readdirSync(path.dirname(file)), ["desktop-settings.json"]);
  assert.throws(() => new DesktopSettingsStore("settings.json"), TypeError);
});
