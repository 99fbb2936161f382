import type { ContextCatalog } from "../../../model/ai-bridge/context.ts";
import type { TaskStore } from "../../tasks/store/store.ts";

/** The tasks that the board shows, in its order; null while it shows other data than the catalogue was read from. */
export function collectBoardTaskIds(store: TaskStore, catalog: ContextCatalog | null): string[] | null {
  const { revision } = store.getState().snapshot;
  if (!catalog || revision === null || revision !== catalog.binding.taskRevision) return null;
  return store.getBoard().columns.flatMap(({ tasks }) => tasks.map(({ id }) => id));
}
