import { element } from "../ui/element.ts";

/** What was found, one line each; nothing when there is nothing to tell. The same words are said once. */
export function createIssues(
  title: string,
  issues: readonly { message: string }[],
  tone: "amber" | "red",
): HTMLElement | null {
  const messages = new Set(issues.map(({ message }) => message));
  if (messages.size === 0) return null;
  return element(
    "section",
    { class: "issues", "data-tone": tone },
    element("h4", {}, title),
    element("ul", {}, ...Array.from(messages, (message) => element("li", {}, message))),
  );
}
