import type {
  RecoveryApplyResult,
  RecoveryCatalog,
  RecoveryOverview,
  RecoveryPreview,
  RecoveryPreviewRequest,
} from "../../model/recovery.ts";
import type { Client } from "../requests.ts";
import { TASK_API } from "../tasks/requests.ts";

export type RecoveryApi = ReturnType<typeof createRecoveryApi>;

/** The requests of the recovery center. They fail in the words and with the codes of the task API. */
export function createRecoveryApi(client: Client) {
  const post = <Data>(path: string, body: object) => client.request<Data>(TASK_API, path, { method: "POST", body });
  return {
    getRecoveryOverview: () => client.request<RecoveryOverview>(TASK_API, "/api/recovery/overview"),
    getRecoveryCatalog: () => client.request<RecoveryCatalog>(TASK_API, "/api/recovery/snapshots"),
    previewRecovery: (sourceId: string, legacyOptions: RecoveryPreviewRequest["legacyOptions"] | null = null) =>
      post<RecoveryPreview>("/api/recovery/preview", { sourceId, ...(legacyOptions ? { legacyOptions } : {}) }),
    applyRecovery: (sourceId: string, previewToken: string) =>
      post<RecoveryApplyResult>("/api/recovery/apply", { sourceId, previewToken }),
  };
}
