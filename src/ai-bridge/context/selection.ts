import { refuseContext } from "./context-error.ts";

/** The selected entries in the order of the context; one that is gone refuses the whole request. */
export function selectEntries<Entry>(
  entries: ReadonlyMap<string, Entry>,
  selectors: readonly string[],
  entity: "task" | "workspace" | "card" | "card link" | "task attachment" | "project",
  code = "AI_BRIDGE_CONTEXT_SELECTOR_NOT_FOUND",
): Entry[] {
  if (selectors.some((selector) => !entries.has(selector))) {
    refuseContext(code, `Выбранный ${entity} больше не существует в актуальном состоянии.`, { entity }, 409);
  }
  const selected = new Set(selectors);
  return [...entries].filter(([selector]) => selected.has(selector)).map(([, entry]) => entry);
}
