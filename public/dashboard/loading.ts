/** Both documents as they come from the server, or with what it answers to other requests. */

import type { DashboardConfig } from "../../model/dashboard.ts";
import { isPlainObject } from "../../model/json.ts";
import type { RestoreResult } from "../runtime/runtime.ts";
import { updateTrouble } from "../ui/status-line.ts";
import { page } from "./neighbours.ts";
import { renderNews } from "./render.ts";
import { type DashboardAnswer, loadConfig } from "./requests.ts";
import { saveQueue } from "./saving.ts";

/** Takes over the stored dashboard or the one that a restore has brought; whoever asks for it draws it. */
export async function updateConfig(restored: RestoreResult | null = null): Promise<void> {
  await saveQueue.replace(async () => readSavedConfig(restored) ?? loadConfig());
  updateTrouble();
}

/** Shows the stored dashboard in place of what is here. */
export async function reloadConfig(): Promise<void> {
  await updateConfig();
  await renderNews();
}

export async function updateTasks(): Promise<void> {
  await page.tasks.store.reloadAuthoritative();
}

/** The dashboard that a result carries, with its version: the checksum of the stored text. */
export function readSavedConfig(result: RestoreResult | null): DashboardAnswer<DashboardConfig> | null {
  if (!isPlainObject(result?.config)) return null;
  const { config, configChecksum } = result;
  return { body: config, etag: configChecksum === undefined ? null : `"${configChecksum}"` };
}
