import { element } from "./element.ts";

/** Labels with what they name, in words or as an element; a value that is missing shows as a dash. */
export type Pairs = readonly (readonly [label: string, value: unknown])[];

/** Sentences under their labels, side by side. */
export const createFacts = (pairs: Pairs): HTMLElement => createList("facts", pairs);

/** Numbers behind their labels, in one line. */
export const createMetrics = (pairs: Pairs): HTMLElement => createList("metrics", pairs);

/** What only support asks for, in rows. */
export const createTechnicalFacts = (pairs: Pairs): HTMLElement => createList("technical-facts", pairs);

function createList(className: string, pairs: Pairs): HTMLElement {
  const rows = pairs.map(([label, value]) =>
    element(
      "div",
      {},
      element("dt", {}, label),
      element("dd", {}, value instanceof Node ? value : String(value ?? "—")),
    ),
  );
  return element("dl", { class: className }, ...rows);
}
