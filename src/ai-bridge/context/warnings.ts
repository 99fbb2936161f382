import type { ContextWarning } from "../../../model/ai-bridge/safe-context.ts";

/** Adds the warning unless the list has one of its code for its field. */
export function addWarning(warnings: ContextWarning[], { code, field, message }: ContextWarning): void {
  if (warnings.some((known) => known.code === code && known.field === field)) return;
  warnings.push({ code, field, message });
}
