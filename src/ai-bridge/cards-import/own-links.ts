import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { nameLinks } from "../context/link-names.ts";
import { sanitizeText } from "../context/sanitize-text.ts";

/** The user's links by the names under which requests show them. */
export type OwnLinks = ReadonlyMap<string, LinkRecord>;

/** Those that imports have found: the place of one may be taken before the rest of an answer puts it into the next. */
const formerLinks = new Map<string, LinkRecord>();

export function nameOwnLinks({ workspaces }: DashboardConfig): OwnLinks {
  const present = workspaces.flatMap(({ blocks }) => blocks.flatMap((card) => [...nameLinks(card)]));
  return new Map([...formerLinks, ...present]);
}

export function rememberOwnLinks(config: DashboardConfig): void {
  for (const [name, link] of nameOwnLinks(config)) formerLinks.set(name, link);
}

/** A text of the user's own of which a request hides a part stays as it is: no assistant could write it anew. */
export function keepOwnText(own: string, proposed: string | null, maxLength: number): string {
  return sanitizeText(own, { maxLength }) === own.trim() ? (proposed ?? "") : own;
}
