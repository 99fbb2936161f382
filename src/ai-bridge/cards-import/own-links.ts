import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { nameLinks } from "../context/link-names.ts";
import { sanitizeText } from "../context/sanitize-text.ts";

/** The user's links by the names under which requests show them. */
export type OwnLinks = ReadonlyMap<string, LinkRecord>;

interface FormerLink {
  link: LinkRecord;
  /** What it is called now; nothing if the import took it away. */
  newNames: string[];
}

/** Links that imports have taken away, moved or renamed: the rest of the same answer may put one into its next place. */
let formerLinks = new Map<string, FormerLink>();

/** A former name stands only until the user has changed or deleted what the import made of the link. */
export function nameOwnLinks(config: DashboardConfig): OwnLinks {
  const present = namePresentLinks(config);
  const former = [...formerLinks].flatMap(([name, { link, newNames }]) =>
    newNames.length === 0 || newNames.some((newName) => present.has(newName)) ? [[name, link] as const] : [],
  );
  return new Map([...former, ...present]);
}

export function rememberOwnLinks(before: DashboardConfig, after: DashboardConfig): void {
  const present = namePresentLinks(after);
  const former = [...nameOwnLinks(before)].filter(([name]) => !present.has(name));
  formerLinks = new Map(
    former.map(([name, link]) => {
      const newNames = [...present].flatMap(([newName, { value }]) => (value === link.value ? newName : []));
      return [name, { link, newNames }];
    }),
  );
}

function namePresentLinks({ workspaces }: DashboardConfig): OwnLinks {
  return new Map(workspaces.flatMap(({ blocks }) => blocks.flatMap((card) => [...nameLinks(card)])));
}

/**
 * A text of the user's own stays as it is where a request hides a secret in it or cuts it off, because no assistant could
 * write it anew, and where an answer only repeats what it was shown.
 */
export function keepOwnText(own: string, proposed: string | null, maxLength: number): string {
  const shown = sanitizeText(own, { maxLength: Number.POSITIVE_INFINITY });
  const isShownInPart = shown.includes("[redacted-") || shown.length > maxLength;
  return isShownInPart || proposed === shown ? own : (proposed ?? "");
}
