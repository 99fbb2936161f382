import type { TaskRecord } from "../../../model/tasks/state.ts";
import { confirm } from "../../ui/choice-dialog.ts";
import { focusLater } from "../../ui/focus-later.ts";
import { notify } from "../../ui/notifications.ts";
import { askBeforeLeaving } from "../../ui/unsaved-input.ts";
import type { TaskStore, TaskStoreState } from "../store/store.ts";
import { formatTaskKey } from "../task-texts.ts";
import { createAttachmentCommands } from "./attachment-commands.ts";
import { createDraft, createEmptyDraft, type TaskDraft } from "./draft.ts";
import { hasDraftChanges, hasExplicitChanges } from "./draft-changes.ts";
import { findStatusForNewTask, followStore, turnIntoNewTask } from "./follow-store.ts";
import { createPanel } from "./panel.ts";
import { listenToPanel } from "./panel-events.ts";
import { createSaving, type DetailsCommands } from "./saving.ts";
import type { PanelOwner, Session } from "./session.ts";
import type { DetailsView } from "./view.ts";

export interface DetailsSurroundings {
  store: TaskStore;
  commands: DetailsCommands;
  /** Hears that the panel for a new task is gone: the store does not know of it. */
  onClose(): void;
}

type CloseOptions = { restoreFocus?: boolean };

export type TaskDetails = ReturnType<typeof createTaskDetails>;

/** The panel in which a task is read and edited, and a new one written, over the screen of the board. */
export function createTaskDetails(root: HTMLElement, { store, commands, onClose }: DetailsSurroundings) {
  let session: Session | null = null;
  let closeQuestion: Promise<boolean> | null = null;

  const owner: PanelOwner = { getSession: () => session, draw, close };
  const saving = createSaving(owner, { store, commands, openSaved });
  const attachments = createAttachmentCommands(owner, commands);
  listenToPanel(root, owner, { ...saving, ...attachments, requestClose });
  askBeforeLeaving(() => session !== null && holdsUnsaved(session));

  function draw(): void {
    session?.panel.update({ ...session, progress: session.sending ?? getProgress(store.getState()) });
  }

  function open(task: TaskRecord | null, draft: TaskDraft, opener: Element | null, baseline = draft): Session {
    const panel = createPanel(task === null);
    if (session) {
      panel.element.classList.add("is-continued");
      session.panel.element.replaceWith(panel.element);
    } else {
      root.append(panel.element);
    }
    const { snapshot } = store.getState();
    session = { task, draft, baseline, snapshot, sending: null, message: "", elsewhere: "", panel, opener };
    draw();
    panel.focusField("title");
    return session;
  }

  function openSaved(task: TaskRecord, opener: Element | null): void {
    open(task, createDraft(task), opener);
    store.setSelectedTaskId(task.id);
  }

  function close({ restoreFocus = true }: CloseOptions = {}): void {
    if (!session) return;
    const closed = session;
    session = null;
    closed.panel.element.remove();
    if (closed.task) store.setSelectedTaskId(null);
    else onClose();
    if (restoreFocus) void focusLater(() => findWayBack(root, closed));
  }

  async function requestClose(options: CloseOptions = {}): Promise<boolean> {
    if (!session) return true;
    if (session.sending) {
      notify("Дождитесь завершения текущего сохранения.", { tone: "warning", icon: "…" });
      return false;
    }
    if (!holdsUnsaved(session)) {
      close(options);
      return true;
    }
    closeQuestion ??= askToClose(session, options).finally(() => {
      closeQuestion = null;
    });
    return closeQuestion;
  }

  async function askToClose({ task }: Session, options: CloseOptions): Promise<boolean> {
    const isConfirmed = await confirm({
      eyebrow: task ? formatTaskKey(task) : "Новый task",
      title: "Закрыть без сохранения?",
      text: "Несохранённые изменения названия, описания, дат, проектов или вложений будут потеряны.",
      confirmLabel: "Закрыть без сохранения",
      description: "Вернуться к Kanban",
      danger: true,
    });
    if (isConfirmed) close(options);
    return session === null;
  }

  return {
    /** Brings the panel in line with the store, after each of its changes. */
    render(): void {
      const { selectedTaskId } = store.getState().ui;
      const selected = selectedTaskId === null ? null : store.getTask(selectedTaskId);
      const isOther = selected !== null && selected.id !== session?.task?.id;
      if (isOther && !(session && holdsUnsaved(session))) openSaved(selected, document.activeElement);
      if (!session) return;
      const outcome = followStore(session, store);
      if (outcome === "gone") close({ restoreFocus: false });
      if (outcome === "lost") {
        const { draft, baseline } = turnIntoNewTask(session);
        open(null, draft, session.opener, baseline).message =
          "Task больше не существует. Введённое осталось здесь: его можно сохранить как новый task.";
      }
      draw();
    },

    /** True when the panel now shows that task. */
    async openTask(taskId: string, opener: Element | null = document.activeElement): Promise<boolean> {
      if (!(await requestClose({ restoreFocus: false }))) return false;
      const task = store.getTask(taskId);
      if (task) openSaved(task, opener);
      else notify("Task больше не существует в текущем состоянии.", { tone: "warning", icon: "!" });
      return task !== null;
    },

    /** True when the panel now waits for a new task. */
    async openCreate(wantedStatusId?: string | null, opener: Element | null = document.activeElement) {
      if (!(await requestClose({ restoreFocus: false }))) return false;
      const { snapshot } = store.getState();
      const statusId = findStatusForNewTask(snapshot, wantedStatusId);
      if (statusId === null) {
        notify("Нет доступного статуса для нового task.", { tone: "warning", icon: "!" });
        return false;
      }
      open(null, createEmptyDraft(snapshot, statusId), opener);
      return true;
    },

    isOpen: (): boolean => session !== null,
    /** False when it stays open: for the sake of unsaved changes, or of a save that is under way. */
    requestClose,

    /** True when the key was meant for the panel. */
    handleEscape(): boolean {
      if (!session) return false;
      void requestClose();
      return true;
    },
  };
}

/** Whether closing the panel would lose something. The priority of a stored task is on its way as soon as it is chosen. */
function holdsUnsaved(session: Session): boolean {
  const hasChanges = session.task ? hasExplicitChanges(session) : hasDraftChanges(session);
  return hasChanges || session.panel.findUnfinishedDate() !== null;
}

function getProgress({ mutation, snapshot }: TaskStoreState): DetailsView["progress"] {
  if (mutation.pending) return mutation.action === "create" ? "creating" : "saving";
  return snapshot.revision === null ? "unloaded" : "ready";
}

/** The element that opened the panel, or what is nearest to it now. */
function findWayBack(root: HTMLElement, { opener, task }: Session): HTMLElement | undefined {
  const card = root.querySelector(`[data-task-open][data-task-id="${task?.id}"]`);
  const column = root.querySelector(`.tasks-kanban-column[data-status-id="${task?.statusId}"]`);
  const createButton = root.querySelector('[data-tasks-board-action="create-task"]');
  const places = [opener, card, column, createButton];
  return places.find((place) => place?.isConnected) as HTMLElement | undefined;
}
