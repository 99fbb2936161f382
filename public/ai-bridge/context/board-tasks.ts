import type { ContextCatalog } from "../../../model/ai-bridge/context.ts";
import type { TaskStore } from "../../tasks/store.ts";

/** The tasks that the board shows, in its order; null while it shows other data than the catalogue was read from. */
export function collectBoardTaskIds(store: TaskStore, catalog: ContextCatalog | null): string[] | null {
  const { revision } = store.getState().snapshot;
  if (!catalog || revision === null || revision !== catalog.binding.taskRevision) return null;
  return store.getBoard().columns.flatMap(({ tasks }) => tasks.map(({ id }) => id));
}

/** True when this page has seen newer tasks: the server would refuse whatever is built on the catalogue. */
export function isOutdated(store: TaskStore, catalog: ContextCatalog): boolean {
  const { revision } = store.getState().snapshot;
  return revision !== null && revision !== catalog.binding.taskRevision;
}
