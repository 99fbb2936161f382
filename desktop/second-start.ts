import path from "node:path";
import { DATA_FOLDER_ENV, PROJECT_DATA_FOLDER } from "../src/storage/data-folder.ts";
import { callHolder, describeHolder } from "../src/storage/folder-lock.ts";
import { DEVELOPMENT_FOLDER, findApplicationDataFolder } from "./application-data.ts";

/** As the user named it. */
export function nameDataFolder(): string {
  return process.env[DATA_FOLDER_ENV]?.trim() || PROJECT_DATA_FOLDER;
}

/**
 * Whether `npm start` finds the program running. One with the same data shows its page again; the user reads here what
 * comes of the start.
 */
export async function meetRunningProgram(): Promise<boolean> {
  const dataFolder = nameDataFolder();
  const settingsFolder = path.join(findApplicationDataFolder(), DEVELOPMENT_FOLDER);
  const holder = (await callHolder(dataFolder, "data")) ?? (await callHolder(settingsFolder, "settings"));
  if (!holder) return false;
  const hasOtherData = holder.answer && holder.answer !== dataFolder;
  if (hasOtherData) {
    console.error(`Tamsel Quillet уже запущен с другими данными: ${holder.answer}`);
    console.error(`Чтобы открыть ${dataFolder}, закройте его и запустите снова.`);
  } else console.log(describeHolder(holder, dataFolder));
  if (hasOtherData || holder.answer === null) process.exitCode = 1;
  return true;
}
