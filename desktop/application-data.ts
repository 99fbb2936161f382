import os from "node:os";
import path from "node:path";

/** Development and installed builds never share settings or data. */
export const DEVELOPMENT_FOLDER = "Tamsel Quillet Dev";

/** The system's folder for the data of this user's applications. */
export function findApplicationDataFolder(): string {
  switch (process.platform) {
    case "win32":
      return process.env.APPDATA || path.join(findHome(), "AppData", "Roaming");
    case "darwin":
      return path.join(findHome(), "Library", "Application Support");
    default:
      return process.env.XDG_CONFIG_HOME || path.join(findHome(), ".config");
  }
}

/** An account without a home, as of a service, has at least the folder for temporary files. */
function findHome(): string {
  try {
    return os.homedir();
  } catch {
    return os.tmpdir();
  }
}
