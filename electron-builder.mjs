// How `npm run dist` packs an installed Windows build.
import fs from "node:fs";

const settings = JSON.parse(fs.readFileSync(new URL("model/build-settings.json", import.meta.url), "utf8"));

/** @type {import("electron-builder").Configuration} */
export default {
  appId: settings.appId,
  directories: { output: "release" },
  // dist/ needs no packages beside it.
  files: ["dist", "build/icon.png", "!dist/**/*.map", "!node_modules"],
  extraResources: [{ from: "legal", to: "legal" }],
  npmRebuild: false,
  publish: settings.updateFeedUrl ? { provider: "generic", url: settings.updateFeedUrl } : null,
  win: { target: "nsis", icon: "build/icon.png" },
  // The installer reads the licence as UTF-8 only because that file begins with a byte order mark.
  nsis: { oneClick: false, installerLanguages: ["ru_RU"], license: "legal/LICENSE_AGREEMENT.txt" },
};
