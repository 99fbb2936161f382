import type { WorkspaceRecord } from "../../../model/dashboard.ts";
import { createButton, createIconButton, labelButton, setPressed } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { emoji, icon } from "../../ui/icons.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { getActiveWorkspace } from "../document.ts";
import { render } from "../render.ts";
import { closeCardEditors, dashboard } from "../state.ts";
import { createWorkspaceForm, reopenWorkspaceForm } from "./workspace-form.ts";
import { archiveWorkspace, saveWorkspaceMeta, switchActiveWorkspace } from "./workspaces.ts";

export const ADD_WORKSPACE_LABEL = "Добавить workspace";
const EDIT_LABEL = "Редактировать текущий workspace";

/** The workspaces to choose from and, in edit mode, the tools of the current one. */
export function createWorkspaceSwitcher(): HTMLElement {
  const { currentConfig, isEditMode } = dashboard;
  const workspace = getActiveWorkspace();
  const open = currentConfig?.workspaces.filter(({ archived }) => archived !== true) ?? [];
  return element(
    "section",
    { class: "workspace-switcher", "data-onboarding-id": "dashboard-workspace" },
    element(
      "div",
      { class: "workspace-choice" },
      element("span", { class: "workspace-label" }, "Рабочий экран"),
      element(
        "div",
        { class: "workspace-list", role: "group", "aria-label": "Выбор рабочего экрана" },
        ...open.map(createSwitchButton),
        isEditMode && createAddButton(),
      ),
    ),
    // Last, as on the screen: the workspaces keep their places when editing begins.
    element("div", { class: "workspace-info" }, ...createCurrentWorkspace(workspace)),
  );
}

function createCurrentWorkspace(workspace: WorkspaceRecord | undefined): HTMLElement[] {
  const { isEditMode, activeWorkspaceEditId } = dashboard;
  if (isEditMode && workspace && activeWorkspaceEditId === workspace.id)
    return [createInlineWorkspaceEditor(workspace)];

  const name = element(
    "span",
    { class: "workspace-current" },
    workspace && emoji(workspace.icon),
    " ",
    element("span", { class: "workspace-button-title", title: workspace?.title }, workspace?.title ?? "Workspace"),
  );
  return isEditMode && workspace ? [name, createEditButton(workspace), createArchiveButton(workspace)] : [name];
}

function createSwitchButton({ id, title, icon }: WorkspaceRecord): HTMLElement {
  const button = createButton(
    "workspace-button",
    emoji(icon),
    element("span", { class: "workspace-button-title" }, title),
  );
  labelButton(button, `Открыть workspace: ${title}`);
  setPressed(button, id === dashboard.currentConfig?.activeWorkspaceId);
  button.dataset.workspaceId = id;
  button.addEventListener("click", () => {
    switchActiveWorkspace(id).catch((error) => showErrorNotification(error, "Не удалось переключить workspace."));
  });
  return button;
}

function createAddButton(): HTMLElement {
  const button = createButton("workspace-button", icon("＋"), "Новый");
  labelButton(button, ADD_WORKSPACE_LABEL);
  button.disabled = dashboard.isChangingWorkspaces;
  button.addEventListener("click", () => {
    closeOtherEditors();
    dashboard.isWorkspaceAddOpen = !dashboard.isWorkspaceAddOpen;
    render();
  });
  return button;
}

function createEditButton(workspace: WorkspaceRecord): HTMLElement {
  const button = createIconButton("✎", EDIT_LABEL);
  button.addEventListener("click", () => {
    closeOtherEditors();
    dashboard.isWorkspaceAddOpen = false;
    dashboard.activeWorkspaceEditId = workspace.id;
    render();
  });
  return button;
}

function createArchiveButton(workspace: WorkspaceRecord): HTMLElement {
  const button = createButton("settings-button button-small", icon("📦"), "Убрать");
  labelButton(button, "Убрать workspace в архив");
  button.ariaDisabled = String(dashboard.isChangingWorkspaces); // not `disabled`, which would take the focus away
  button.addEventListener("click", () => {
    archiveWorkspace(workspace.id).catch((error) =>
      showErrorNotification(error, "Не удалось убрать workspace в архив."),
    );
  });
  return button;
}

function createInlineWorkspaceEditor({ id, title, icon }: WorkspaceRecord): HTMLElement {
  const editor = element(
    "div",
    { class: "workspace-editor", "data-successor": EDIT_LABEL },
    ...createWorkspaceForm({
      title,
      icon,
      iconLabel: "Выбрать иконку workspace",
      saveLabel: "Сохранить workspace",
      isPickerOpen: dashboard.activeWorkspaceIconPickerId === id,
      onPickerToggled(isOpen) {
        dashboard.activeWorkspaceIconPickerId = isOpen ? id : null;
      },
      escapeClosesPickerFirst: false,
      async save(newTitle, newIcon) {
        try {
          await saveWorkspaceMeta(id, newTitle, newIcon);
        } catch (error) {
          // What has been typed still stands there, to be saved once more.
          if (editor.isConnected) dashboard.activeWorkspaceEditId = id;
          else reopenWorkspaceForm(error, newTitle, newIcon, () => openEditor(id));
          showErrorNotification(error, "Не удалось сохранить workspace.");
        }
      },
      cancel() {
        dashboard.activeWorkspaceEditId = null;
        dashboard.activeWorkspaceIconPickerId = null;
        render();
      },
    }),
  );
  return editor;
}

function openEditor(workspaceId: string): boolean {
  if (getActiveWorkspace()?.id !== workspaceId) return false;
  dashboard.activeWorkspaceEditId = workspaceId;
  return true;
}

function closeOtherEditors(): void {
  closeCardEditors();
  dashboard.isAppTitleEditing = false;
}
