import type { EntityDelta, RecoveryPreview, RecoverySourceDescriptor } from "../../model/recovery.ts";

export interface ChangeSummary {
  added: number;
  removed: number;
  changed: number;
  total: number;
  /** Data that can't be read are compared with nothing: what a copy lacks of them is not counted. */
  hidesLosses: boolean;
}

export const HIDDEN_LOSSES =
  "Часть текущих данных не читается, поэтому не видно, чего из них нет в копии. Чем новее копия, тем меньше потеряется.";

/** The lists of what a restore would change, under their titles. A copy without tasks has none of tasks. */
export function getEntityDeltas({ changes }: RecoveryPreview) {
  const { config, tasks } = changes;
  const deltas: Record<string, AnyDelta | undefined> = {
    "Рабочие пространства": config.workspaces,
    Проекты: config.projects,
    Карточки: config.cards,
    Ссылки: config.links,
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
  cardTitle?: string;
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
  const { tasks } = preview.changes;
  const hidesLosses = preview.currentState.config.metrics === null || tasks?.revision.current === null;
  return { added, removed, changed, total: added + removed + changed, hidesLosses };
}

/**
 * Damaged tasks can only be replaced together with the settings of that time. Newer ones stay among the copies: those from
 * before a save, and the present ones where they are sound.
 */
export function leavesNewerSettings(preview: RecoveryPreview, sources: readonly RecoverySourceDescriptor[]): boolean {
  const { source, currentState } = preview;
  if (!source.composition.tasks || currentState.tasks.status === "ready") return false;
  const isNewer = ({ status, composition, createdAt }: RecoverySourceDescriptor) =>
    status.validity === "valid" && !composition.tasks && (createdAt ?? "") > (source.createdAt ?? "");
  return currentState.config.status === "ready" || sources.some(isNewer);
}

export function formatRemoved({ removed, hidesLosses }: ChangeSummary): string {
  if (!hidesLosses) return String(removed);
  return removed > 0 ? `не меньше ${removed}` : "неизвестно сколько";
}

/** The same in words, for the last question. */
export function getPreviewSummaryLines(preview: RecoveryPreview): string[] {
  const { config, tasks } = preview.target;
  const summary = getPreviewChangeSummary(preview);
  const { added, removed, changed } = summary;
  return [
    `После восстановления: рабочих пространств — ${config.workspaceCount}, проектов — ${config.projectCount}, задач — ${tasks?.taskCount ?? "—"}`,
    `Изменения: добавится — ${added}, изменится — ${changed}, удалится — ${formatRemoved(summary)}`,
    ...(removed > 0 ? [`Из текущего состояния исчезнет элементов: ${removed}`] : []),
  ];
}
