/** The menu of a task: the way to move, complete and delete it that needs no pointer. */

import type { StatusRecord, TaskRecord } from "../../../model/tasks/state.ts";
import { choose, confirm, type DialogChoice } from "../../ui/choice-dialog.ts";
import { notify } from "../../ui/notifications.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import type { TaskStore } from "../store/store.ts";
import { formatTaskKey, formatTaskTitle } from "../task-texts.ts";
import type { TaskCommands } from "./commands.ts";

interface MenuTask {
  task: TaskRecord;
  key: string;
  title: string;
}

interface Action extends DialogChoice {
  run(menuTask: MenuTask): Promise<unknown>;
}

type Commands = Pick<TaskCommands, "execute" | "executeMove" | "trashTask" | "restoreTask" | "deleteTask">;

/** Makes the operation that opens the menu of a task. It settles when all that the user chose there is done. */
export function createTaskMenu({ store, commands }: { store: TaskStore; commands: Commands }) {
  const move: Action = {
    value: "move",
    label: "Переместить в…",
    description: "Выбрать другой рабочий статус",
    run: ({ task }) => moveToChosen(task.id, "Куда переместить задачу?"),
  };

  const reopen: Action = {
    value: "reopen",
    label: "Вернуть в работу…",
    description: "Выбрать активный workflow-статус",
    tone: "primary",
    run: ({ task }) => moveToChosen(task.id, "В какой статус вернуть задачу?"),
  };

  const complete = (done: StatusRecord): Action => ({
    value: "done",
    label: "Завершить",
    description: `Переместить в ${done.label}`,
    tone: "primary",
    run: ({ task, key }) => commands.executeMove(task.id, done.id, {}, { successMessage: `${key} завершён.` }),
  });

  const trash: Action = {
    value: "trash",
    label: "В корзину",
    description: "Задачу можно будет восстановить",
    tone: "danger-soft",
    async run({ task, key, title }) {
      const isConfirmed = await confirm({
        eyebrow: key,
        title: "Переместить задачу в Trash?",
        text: title,
        confirmLabel: "В корзину",
        description: "Задачу можно восстановить позже",
        danger: true,
      });
      if (isConfirmed) await commands.execute(() => commands.trashTask(task.id), `${key} перемещён в Trash.`);
    },
  };

  const restore: Action = {
    value: "restore",
    label: "Восстановить",
    description: "Вернуть в предыдущий рабочий статус",
    tone: "primary",
    run: ({ task, key }) => commands.execute(() => commands.restoreTask(task.id), `${key} восстановлен.`),
  };

  const deleteForGood: Action = {
    value: "delete",
    label: "Удалить навсегда",
    description: "Операцию нельзя отменить",
    tone: "danger",
    async run({ task, key, title }) {
      const isConfirmed = await confirm({
        eyebrow: key,
        title: "Удалить задачу навсегда?",
        text: `${title}. Это действие нельзя отменить.`,
        confirmLabel: "Удалить навсегда",
        description: "Task будет удалён из локального хранилища",
        danger: true,
      });
      if (isConfirmed) await commands.execute(() => commands.deleteTask(task.id), `${key} удалён навсегда.`);
    },
  };

  async function openTaskActions(taskId: string): Promise<void> {
    const { snapshot } = store.getState();
    const task = store.getTask(taskId, snapshot);
    const status = task && store.getStatusMap(snapshot).get(task.statusId);
    if (!task || !status) {
      notify("Task больше не существует в текущем состоянии.", { tone: "warning", icon: "!" });
      return;
    }
    const menuTask = { task, key: formatTaskKey(task), title: formatTaskTitle(task) };
    const actions = listActions(task, status, snapshot);
    const chosen = await choose({
      eyebrow: `${menuTask.key} · ${status.label}`,
      title: menuTask.title,
      text: "Выберите действие. Перетаскивание доступно на Kanban через маркер карточки.",
      choices: actions,
    });
    await actions.find(({ value }) => value === chosen)?.run(menuTask);
  }

  function listActions(task: TaskRecord, { terminalType }: StatusRecord, snapshot: TaskSnapshot): Action[] {
    if (terminalType === "trash") return [restore, deleteForGood];
    if (terminalType === "done") return [reopen];
    const done = store.getDoneStatus(snapshot);
    const actions = [trash];
    if (done && done.enabled !== false) actions.unshift(complete(done));
    if (listTargets(task, snapshot).length > 0) actions.unshift(move);
    return actions;
  }

  /** Another change may have landed while the menu was open, so the task is looked up anew. */
  async function moveToChosen(taskId: string, title: string): Promise<void> {
    const { snapshot } = store.getState();
    const task = store.getTask(taskId, snapshot);
    if (!task) return;
    const targetId = await chooseWorkingStatus(task, snapshot, title);
    if (targetId !== null) await commands.executeMove(taskId, targetId);
  }

  async function chooseWorkingStatus(task: TaskRecord, snapshot: TaskSnapshot, title: string): Promise<string | null> {
    const targets = listTargets(task, snapshot);
    if (targets.length === 0) {
      notify("Нет доступного рабочего статуса для перемещения.", { tone: "warning", icon: "!" });
      return null;
    }
    const isDefault = ({ id }: StatusRecord) => id === snapshot.settings.defaultStatusId;
    return choose({
      eyebrow: formatTaskKey(task),
      title,
      text: formatTaskTitle(task),
      choices: targets.map((status) => ({
        value: status.id,
        label: status.label,
        description: isDefault(status) ? "Статус по умолчанию" : "Рабочий статус",
        color: status.color,
      })),
    });
  }

  function listTargets(task: TaskRecord, snapshot: TaskSnapshot): StatusRecord[] {
    return store.getWorkingStatuses(snapshot).filter(({ id }) => id !== task.statusId);
  }

  return openTaskActions;
}
