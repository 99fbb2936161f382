import type { ContextWarning } from "../../../model/ai-bridge/context.ts";
import type { SafeLocalAttachment } from "../../../model/ai-bridge/safe-context.ts";
import type { AttachmentRecord } from "../../../model/tasks/state.ts";
import { sanitizeText } from "./sanitize-text.ts";

/** What may be told of a file or folder on this computer: all but where it is. */
export function getSafeLocalAttachmentMetadata(
  { type, title, target }: Pick<AttachmentRecord, "type" | "title" | "target">,
  { field, warnings }: { field: string; warnings: ContextWarning[] },
): SafeLocalAttachment & { title: string } {
  const safe = { title: sanitizeText(title, { field: `${field}.title`, warnings }), targetOmitted: true } as const;
  if (type === "local_folder") return { type, ...safe };
  const fileName = target.split(/[\\/]/).at(-1) ?? "";
  const extension = fileName.match(/.(\.[A-Za-z\d]{1,10})$/s)?.[1]?.toLowerCase();
  return { type: "local_file", ...safe, ...(extension && { extension }) };
}
