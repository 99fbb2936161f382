import { isSameJson } from "../../../model/json.ts";
import type { Priority, ProjectColor, StatusRecord, TaskRecord } from "../../../model/tasks/state.ts";
import { notify } from "../../ui/notifications.ts";
import type { TaskCommands } from "../actions/commands.ts";
import type { TaskStore } from "../store/store.ts";
import { formatTaskKey, PRIORITY_LABELS } from "../task-texts.ts";
import { createDraft } from "./draft.ts";
import { createPatch, createPayload } from "./draft-changes.ts";
import type { PanelOwner, Session } from "./session.ts";
import { type DraftProblem, findProblem, findRefusedAttachment } from "./validate-draft.ts";

/** They tell of success and failure themselves. */
export type DetailsCommands = Pick<
  TaskCommands,
  | "execute"
  | "executeCreateTask"
  | "executeUpdateTask"
  | "executeMove"
  | "executeUpdateProjectColor"
  | "executeSelectAttachmentPath"
  | "executeOpenAttachment"
>;

interface SavingSurroundings {
  store: TaskStore;
  commands: DetailsCommands;
  openSaved(task: TaskRecord, opener: Element | null): void;
}

/** Sends what the panel changes. A failure leaves the panel open with all that was typed. */
export function createSaving(owner: PanelOwner, { store, commands, openSaved }: SavingSurroundings) {
  /** Sends the panel once the changes that are under way have ended: they may have touched the same task. */
  async function submit(session: Session, sending: Session["sending"], send: () => Promise<void>): Promise<void> {
    session.sending = sending;
    owner.draw();
    try {
      const isLoaded = await commands.execute(store.whenSettled);
      if (isLoaded && owner.getSession() === session) await send();
    } finally {
      session.sending = null;
      owner.draw();
    }
  }

  /** Shows the first thing that is wrong, and leads to it. */
  function isValid(session: Session): boolean {
    const problem = findProblem(session.draft) ?? session.panel.findUnfinishedDate();
    session.message = "";
    session.panel.updateButtons(session); // what is still wrong is read out again
    if (problem) showProblem(session, problem);
    return problem === null;
  }

  function showProblem(session: Session, { message, field, draftKey }: DraftProblem): void {
    session.message = message;
    owner.draw();
    session.panel.focusField(field, draftKey);
  }

  /** Names the file that the server no longer finds, say. */
  const tellRefusal = (session: Session) => (error: unknown) => {
    const problem = findRefusedAttachment(error, session.draft);
    if (problem) showProblem(session, problem);
  };

  /** A task that nobody can see looks as if it had not been made. */
  function tellIfHidden({ id }: TaskRecord): void {
    const isInSight = store.getBoard().columns.some(({ tasks }) => tasks.some((task) => task.id === id));
    if (!isInSight) notify("На доске новый task скрывают поиск или фильтры.", { icon: "i" });
  }

  async function saveChanges(session: Session, task: TaskRecord): Promise<void> {
    if (session.elsewhere) {
      session.message = `${session.elsewhere}\nЕщё раз «Сохранить» заменит это.`;
      session.elsewhere = "";
      return;
    }
    const patch = createPatch(session);
    const successMessage = `${formatTaskKey(task)} сохранён.`;
    // A save whose answer was lost may have arrived after all.
    if (isSameJson(patch, {})) notify(successMessage, { tone: "success" });
    else if (!(await update(session, task, patch, successMessage))) return;

    const target = findChosenStatus(session);
    if (!target || (await commands.executeMove(task.id, target.id))) owner.close();
    else session.message = `Изменения сохранены, но в «${target.label}» task не перемещён.`;
  }

  async function update(
    session: Session,
    task: TaskRecord,
    patch: ReturnType<typeof createPatch>,
    successMessage: string,
  ): Promise<boolean> {
    const onFailure = tellRefusal(session);
    const reply = await commands.executeUpdateTask(task.id, patch, { successMessage, onFailure });
    if (!reply) {
      session.elsewhere = ""; // what has come with the refusal is in sight
      return false;
    }
    session.baseline = createDraft(reply.task);
    session.draft = { ...session.baseline, statusId: session.draft.statusId };
    return true;
  }

  /** Where the user wants to have the task, if it isn't there. */
  function findChosenStatus({ task, draft, snapshot }: Session): StatusRecord | null {
    const target = snapshot.statuses.find(({ id }) => id === draft.statusId);
    return target && target.id !== task?.statusId && target.terminalType !== "trash" ? target : null;
  }

  return {
    async createTask(session: Session, { openAfter = false } = {}): Promise<void> {
      if (session.task || !isValid(session)) return;
      await submit(session, "creating", async () => {
        const successMessage = openAfter ? "Task создан и открыт для редактирования." : "Task создан.";
        const onFailure = tellRefusal(session);
        const reply = await commands.executeCreateTask(createPayload(session.draft), { successMessage, onFailure });
        if (!reply) return;
        if (openAfter) {
          openSaved(reply.task, session.opener);
        } else {
          owner.close();
          tellIfHidden(reply.task);
        }
      });
    },

    async saveTask(session: Session): Promise<void> {
      const { task } = session;
      if (!task || !isValid(session)) return;
      if (isSameJson(createPatch(session), {})) {
        notify("Изменений для сохранения нет.", { tone: "warning", icon: "i" });
        return;
      }
      await submit(session, "saving", () => saveChanges(session, task));
    },

    async moveTask(session: Session): Promise<void> {
      const { task } = session;
      const target = findChosenStatus(session);
      if (!task || !target) return;
      session.message = ""; // may say that it was not moved
      await commands.executeMove(task.id, target.id);
      // The button has nothing more to do. Who types elsewhere by now stays there.
      const { activeElement } = document;
      if (activeElement === document.body || activeElement?.matches(":disabled")) session.panel.focusField("statusId");
    },

    /** That of a stored task is saved at once, apart from all else that is typed. */
    async changePriority(session: Session, priority: Priority): Promise<void> {
      const { task } = session;
      const before = session.draft.priority; // may still be on its way: the choice that counts is the last one
      session.draft = { ...session.draft, priority };
      if (!task || priority === before) return;
      const successMessage = `${formatTaskKey(task)}: приоритет изменён на ${PRIORITY_LABELS[priority]}.`;
      const reply = await commands.executeUpdateTask(task.id, { priority }, { successMessage });
      if (!reply && session.draft.priority === priority) {
        session.draft = { ...session.draft, priority: session.baseline.priority };
      }
      owner.draw();
    },

    async changeProjectColor(projectId: string, color: ProjectColor): Promise<void> {
      await commands.executeUpdateProjectColor(projectId, color);
      owner.draw();
    },
  };
}
