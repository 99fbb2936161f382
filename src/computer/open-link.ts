import { spawn } from "node:child_process";
import { Router } from "express";
import { errorMessage } from "../../model/coded-error.ts";
import { toText } from "../../model/json.ts";
import { stripOuterQuotes } from "../../model/link-text.ts";
import { findLinkInConfig } from "../dashboard/store.ts";
import { hasStarted, PATIENCE_MS } from "./has-started.ts";
import { openWithSystem } from "./system-opener.ts";

const OPENED = { status: "ok" } as const;
const LOCAL_PATH = /^(?:[a-z]:\\|\\\\)/i;

export const openRouter = Router();

openRouter.post("/", async (request, response) => {
  const type = toText(request.body?.type).trim();
  const value = toText(request.body?.value).trim();
  if (!["folder", "file", "command"].includes(type)) {
    const error = "Этот тип ссылки нельзя открыть через локальный сервер.";
    response.status(400).json({ error, code: "UNSUPPORTED_OPEN_TYPE" });
    return;
  }
  if (value === "") {
    response.status(400).json({ error: "Путь или команда не указаны.", code: "EMPTY_OPEN_VALUE" });
    return;
  }
  try {
    response.json(await openLocalLink(type, value));
  } catch (error) {
    console.error("Не удалось открыть ссылку:", error);
    const message = errorMessage(error) || "Не удалось открыть ссылку";
    response.status(400).json({ error: message, code: "OPEN_LOCAL_LINK_FAILED" });
  }
});

/** Opens a folder, file or command on the computer, but only one that the user has put into the dashboard. */
export async function openLocalLink(type: string, value: string): Promise<typeof OPENED> {
  const linkType = type.trim();
  const target = stripOuterQuotes(value);
  if (linkType === "" || target === "") throw new Error("Не передан type или value");
  // An older value may have been stored together with its quotes.
  if (!findLinkInConfig(linkType, value.trim()) && !findLinkInConfig(linkType, target)) {
    throw new Error("Этой ссылки нет в config.json");
  }
  switch (linkType) {
    case "folder":
    case "file":
      return openTarget(target);
    case "command":
      return LOCAL_PATH.test(target) ? openTarget(target) : runCommand(target);
    default:
      throw new Error("Неподдерживаемый тип ссылки");
  }
}

async function openTarget(target: string): Promise<typeof OPENED> {
  try {
    await openWithSystem(target);
    return OPENED;
  } catch (error) {
    throw new Error("Не удалось открыть ссылку", { cause: error });
  }
}

/** The command interpreter gets the text as the user wrote it: running it is what the link is for. */
async function runCommand(command: string): Promise<typeof OPENED> {
  try {
    const options = {
      shell: true,
      stdio: "ignore",
      windowsHide: true,
      detached: process.platform !== "win32",
    } as const;
    await hasStarted(spawn(command, options), PATIENCE_MS);
    return OPENED;
  } catch (error) {
    throw new Error("Не удалось выполнить команду", { cause: error });
  }
}
