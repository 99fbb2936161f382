/** The changes of the projects that tasks belong to. */

import { isPlainObject } from "../../../model/json.ts";
import type * as Api from "../../../model/tasks/api.ts";
import type { ProjectColor } from "../../../model/tasks/state.ts";
import { refusal } from "../api-error.ts";
import type { TasksApi } from "../requests.ts";
import { editRecord, replaceProject, replaceSnapshot } from "../snapshot.ts";
import type { TaskStore } from "../store/store.ts";

export function createProjectChanges(api: TasksApi, store: TaskStore) {
  const current = () => store.getState().snapshot;

  return {
    updateProjectColor: (projectId: string, color: ProjectColor) =>
      store.mutate({
        action: "project-color",
        optimistic(draft) {
          const project = editRecord(draft.projects, projectId);
          if (project) project.color = color;
          else throw refusal("PROJECT_NOT_FOUND", "Проект для изменения цвета не найден.", { projectId });
        },
        request: (revision) => api.updateProjectAppearance(projectId, { color }, revision),
        reconcile: (draft, { project }) => replaceProject(draft, project),
      }),

    /** The server looks at what is stored. Should that be newer than the tasks here, they catch up before it matters. */
    async previewProjectLifecycle(operation: Api.LifecycleOperation): Promise<Api.LifecyclePreview> {
      await store.load();
      const preview = await api.previewProjectLifecycle(operation);
      if (preview.expectedRevision !== current().revision) await store.reloadAuthoritative();
      return preview;
    },

    async applyProjectLifecycle(preview: Api.LifecyclePreview, resolutions: Api.ProjectResolutions = {}) {
      if (!isPlainObject(preview)) {
        const message = "Результат предварительной проверки связей проекта отсутствует.";
        throw refusal("PROJECT_LIFECYCLE_PREVIEW_MISSING", message);
      }
      const { operation, expectedRevision, expectedConfigChecksum, previewToken } = preview;
      return store.mutate({
        action: "project-lifecycle",
        async request(actualRevision) {
          if (actualRevision !== expectedRevision) {
            const message = "Состояние Task изменилось после предварительной проверки. Выполните операцию повторно.";
            throw refusal("TASKS_REVISION_CONFLICT", message, { expectedRevision, actualRevision }, 409);
          }
          return api.applyProjectLifecycle({
            operation,
            resolutions,
            expectedRevision,
            expectedConfigChecksum,
            previewToken,
          });
        },
        reconcile(draft, { state }) {
          const message = "Операция со связями проекта не вернула актуальное состояние Task.";
          if (!state) throw refusal("TASK_MUTATION_RESPONSE_INVALID", message);
          replaceSnapshot(draft, state);
        },
        // A project without tasks changes the dashboard alone.
        mayKeepRevision: true,
      });
    },
  };
}
