import { type Response, Router } from "express";
import type { FlatErrorBody } from "../../model/api.ts";
import { isPlainObject } from "../../model/json.ts";
import { DATA_FOLDER } from "../storage/paths.ts";
import { hasBackupConfig } from "./history.ts";
import { readStoredConfig, type StoredConfig, saveConfigQueued } from "./store.ts";

/** "/api/config": the page reads and saves the dashboard as a whole. */
export const configRouter = Router();

configRouter.get("/", (_request, response) => {
  try {
    answerConfig(response, readStoredConfig());
  } catch (error) {
    answerFailure(response, error, "CONFIG_READ_FAILED", "Не удалось прочитать config.json");
  }
});

configRouter.put("/", async (request, response) => {
  if (!isPlainObject(request.body)) {
    const body: FlatErrorBody = {
      error: "Конфигурация должна быть JSON-объектом.",
      code: "INVALID_CONFIG_PAYLOAD",
    };
    response.status(400).json(body);
    return;
  }
  try {
    const expectedChecksum = request.get("If-Match")?.replace(/^"|"$/g, "");
    answerConfig(response, await saveConfigQueued(request.body, { expectedChecksum }));
  } catch (error) {
    answerFailure(response, error, "CONFIG_SAVE_FAILED", "Не удалось сохранить config.json");
  }
});

configRouter.get("/backup/status", (_request, response) => {
  try {
    response.json({ status: "ok", hasBackup: hasBackupConfig({ dataFolder: DATA_FOLDER }) });
  } catch (error) {
    answerFailure(response, error, "BACKUP_STATUS_FAILED", "Не удалось проверить backup");
  }
});

configRouter.post("/backup/restore", (_request, response) => {
  const body: FlatErrorBody = {
    error: "Прямое config-only восстановление отключено. Используйте Recovery Center.",
    code: "CONFIG_RESTORE_REQUIRES_RECOVERY_CENTER",
    details: { sourceId: "legacy:latest-config", recoveryPath: "/api/recovery/preview" },
  };
  response.status(409).json(body);
});

/** The tag is the stored text's checksum: a save that names it in `If-Match` can't overwrite what it has not seen. */
function answerConfig(response: Response, { config, checksum }: StoredConfig): void {
  response.set("ETag", `"${checksum}"`).json(config);
}

function answerFailure(response: Response, error: unknown, fallbackCode: string, fallbackMessage: string): void {
  console.error(error);
  const { statusCode, message, code, details } = (error ?? {}) as Record<string, unknown>;
  const body: FlatErrorBody = {
    error: String(message || fallbackMessage),
    code: String(code || fallbackCode),
    ...(details ? { details } : {}),
  };
  response.status(typeof statusCode === "number" ? statusCode : 500).json(body);
}
