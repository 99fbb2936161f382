import type { DashboardConfig, WorkspaceRecord } from "../../../model/dashboard.ts";
import { normalizeWorkspaceBlocks } from "../../../model/normalize-config.ts";
import { createUniqueWorkspaceId, createUniqueWorkspaceTitle } from "../../../model/workspace-ids.ts";
import { showConfirmDialog } from "../../ui/confirm-dialog.ts";
import { showNotification } from "../../ui/notifications.ts";
import { showStatus } from "../../ui/status-line.ts";
import {
  demand,
  findWorkspace,
  getActiveWorkspace,
  getOpenWorkspaces,
  workspaceContainsProjectCards,
} from "../document.ts";
import type { Seen } from "../editing/changed-elsewhere.ts";
import { closeEditor, closeUntouchedEditors, findEditor } from "../editing/editors.ts";
import { changeProjects } from "../project-lifecycle.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { dashboard } from "../state.ts";

/** Every window has its own place, and whatever can't be saved, every workspace can be looked at. */
export function showWorkspace({ id, title }: WorkspaceRecord): void {
  if (getActiveWorkspace()?.id === id) return;
  closeUntouchedEditors();
  dashboard.shownWorkspaceId = id;
  render();
  const rememberPlace = (draft: DashboardConfig) => {
    draft.activeWorkspaceId = id; // for the next start
  };
  saveAndRender(`Workspace: ${title}`, rememberPlace, { keepOnFailure: true }).catch((error) => console.warn(error));
}

export async function createWorkspace(title: string, icon: string): Promise<void> {
  const config = dashboard.currentConfig;
  if (!config) return;

  const uniqueTitle = createUniqueWorkspaceTitle(title, config.workspaces);
  const takenIds = new Set(config.workspaces.map((workspace) => workspace.id));
  const workspace: WorkspaceRecord = {
    id: createUniqueWorkspaceId(uniqueTitle, config.workspaces.length, takenIds),
    title: uniqueTitle,
    icon: icon.trim(),
    blocks: normalizeWorkspaceBlocks([]),
  };
  // The panel stays as it is until the workspace exists: after a failure the title need not be typed again.
  await saveAndRender(`Workspace создан: ${uniqueTitle}`, (draft) => {
    if (findWorkspace(workspace.id, draft)?.title !== uniqueTitle) draft.workspaces.push(workspace);
    draft.activeWorkspaceId = workspace.id;
  });
  // Only now: until its cards have their identifiers, nothing could be changed there. Who has gone on elsewhere stays there.
  const panel = findEditor("newWorkspace", "");
  const hasGoneOn = document.activeElement !== document.body && !panel?.contains(document.activeElement);
  if (!hasGoneOn) dashboard.shownWorkspaceId = workspace.id;
  closeEditor(panel);
  render();
}

export async function archiveWorkspace(workspaceId: string): Promise<void> {
  const open = getOpenWorkspaces();
  if (open.length <= 1) {
    showNotification({
      type: "warning",
      title: "Нельзя убрать последний workspace",
      message: "Сначала создай или восстанови ещё один рабочий экран.",
    });
    return;
  }
  const workspace = open.find(({ id }) => id === workspaceId);
  if (!workspace) return;

  const name = workspace.title;
  const isConfirmed = await showConfirmDialog({
    tone: "warning",
    title: "Убрать workspace в архив?",
    message: `"${name}" исчезнет из переключателя рабочих экранов.`,
    details: "Карточки и ссылки сохранятся в config.json. Workspace можно будет восстановить из архива.",
    confirmIcon: "📦",
    confirmLabel: "Убрать",
    cancelLabel: "Оставить",
  });
  if (!isConfirmed) return;

  await saveAndRender(`Workspace убран в архив: ${name}`, (draft) => setArchived(draft, workspaceId, true));
  showNotification({
    type: "success",
    title: "Workspace перемещён в архив",
    message: `"${name}" можно восстановить в режиме редактирования.`,
  });
}

export async function restoreArchivedWorkspace(workspaceId: string): Promise<void> {
  const workspace = findWorkspace(workspaceId);
  if (workspace?.archived !== true) return;

  dashboard.shownWorkspaceId = workspaceId;
  const saved = saveAndRender(`Workspace восстановлен: ${workspace.title}`, (draft) => {
    setArchived(draft, workspaceId, false);
    draft.activeWorkspaceId = workspaceId;
  });
  render(); // whoever goes on before it is saved would else be taken away from what they began
  await saved;
}

/** Deletes a workspace for good; true when that was done. */
export async function deleteArchivedWorkspace(workspaceId: string): Promise<boolean> {
  const workspace = findWorkspace(workspaceId);
  if (!workspace) return false;
  if (workspace.archived !== true) {
    showNotification({
      type: "warning",
      title: "Workspace ещё не в архиве",
      message: "Сначала убери его в архив, после этого станет доступно окончательное удаление.",
    });
    return false;
  }
  if (dashboard.currentConfig?.workspaces.length === 1) {
    showNotification({
      type: "warning",
      title: "Нельзя удалить последний workspace",
      message: "В Quillet должен остаться хотя бы один рабочий экран.",
    });
    return false;
  }
  return workspaceContainsProjectCards(workspace)
    ? deleteArchivedWorkspaceWithProjects(workspace)
    : deleteArchivedWorkspaceWithConfigSave(workspace);
}

export async function saveWorkspaceMeta(
  workspaceId: string,
  seen: Seen<Pick<WorkspaceRecord, "title" | "icon">>,
  newTitle: string,
  newIcon: string,
): Promise<void> {
  const config = dashboard.currentConfig;
  if (!config || !findWorkspace(workspaceId)) return;

  const uniqueTitle = createUniqueWorkspaceTitle(newTitle, config.workspaces, workspaceId);
  await saveAndRender(`Workspace обновлён: ${uniqueTitle}`, (draft) => {
    const workspace = demand(findWorkspace(workspaceId, draft));
    const { title, icon } = workspace;
    const wanted = { title: uniqueTitle, icon: newIcon.trim() };
    seen.check({ title, icon }, wanted);
    Object.assign(workspace, wanted);
  });
}

/** Its projects leave the dashboard, so the tasks that name them are settled in the same step. */
async function deleteArchivedWorkspaceWithProjects(workspace: WorkspaceRecord): Promise<boolean> {
  const name = workspace.title;
  const isDeleted = await changeProjects(
    { type: "delete_archived_workspace", workspaceId: workspace.id },
    { analysing: "Анализирую связи проектов...", cancelled: "Удаление отменено" },
    {
      eyebrow: "Удаление Workspace",
      title: `Удалить «${name}» навсегда?`,
      text: "Workspace и все его карточки исчезнут из Dashboard. Для связанных задач выберите безопасное решение.",
      description: "Операция сохранит config.json и tasks.json как единое согласованное изменение.",
      confirmLabel: "Удалить навсегда",
      cancelLabel: "Отмена",
      danger: true,
      confirmWhenNoResolution: true,
    },
  );
  if (!isDeleted) return false;
  showStatus(`Workspace удалён: ${name}`, "success");
  showNotification({
    type: "success",
    title: "Workspace удалён",
    message: `«${name}» удалён вместе с согласованным обновлением задач.`,
  });
  return true;
}

async function deleteArchivedWorkspaceWithConfigSave(workspace: WorkspaceRecord): Promise<boolean> {
  const name = workspace.title;
  const isConfirmed = await showConfirmDialog({
    tone: "danger",
    title: "Удалить workspace навсегда?",
    message: `"${name}" и все его карточки будут удалены из config.json.`,
    details: "В Workspace нет проектных карточек, поэтому задачи не затрагиваются.",
    confirmLabel: "Удалить навсегда",
    cancelLabel: "Отмена",
  });
  if (!isConfirmed) return false;

  await saveAndRender(`Workspace удалён: ${name}`, (draft) => {
    const current = findWorkspace(workspace.id, draft);
    if (current && !current.archived) throw new Error("Workspace восстановлен в другом окне, поэтому он не удалён.");
    draft.workspaces = draft.workspaces.filter(({ id }) => id !== workspace.id);
  });
  showNotification({
    type: "success",
    title: "Workspace удалён",
    message: `"${name}" удалён. Версия хранилища Task не изменилась.`,
  });
  return true;
}

/** When the active workspace goes into the archive, normalising makes the first open one active. */
function setArchived(draft: DashboardConfig, workspaceId: string, archived: boolean): void {
  const workspace = findWorkspace(workspaceId, draft);
  if (workspace) workspace.archived = archived;
}
