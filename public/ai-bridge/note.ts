import { type Attributes, element } from "../ui/element.ts";
import { icon } from "../ui/icons.ts";

/** A promise about the user's data: a sign, what is promised, and the reason. */
export function createNote(
  glyph: string,
  title: string | null,
  text: string,
  attributes: Attributes = {},
): HTMLElement {
  return element(
    "p",
    { class: "bridge-note", ...attributes },
    icon(glyph),
    title && element("b", {}, title),
    element("span", {}, text),
  );
}
