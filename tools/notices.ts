// Writes legal/THIRD_PARTY_NOTICES.txt anew: `npm run notices`, after a dependency has changed.
import fs from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const RULE = "-".repeat(80);

const INTRODUCTION = `Tamsel Quillet: лицензии сторонних компонентов

Tamsel Quillet включает перечисленные ниже компоненты. Их тексты лицензий приведены без изменений.
Установленная программа также содержит среду Electron; лицензии её частей лежат рядом с программой
в файле LICENSES.chromium.html.
`;

interface LockedPackage {
  version: string;
  license?: string;
  /**
   * Absent on packages that are needed at run time, so a missing flag counts as shipped.
   */
  dev?: boolean;
}

/** What an installed build holds: everything but the tools, and the runtime that it is packed with. */
const shipped = Object.entries<LockedPackage>(readJson("package-lock.json").packages)
  .filter(([folder, { dev }]) => folder !== "" && (!dev || folder === "node_modules/electron"))
  .map(([folder, { version, license }]) => {
    const title = `${folder.split("node_modules/").at(-1)} ${version} (${license})`;
    return `${RULE}\n${title}\n${RULE}\n\n${readLicence(folder) ?? `${author(folder)}License: ${license}`}\n`;
  });

// Each part ends with a line break and the join adds another, which leaves one blank line between
// entries.
fs.writeFileSync(path.join(root, "legal/THIRD_PARTY_NOTICES.txt"), [INTRODUCTION, ...shipped].join("\n"));
console.log(`${shipped.length} components are named in legal/THIRD_PARTY_NOTICES.txt.`);

/**
 * Looks in the installed package, so node_modules must be in place. Null makes the caller fall
 * back to the author and the licence name from the lock file.
 */
function readLicence(folder: string): string | null {
  const file = fs.readdirSync(path.join(root, folder)).find((name) => /^licen[cs]e/i.test(name));
  return file
    ? fs
        .readFileSync(path.join(root, folder, file), "utf8")
        .replaceAll("\r", "")
        .trim()
    : null;
}

/**
 * package.json gives the author as a string or as an object with a name. The result brings its own
 * line break, so that an unknown author leaves no empty line.
 */
function author(folder: string): string {
  const { author } = readJson(`${folder}/package.json`);
  const name = typeof author === "string" ? author : author?.name;
  return name ? `Copyright (c) ${name}\n` : "";
}

function readJson(file: string) {
  return JSON.parse(fs.readFileSync(path.join(root, file), "utf8"));
}
