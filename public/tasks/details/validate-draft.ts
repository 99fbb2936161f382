import { isPlainObject } from "../../../model/json.ts";
import { findDatesOutOfOrder } from "../../../model/tasks/dates.ts";
import { MAX_TITLE_LENGTH } from "../../../model/tasks/forms.ts";
import type { TasksApiError } from "../api-error.ts";
import { ATTACHMENTS } from "./choices.ts";
import type { AttachmentDraft, TaskDraft } from "./draft.ts";

export interface DraftProblem {
  message: string;
  /** The control to be mended, by its `data-task-details-field`. */
  field: string;
  /** The row that it stands in. */
  draftKey?: string;
}

/** The first thing that keeps the draft from being saved. */
export function findProblem(draft: TaskDraft): DraftProblem | null {
  const title = draft.title.trim();
  if (title === "") return { message: "Введите название Task.", field: "title" };
  if (title.length > MAX_TITLE_LENGTH) {
    return { message: `Название Task не должно быть длиннее ${MAX_TITLE_LENGTH} символов.`, field: "title" };
  }
  return findDateProblem(draft.dates) ?? draft.attachments.map(findAttachmentProblem).find(Boolean) ?? null;
}

/** The attachment that the server has refused, such as a file that is gone by now. */
export function findRefusedAttachment(error: unknown, { attachments }: TaskDraft): DraftProblem | null {
  const { message, details } = error as Partial<TasksApiError>;
  const refused = isPlainObject(details) && attachments.find(({ target }) => target.trim() === details.target);
  if (!refused) return null;
  const name = refused.title.trim() || refused.target.trim();
  return { message: `Вложение «${name}»: ${message}`, field: "attachmentTarget", draftKey: refused.draftKey };
}

export function isSafeHttpUrl(text: string): boolean {
  const address = text.trim();
  return URL.canParse(address) && /^https?:$/.test(new URL(address).protocol);
}

function findDateProblem(dates: TaskDraft["dates"]): DraftProblem | null {
  const pair = findDatesOutOfOrder(dates);
  if (!pair) return null;
  const isWithoutDueDate = dates.dueDate === null;
  return {
    message: isWithoutDueDate
      ? "Дата начала не может быть позже даты выпуска."
      : "Даты должны идти в порядке: дата начала ≤ срок ≤ дата выпуска.",
    field: pair[0],
  };
}

function findAttachmentProblem({ draftKey, type, title, target }: AttachmentDraft): DraftProblem | null {
  const { label } = ATTACHMENTS[type];
  if (target.trim() === "") return { message: `${label}: укажите target.`, field: "attachmentTarget", draftKey };
  if (title.trim().length > MAX_TITLE_LENGTH) {
    const message = `${label}: название не должно быть длиннее ${MAX_TITLE_LENGTH} символов.`;
    return { message, field: "attachmentTitle", draftKey };
  }
  if (type === "url" && !isSafeHttpUrl(target)) {
    const message = "URL attachment должен содержать корректный HTTP или HTTPS адрес.";
    return { message, field: "attachmentTarget", draftKey };
  }
  return null;
}
