/**
 * What another window has saved in the very fields that are being edited here. Both can't stay: the user sees the other
 * text before a save puts the draft in its place.
 */

import { DATE_FIELDS } from "../../../model/tasks/state.ts";
import { element } from "../../ui/element.ts";
import { DATES } from "./choices.ts";
import type { TaskDraft } from "./draft.ts";
import { formatDateOnly } from "./task-facts.ts";
import { listTexts } from "./text-fields.ts";
import type { Editing, Part, Parts, Section } from "./view.ts";

export function listParts(draft: TaskDraft): Parts {
  const attachments = draft.attachments.filter(({ id }) => id !== undefined);
  return new Map([
    ...listTexts(draft).map(({ name, caption, text }): [string, Part] => [name, { caption, text: text.trim() }]),
    ...DATE_FIELDS.map((name): [string, Part] => [
      name,
      { caption: DATES[name].label, text: formatDateOnly(draft.dates[name] ?? "") },
    ]),
    ...attachments.map(({ id, title, target }): [string, Part] => [
      `attachment ${id}`,
      { caption: "Вложение", text: `${title.trim()}\n${target.trim()}`.trim() },
    ]),
  ]);
}

/** What the user has seen of each part: the newest text, and where they edit, the one from which they began. */
export function followSeen({ draft, baseline, seen }: Editing, now: TaskDraft): Parts {
  const mine = listParts(draft);
  const before = listParts(baseline);
  const isEdited = (name: string) => mine.get(name)?.text !== before.get(name)?.text;
  return new Map([...listParts(now)].map(([name, part]) => [name, isEdited(name) ? (seen.get(name) ?? part) : part]));
}

export function findSavedElsewhere({ task, draft, baseline, seen }: Editing): Part[] {
  if (!task) return [];
  const mine = listParts(draft);
  const isReplaced = ([name, { text }]: [string, Part]) =>
    mine.get(name)?.text !== text && seen.get(name)?.text !== text;
  return [...listParts(baseline)].filter(isReplaced).map(([, part]) => part);
}

export function createSavedElsewhere(): Section {
  const list = element("dl", { class: "tasks-details-elsewhere-list" });
  const notice = element(
    "section",
    { class: "tasks-details-elsewhere", role: "status" },
    element("p", {}, "Пока шла правка, это же сохранили в другом окне:"),
    list,
  );
  let shown = "";
  return {
    element: notice,
    update(view) {
      const parts = findSavedElsewhere(view);
      notice.hidden = parts.length === 0;
      const text = JSON.stringify(parts);
      if (text === shown) return;
      shown = text;
      list.replaceChildren(
        ...parts.flatMap(({ caption, text }) => [
          element("dt", { class: "field-label" }, caption),
          element("dd", {}, text || "Пусто"),
        ]),
      );
    },
  };
}
