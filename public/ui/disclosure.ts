import { type Child, element } from "./element.ts";
import { icon } from "./icons.ts";

/** Details that wait behind a quiet line. A redraw through `drawSlots` or `keepPlace` leaves an opened one open. */
export function createDisclosure(summary: string, ...content: Child[]): HTMLDetailsElement {
  return element(
    "details",
    { class: "disclosure" },
    element("summary", {}, icon("⌄"), ` ${summary}`),
    element("div", { class: "disclosure-content" }, ...content),
  );
}
