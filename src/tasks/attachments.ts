import type { Stats } from "node:fs";
import fs from "node:fs/promises";
import { CodedError, errorCode } from "../../model/coded-error.ts";
import type { AttachmentType } from "../../model/tasks/state.ts";
import { openWithSystem } from "../computer/system-opener.ts";

const LOCAL_ATTACHMENT_TYPES = ["local_file", "local_folder"] as const;
export type LocalAttachmentType = (typeof LOCAL_ATTACHMENT_TYPES)[number];

/** What the disk said of a path: its kind, or the system's name for the failure. */
type PathFinding = { isFile: boolean; isFolder: boolean } | { causeCode: string | null };
export type PathFindings = ReadonlyMap<string, PathFinding>;

export type TaskAttachmentService = ReturnType<typeof createTaskAttachmentService>;

export class TaskAttachmentError extends CodedError {
  static override readonly statusCode = 422;
}

export interface TaskAttachmentServiceOptions {
  stat?: (target: string) => Promise<Pick<Stats, "isFile" | "isDirectory">>;
  open?: typeof openWithSystem;
}

export function createTaskAttachmentService({
  stat = fs.stat,
  open = openWithSystem,
}: TaskAttachmentServiceOptions = {}) {
  async function findPath(target: string): Promise<PathFinding> {
    try {
      const entry = await stat(target);
      return { isFile: entry.isFile(), isFolder: entry.isDirectory() };
    } catch (error) {
      return { causeCode: errorCode(error) };
    }
  }

  return {
    /**
     * Looks local targets up without holding anything up: an offline network share can take a minute to answer, and the
     * write queue must not wait for it.
     */
    async findPaths(targets: string[]): Promise<PathFindings> {
      const findings = new Map<string, PathFinding>();
      // One by one: a few waits at once would take all of the system's file threads, and the page could not load.
      for (const target of targets) {
        const finding = await findPath(target);
        findings.set(target, finding);
        // This refuses the request, so nobody will ask about the rest.
        if ("causeCode" in finding) break;
      }
      return findings;
    },

    /** Raises the first reason why the target doesn't suit the type; the disk's answers were fetched before. */
    validateTarget(type: string, target: string, findings: PathFindings): void {
      if (type === "managed_file") {
        const message = "Managed file attachment зарезервирован, но пока не реализован.";
        throw new TaskAttachmentError("TASK_MANAGED_ATTACHMENT_NOT_IMPLEMENTED", message, { type });
      }
      if (type === "url") {
        validateUrlTarget(target);
      } else {
        assertLocalTarget(type, target);
        assertFound(type, target, findings.get(target) ?? { causeCode: null });
      }
    },

    async openLocalTarget(type: AttachmentType, target: string): Promise<{ opened: true; type: LocalAttachmentType }> {
      assertLocalTarget(type, target);
      assertFound(type, target, await findPath(target));
      try {
        await open(target, type);
      } catch (error) {
        const causeCode = (error as { code?: unknown }).code ?? null;
        const message = "Не удалось открыть local attachment средствами Windows.";
        throw new TaskAttachmentError("TASK_ATTACHMENT_OPEN_FAILED", message, { type, target, causeCode }, 500);
      }
      return { opened: true, type };
    },
  };
}

export const defaultTaskAttachmentService = createTaskAttachmentService();

export function isLocalAttachmentType(type: unknown): type is LocalAttachmentType {
  return LOCAL_ATTACHMENT_TYPES.some((local) => local === type);
}

/** A path with a drive letter, or a share of a network computer; device names and relative paths are neither. */
export function isAbsoluteWindowsPath(value: unknown): value is string {
  if (typeof value !== "string" || value.includes("\0")) return false;
  const path = value.trim();
  if (/^[\\/]{2}[?.][\\/]/.test(path)) return false;
  return /^[A-Za-z]:[\\/]/.test(path) || /^(?:\\\\|\/\/)[^\\/]+[\\/][^\\/]+(?:[\\/].*)?$/.test(path);
}

function validateUrlTarget(target: string): void {
  const code = "TASK_ATTACHMENT_URL_INVALID";
  if (!URL.canParse(target)) {
    throw new TaskAttachmentError(code, "URL attachment содержит некорректный адрес.", { target });
  }
  const { protocol } = new URL(target);
  if (protocol !== "http:" && protocol !== "https:") {
    throw new TaskAttachmentError(code, "URL attachment поддерживает только HTTP и HTTPS.", { target, protocol });
  }
}

function assertLocalTarget(type: string, target: string): asserts type is LocalAttachmentType {
  if (!isLocalAttachmentType(type)) {
    const message = "Операция доступна только для local file или local folder attachment.";
    throw new TaskAttachmentError("TASK_ATTACHMENT_LOCAL_TYPE_REQUIRED", message, { type });
  }
  if (!isAbsoluteWindowsPath(target)) {
    const message = "Local attachment должен содержать абсолютный Windows или UNC path.";
    throw new TaskAttachmentError("TASK_ATTACHMENT_PATH_INVALID", message, { type, target });
  }
}

function assertFound(type: LocalAttachmentType, target: string, finding: PathFinding): void {
  const wantsFile = type === "local_file";
  if (!("causeCode" in finding)) {
    if (wantsFile ? finding.isFile : finding.isFolder) return;
    const message = `Выбранный path не является ${wantsFile ? "файлом" : "папкой"}.`;
    throw new TaskAttachmentError("TASK_ATTACHMENT_PATH_TYPE_MISMATCH", message, { type, target });
  }
  const { causeCode } = finding;
  if (causeCode === "ENOENT" || causeCode === "ENOTDIR") {
    const message = wantsFile
      ? "Указанный файл не найден. Выберите существующий файл."
      : "Указанная папка не найдена. Выберите существующую папку.";
    throw new TaskAttachmentError("TASK_ATTACHMENT_PATH_MISSING", message, { type, target });
  }
  const message = "Не удалось проверить local attachment. Проверьте доступ к файлу или папке.";
  throw new TaskAttachmentError("TASK_ATTACHMENT_PATH_UNAVAILABLE", message, { type, target, causeCode });
}
