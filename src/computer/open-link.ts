import { spawn } from "node:child_process";
import os from "node:os";
import { Router } from "express";
import { errorMessage } from "../../model/coded-error.ts";
import type { LinkType } from "../../model/dashboard.ts";
import { ownMember, toText } from "../../model/json.ts";
import { stripOuterQuotes } from "../../model/link-text.ts";
import { findLinkInConfig } from "../dashboard/store.ts";
import { getUserEnvironment } from "./environment.ts";
import { hasStarted, PATIENCE_MS } from "./has-started.ts";
import { openWithSystem } from "./system-opener.ts";

const OPENED = { status: "ok" } as const;
const LOCAL_PATH = /^(?:[a-z]:\\|\\\\)/i;

/** How each type of link opens on the computer, given its stored value; null where the page does it by itself. */
const OPENERS: Readonly<Record<LinkType, ((value: string) => Promise<void>) | null>> = {
  url: null,
  folder: openTarget,
  file: openTarget,
  command: (value) => (LOCAL_PATH.test(stripOuterQuotes(value)) ? openTarget(value) : runCommand(value)),
};

export const openRouter = Router();

openRouter.post("/", async (request, response) => {
  const type = toText(request.body?.type).trim();
  const value = toText(request.body?.value).trim();
  if (!ownMember(OPENERS, type)) {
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
  // A value may be stored together with its quotes.
  const link = findLinkInConfig(linkType, value.trim()) ?? findLinkInConfig(linkType, target);
  if (!link) throw new Error("Этой ссылки нет в config.json");
  const open = ownMember(OPENERS, linkType);
  if (!open) throw new Error("Неподдерживаемый тип ссылки");
  await open(link.value);
  return OPENED;
}

async function openTarget(value: string): Promise<void> {
  try {
    await openWithSystem(stripOuterQuotes(value));
  } catch (error) {
    throw new Error("Не удалось открыть ссылку", { cause: error });
  }
}

/**
 * The command interpreter gets the text as the user wrote it, quotes and all: running it is what the link is for. It
 * begins where a terminal does, not in the folder of this program.
 */
async function runCommand(command: string): Promise<void> {
  try {
    const options = {
      shell: true,
      cwd: os.homedir(),
      stdio: "ignore",
      windowsHide: true,
      detached: process.platform !== "win32",
      env: getUserEnvironment(),
    } as const;
    await hasStarted(spawn(command, options), PATIENCE_MS);
  } catch (error) {
    throw new Error("Не удалось выполнить команду", { cause: error });
  }
}
