import type { ContextCatalogLists, SelectionList } from "../../../model/ai-bridge/context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";

export type GroupKey = Exclude<keyof ContextCatalogLists, "statuses">;
export type CatalogItem<Key extends GroupKey = GroupKey> = ContextCatalogLists[Key][number];

export interface Group {
  key: GroupKey;
  /** Where the selection keeps what is ticked here. */
  list: SelectionList;
  title: string;
  /** Waits under "Дополнительные данные". */
  isExtra?: boolean;
}

/** What can be chosen for a request, in the order in which it is shown. */
export const GROUPS: Readonly<Record<AiBridgeDomain, readonly Group[]>> = {
  tasks: [
    { key: "tasks", list: "taskIds", title: "Задачи" },
    { key: "projects", list: "projectIds", title: "Проекты" },
    { key: "workspaces", list: "workspaceIds", title: "Рабочие пространства", isExtra: true },
    { key: "cards", list: "cardIds", title: "Карточки главного экрана", isExtra: true },
    { key: "cardUrls", list: "cardLinkSelectors", title: "Веб-ссылки из карточек", isExtra: true },
    { key: "taskAttachments", list: "taskAttachmentSelectors", title: "Вложения задач", isExtra: true },
  ],
  cards: [
    { key: "workspaces", list: "workspaceIds", title: "Рабочие пространства" },
    { key: "cards", list: "cardIds", title: "Карточки" },
    { key: "cardLinks", list: "cardLinkSelectors", title: "Существующие ссылки" },
    { key: "tasks", list: "taskIds", title: "Связанные задачи", isExtra: true },
  ],
};
