import type { ContextBinding } from "../../../model/ai-bridge/safe-context.ts";
import type { ImportMode, NormalizedImportTask } from "../../../model/ai-bridge/tasks-import.ts";
import { createImportPreviews, type ImportPreviewsOptions, type PreviewPayload } from "../import-previews.ts";

/** What an apply does, all of it as the preview has shown it. */
export interface TaskImportRegistryPayload extends PreviewPayload {
  binding: ContextBinding;
  importMode: ImportMode;
  tasks: NormalizedImportTask[];
}

export const createAiBridgePreviewTokenService = (options?: ImportPreviewsOptions) =>
  createImportPreviews<TaskImportRegistryPayload>("tasks", options);

export const defaultAiBridgePreviewTokenService = createAiBridgePreviewTokenService();
