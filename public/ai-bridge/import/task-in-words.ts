import type { NormalizedImportTask } from "../../../model/ai-bridge/tasks-import.ts";
import { DATE_FIELDS } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../../tasks/snapshot.ts";
import { DATE_LABELS, formatTaskDate } from "../../tasks/task-dates.ts";
import { PRIORITY_LABELS } from "../../tasks/task-texts.ts";

/** What a sound task of an answer will be like, as the board would show it: "To do · High · 🏠 Ремонт · Срок: 15 янв." */
export function describeTask(
  { statusRef, priority, projectRefs, dates, urlAttachments }: NormalizedImportTask,
  { statuses, projects }: Pick<TaskSnapshot, "statuses" | "projects">,
): string {
  const facts = [
    statuses.find(({ id }) => id === statusRef)?.label,
    PRIORITY_LABELS[priority],
    ...projects.filter(({ id }) => projectRefs.includes(id)).map(({ icon, title }) => `${icon} ${title}`.trim()),
    ...DATE_FIELDS.map(
      (field) =>
        dates[field] && `${DATE_LABELS[field]}:\u00a0${formatTaskDate(dates[field]).replaceAll(" ", "\u00a0")}`,
    ),
    urlAttachments.length > 0 && `Веб-ссылок: ${urlAttachments.length}`,
  ];
  return facts.filter(Boolean).join(" · ");
}
