import { isSameJson } from "../../../model/json.ts";
import type { Priority, ProjectColor, TaskRecord } from "../../../model/tasks/state.ts";
import { getErrorMessage } from "../../ui/api-error.ts";
import { notify } from "../../ui/notifications.ts";
import type { TaskCommands } from "../commands.ts";
import { getEnabledDateFields } from "../query/query-state.ts";
import type { TaskStore } from "../store/store.ts";
import { formatTaskKey, PRIORITY_LABELS } from "../task-texts.ts";
import { createPatch, createPayload } from "./fields.ts";
import type { PanelOwner, Session } from "./session.ts";
import { findProblem } from "./validate-draft.ts";

/** They tell of success and failure themselves. */
export type DetailsCommands = Pick<
  TaskCommands,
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
  let isSending = false;

  /** One change at a time. Tasks that could not be loaded are asked for again first. */
  async function send<Reply>(session: Session, request: () => Promise<Reply>): Promise<Reply | null> {
    if (owner.isPending()) return null;
    isSending = true;
    try {
      await store.load();
      return owner.getSession() === session ? await request() : null;
    } catch (error) {
      notify(getErrorMessage(error, "Не удалось загрузить задачи."), { tone: "error", icon: "!", duration: 5000 });
      return null;
    } finally {
      isSending = false;
    }
  }

  /** Shows the first thing that is wrong, and leads to it. */
  function isValid(session: Session): boolean {
    const problem = findProblem(session.draft) ?? session.panel.findUnfinishedDate();
    session.message = problem?.message ?? "";
    if (!problem) return true;
    const { dates = [], draftKey } = problem;
    const enabled = getEnabledDateFields(owner.getSnapshot());
    const hidden = dates.filter((name) => !enabled.includes(name));
    session.blockingDates = [...session.blockingDates, ...hidden];
    owner.draw();
    session.panel.focusField(problem.field ?? hidden[0] ?? dates[0] ?? "title", draftKey);
    return false;
  }

  return {
    isSending: () => isSending,

    async createTask(session: Session, { openAfter = false } = {}): Promise<void> {
      if (session.task || owner.isPending() || !isValid(session)) return;
      const payload = createPayload(session.draft);
      const successMessage = openAfter ? "Task создан и открыт для редактирования." : "Task создан.";
      const reply = await send(session, () => commands.executeCreateTask(payload, { successMessage }));
      if (!reply || owner.getSession() !== session) return;
      if (openAfter) openSaved(reply.task, session.opener);
      else owner.close();
    },

    async saveTask(session: Session): Promise<void> {
      const { task } = session;
      if (!task || owner.isPending() || !isValid(session)) return;
      if (isSameJson(createPatch(session), {})) {
        notify("Изменений для сохранения нет.", { tone: "warning", icon: "i" });
        return;
      }
      const reply = await send(session, () => commands.executeUpdateTask(task.id, createPatch(session)));
      if (reply && owner.getSession() === session) owner.close();
    },

    async moveTask(session: Session): Promise<void> {
      const { task, draft } = session;
      const target = owner.getSnapshot().statuses.find(({ id }) => id === draft.statusId);
      if (!task || !target || target.id === task.statusId || target.terminalType === "trash") return;
      await send(session, () => commands.executeMove(task.id, target.id));
      session.panel.focusField("statusId"); // the button has nothing more to do
    },

    /** That of a stored task is saved at once, apart from all else that is typed. */
    async changePriority(session: Session, priority: Priority): Promise<void> {
      const { task, baseline } = session;
      session.draft.priority = priority;
      if (!task || priority === baseline.priority) return;
      const successMessage = `${formatTaskKey(task)}: приоритет изменён на ${PRIORITY_LABELS[priority]}.`;
      const reply = await send(session, () => commands.executeUpdateTask(task.id, { priority }, { successMessage }));
      if (!reply) session.draft.priority = session.baseline.priority;
      owner.draw();
    },

    async changeProjectColor(session: Session, projectId: string, color: ProjectColor): Promise<void> {
      const project = owner.getSnapshot().projects.find(({ id }) => id === projectId);
      if (!project || project.color === color) return;
      await send(session, () => commands.executeUpdateProjectColor(projectId, color));
      owner.draw();
    },
  };
}
