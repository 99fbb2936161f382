import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import { isSameJson } from "../../../model/json.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { refuseContext } from "./context-error.ts";
import { type ContextSnapshot, createSnapshot } from "./snapshot.ts";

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

/** What a request selects from. Refused when it was built on other data than the present ones. */
export function openSnapshot(context: TasksContext, { binding }: ValidatedContextRequest): ContextSnapshot {
  const snapshot = createSnapshot(context);
  const actual = snapshot.binding;
  if (isSameJson(binding, actual)) return snapshot;
  const message = "Состояние Quillet изменилось после загрузки Context Catalog. Постройте новый Preview.";
  const details = { expectedTaskRevision: binding.taskRevision, actualTaskRevision: actual.taskRevision };
  return refuseContext("AI_BRIDGE_CONTEXT_STALE", message, details, 409);
}
