import { element } from "../ui/element.ts";

export interface Issue {
  message: string;
  /** What it is about in the answer, such as "tasks[0].title". */
  path?: string;
}

/** What was found, one line each; nothing when there is nothing to tell. The same words are said once. */
export function createIssues(title: string, issues: readonly Issue[], tone: "amber" | "red"): HTMLElement | null {
  const placesByMessage = new Map<string, Set<string>>();
  for (const { message, path = "" } of issues) {
    const places = placesByMessage.get(message) ?? new Set();
    if (tone === "red" && isMember(path)) places.add(path);
    placesByMessage.set(message, places);
  }
  if (placesByMessage.size === 0) return null;
  const lines = Array.from(placesByMessage, ([message, places]) =>
    element("li", {}, `${message} `, places.size > 0 && element("code", {}, [...places].join(", "))),
  );
  return element(
    "section",
    { class: "issues", "data-tone": tone },
    element("h4", {}, title),
    element("ul", {}, ...lines),
  );
}

/** Neither the whole answer, nor one of its items, nor what the page sends along with it. */
const isMember = (path: string) =>
  !/^(?:\$|\w+\[\d+\]|jsonText|taskDecisions|mappings|lifecycleResolutions)?$/.test(path);
