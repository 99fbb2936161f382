import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { nameLinks } from "../context/link-names.ts";
import { sanitizeText } from "../context/sanitize-text.ts";

/** The links of the dashboard by the names under which requests show them. */
export type OwnLinks = ReadonlyMap<string, LinkRecord>;

export function nameOwnLinks({ workspaces }: DashboardConfig): OwnLinks {
  return new Map(workspaces.flatMap(({ blocks }) => blocks.flatMap((card) => [...nameLinks(card)])));
}

/** The user's own text, where an assistant hands it back as it was shown: without secrets and local paths. */
export function keepOwnText(own: string, proposed: string | null, maxLength: number): string {
  const shown = sanitizeText(sanitizeText(own, { maxLength }), { maxLength });
  return shown === proposed ? own : (proposed ?? "");
}
