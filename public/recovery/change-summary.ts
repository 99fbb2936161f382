import type { EntityDelta, RecoveryPreview } from "../../model/recovery.ts";

export interface ChangeSummary {
  added: number;
  removed: number;
  changed: number;
  total: number;
}

/** The lists of what a restore would change, under their titles. A copy without tasks has the first two only. */
export function getEntityDeltas({ changes }: RecoveryPreview) {
  const { config, tasks } = changes;
  const deltas: Record<string, AnyDelta | undefined> = {
    "Рабочие пространства": config.workspaces,
    Проекты: config.projects,
    Задачи: tasks?.tasks,
    "Статусы задач": tasks?.statuses,
    "Цвета проектов": tasks?.projectAppearance,
  };
  return Object.entries(deltas).filter((entry): entry is [string, AnyDelta] => entry[1] !== undefined);
}

/** What the lists tell of their things, whatever these are. */
export interface AnyItem {
  id: string;
  title: string;
  key?: string;
  workspaceTitle?: string;
  statusLabel?: string;
}

export type AnyDelta = EntityDelta<AnyItem>;

/** How much a restore would change in all. */
export function getPreviewChangeSummary(preview: RecoveryPreview): ChangeSummary {
  const deltas = getEntityDeltas(preview).map(([, delta]) => delta);
  const sum = (count: (delta: AnyDelta) => number) => deltas.reduce((total, delta) => total + count(delta), 0);
  const added = sum(({ addedCount }) => addedCount);
  const removed = sum(({ removedCount }) => removedCount);
  const changed = sum(({ changedCount }) => changedCount) + (preview.changes.tasks?.settings.changed ? 1 : 0);
  return { added, removed, changed, total: added + removed + changed };
}

/** The same in words, for the last question. */
export function getPreviewSummaryLines(preview: RecoveryPreview): string[] {
  const { config, tasks } = preview.target;
  const { added, removed, changed } = getPreviewChangeSummary(preview);
  return [
    `После восстановления: рабочих пространств — ${config.workspaceCount}, проектов — ${config.projectCount}, задач — ${tasks?.taskCount ?? "—"}`,
    `Изменения: добавится — ${added}, изменится — ${changed}, удалится — ${removed}`,
    ...(removed > 0 ? [`Из текущего состояния исчезнет элементов: ${removed}`] : []),
  ];
}
