import { isSameJson } from "../../model/json.ts";
import { collectProjectCatalog } from "../../model/tasks/selectors.ts";
import { page } from "./neighbours.ts";
import { dashboard } from "./state.ts";

/** Tasks show their projects as the dashboard names them: they are loaded again when it has changed a name or moved one. */
export function updateProjectsOfTasks(): void {
  const { store } = page.tasks;
  const { snapshot } = store.getState();
  if (snapshot.revision === null) return;
  const cards = [...collectProjectCatalog(dashboard.lastAuthoritativeConfig).values()];
  const shown = snapshot.projects
    .filter(({ detached }) => !detached)
    .map(({ id, title, icon, workspaceId, archived }) => ({ id, title, icon, workspaceId, archived }));
  if (!isSameJson(cards, shown)) store.reloadAuthoritative().catch((error) => console.error(error));
}
