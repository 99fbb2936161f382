import type { WorkspaceRecord } from "../../../model/dashboard.ts";
import { createButton, createIconButton, labelButton, setPressed } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { emoji, icon } from "../../ui/icons.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { findWorkspace, getActiveWorkspace, getOpenWorkspaces } from "../document.ts";
import { rememberSeen } from "../editing/changed-elsewhere.ts";
import { closeEditor, closeOrContinue, findEditor, openEditor } from "../editing/editors.ts";
import { render } from "../render.ts";
import { dashboard } from "../state.ts";
import { createWorkspaceForm } from "./workspace-form.ts";
import { ADD_WORKSPACE_LABEL, openWorkspaceAddPanel } from "./workspace-panels.ts";
import { archiveWorkspace, saveWorkspaceMeta, showWorkspace } from "./workspaces.ts";

const EDIT_LABEL = "Редактировать текущий workspace";

/** The workspaces to choose from and, in edit mode, the tools of the current one. */
export function createWorkspaceSwitcher(): HTMLElement {
  const workspace = getActiveWorkspace();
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
        ...getOpenWorkspaces().map(createSwitchButton),
        dashboard.isEditMode && createAddButton(),
      ),
    ),
    // Last, as on the screen: the workspaces keep their places when editing begins.
    element("div", { class: "workspace-info" }, ...createCurrentWorkspace(workspace)),
  );
}

function createCurrentWorkspace(workspace: WorkspaceRecord | undefined): HTMLElement[] {
  const { isEditMode } = dashboard;
  const editor = workspace && findEditor("workspace", workspace.id);
  if (editor) return [editor];

  const name = element(
    "span",
    { class: "workspace-current" },
    workspace && emoji(workspace.icon),
    " ",
    element("span", { class: "workspace-button-title", title: workspace?.title }, workspace?.title ?? "Workspace"),
  );
  return isEditMode && workspace ? [name, createEditButton(workspace), createArchiveButton(workspace)] : [name];
}

function createSwitchButton(workspace: WorkspaceRecord): HTMLElement {
  const { id, title, icon } = workspace;
  const button = createButton(
    "workspace-button",
    emoji(icon),
    element("span", { class: "workspace-button-title" }, title),
  );
  labelButton(button, `Открыть workspace: ${title}`);
  setPressed(button, id === getActiveWorkspace()?.id);
  button.dataset.workspaceId = id;
  button.addEventListener("click", () => showWorkspace(workspace));
  return button;
}

function createAddButton(): HTMLElement {
  const button = createButton("workspace-button", icon("＋"), "Новый");
  labelButton(button, ADD_WORKSPACE_LABEL);
  button.addEventListener("click", () => {
    if (!closeOrContinue("newWorkspace", "")) openWorkspaceAddPanel();
  });
  return button;
}

function createEditButton({ id }: WorkspaceRecord): HTMLElement {
  const button = createIconButton("✎", EDIT_LABEL);
  button.addEventListener("click", () => editWorkspace(id));
  return button;
}

function createArchiveButton(workspace: WorkspaceRecord): HTMLElement {
  const button = createButton("settings-button button-small", icon("📦"), "Убрать");
  labelButton(button, "Убрать workspace в архив");
  button.addEventListener("click", () => {
    whileBusy(button, () => archiveWorkspace(workspace.id)).catch((error) =>
      showErrorNotification(error, "Не удалось убрать workspace в архив."),
    );
  });
  return button;
}

function editWorkspace(id: string): void {
  const workspace = findWorkspace(id);
  if (!workspace) return; // another window has deleted it a moment ago
  const { title, icon } = workspace;
  const seen = rememberSeen({ title, icon }, (current) => `${current.icon} ${current.title}`);
  const close = () => {
    closeEditor(editor);
    render();
  };
  const form = createWorkspaceForm({
    title,
    icon,
    iconLabel: "Выбрать иконку workspace",
    saveLabel: "Сохранить workspace",
    escapeClosesPickerFirst: false,
    async save(newTitle, newIcon) {
      try {
        await saveWorkspaceMeta(id, seen, newTitle, newIcon);
        close();
      } catch (error) {
        showErrorNotification(error, "Не удалось сохранить workspace.");
      }
    },
    cancel: close,
  });
  const editor = element("div", { class: "workspace-editor", "data-successor": EDIT_LABEL }, ...form);
  openEditor({ kind: "workspace", ownerId: id, element: editor });
}
