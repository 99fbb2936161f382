import type { EntityDelta, RecoveryPreview } from "../../model/recovery.ts";
import { hasSoundTasks } from "./state.ts";

export interface ChangeSummary {
  added: number;
  removed: number;
  changed: number;
  total: number;
}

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
  return { added, removed, changed, total: added + removed + changed };
}

/** Data that can't be read are compared with nothing: what a copy lacks of them is not counted. */
export function formatRemoved({ currentState }: RecoveryPreview, { removed }: ChangeSummary): string {
  const isKnown = currentState.config.status === "ready" && hasSoundTasks(currentState);
  return isKnown ? String(removed) : "неизвестно сколько";
}

/** The same in words, for the last question. */
export function getPreviewSummaryLines(preview: RecoveryPreview): string[] {
  const { config, tasks } = preview.target;
  const summary = getPreviewChangeSummary(preview);
  const { added, removed, changed } = summary;
  return [
    `После восстановления: рабочих пространств — ${config.workspaceCount}, проектов — ${config.projectCount}, задач — ${tasks?.taskCount ?? "—"}`,
    `Изменения: добавится — ${added}, изменится — ${changed}, удалится — ${formatRemoved(preview, summary)}`,
    ...(removed > 0 ? [`Из текущего состояния исчезнет элементов: ${removed}`] : []),
  ];
}
