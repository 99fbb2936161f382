/** The panels that edit mode shows below the workspaces. */

import type { WorkspaceRecord } from "../../../model/dashboard.ts";
import { createIconButton } from "../../ui/buttons.ts";
import { formatCount } from "../../ui/count.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { getArchivedWorkspaces } from "../document.ts";
import { closeEditor, openEditor } from "../editing/editors.ts";
import { render } from "../render.ts";
import { createWorkspaceForm } from "./workspace-form.ts";
import { createWorkspace, deleteArchivedWorkspace, restoreArchivedWorkspace } from "./workspaces.ts";

/** On the button that opens the panel; the focus returns to it. */
export const ADD_WORKSPACE_LABEL = "Добавить workspace";

export function openWorkspaceAddPanel(): void {
  const form = createWorkspaceForm({
    title: "",
    icon: "",
    iconLabel: "Выбрать иконку нового workspace",
    saveLabel: "Создать workspace",
    escapeClosesPickerFirst: true,
    async save(title, icon) {
      try {
        await createWorkspace(title, icon);
      } catch (error) {
        showErrorNotification(error, "Не удалось создать workspace.");
      }
    },
    cancel() {
      closeEditor(panel);
      render();
    },
  });
  const panel = createPanel(
    "Новый рабочий экран",
    "Создаст ещё один экран с тремя пустыми карточками.",
    element("div", { class: "settings-panel-form", "data-successor": ADD_WORKSPACE_LABEL }, ...form),
  );
  openEditor({ kind: "newWorkspace", ownerId: "", element: panel });
}

export function createArchivedWorkspacesPanel(): HTMLElement {
  const workspaces = getArchivedWorkspaces();
  const count = element("span", { class: "badge push-end" }, String(workspaces.length));
  return createPanel(
    "Архив workspace",
    "Архивные рабочие экраны скрыты из переключателя, но остаются в config.json.",
    element("div", { class: "archive-rows" }, ...workspaces.map(createArchiveRow)),
    count,
  );
}

function createPanel(title: string, text: string, content: HTMLElement, count?: HTMLElement): HTMLElement {
  return element(
    "section",
    { class: "panel settings-panel" },
    element(
      "div",
      { class: "form-heading" },
      element("h2", { class: "form-title" }, title),
      element("p", { class: "form-subtitle" }, text),
      count,
    ),
    content,
  );
}

function createArchiveRow(workspace: WorkspaceRecord): HTMLElement {
  const { id, title, icon, blocks } = workspace;
  const linksCount = blocks.reduce((count, card) => count + card.links.length, 0);
  const restoreButton = createIconButton("↩", "Восстановить workspace", "push-end");
  restoreButton.addEventListener("click", () => {
    whileBusy(restoreButton, () => restoreArchivedWorkspace(id)).catch((error) =>
      showErrorNotification(error, "Не удалось восстановить workspace."),
    );
  });
  const deleteButton = createIconButton("🗑", "Удалить workspace навсегда", "icon-button-danger");
  deleteButton.addEventListener("click", () => {
    whileBusy(deleteButton, () => deleteArchivedWorkspace(id)).catch((error) =>
      showErrorNotification(error, "Не удалось удалить workspace."),
    );
  });
  return element(
    "div",
    { class: "archive-row", role: "group", "aria-label": title },
    emoji(icon),
    element("span", { class: "archive-row-title", title }, title),
    element("span", { class: "form-subtitle" }, `${blocks.length} карточки · ${formatCount(linksCount, "ссылка")}`),
    restoreButton,
    deleteButton,
  );
}
