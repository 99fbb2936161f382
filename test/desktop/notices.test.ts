/*
 * Checks that the notices file has a title line for each package in the lock file that isn't a
 * development dependency.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { test } from "node:test";

test("the licence notices name every component that ships, in its version", () => {
  const read = (file: string) => fs.readFileSync(new URL(`../../${file}`, import.meta.url), "utf8");
  const notices = read("legal/THIRD_PARTY_NOTICES.txt");
  const locked = Object.entries<{ version: string; dev?: boolean }>(JSON.parse(read("package-lock.json")).packages);
  const missing = locked
    .filter(([folder, { dev }]) => folder !== "" && !dev)
    .map(([folder, { version }]) => `\n${folder.split("node_modules/").at(-1)} ${version} (`)
    .filter((title) => !notices.includes(title));
  assert.deepEqual(missing, [], "run `npm run notices`");
});
