import assert from "node:assert/strict";
import test from "node:test";
import type { AttachmentDraft, TaskDraft } from "../../../public/tasks/details/draft.ts";
import { createPatch, followTask } from "../../../public/tasks/details/draft-changes.ts";

const link = (id: string, title = id): AttachmentDraft => ({
  id,
  draftKey: `saved:${id}`,
  type: "url",
  title,
  target: "https://example.com",
});

const BEFORE: TaskDraft = {
  title: "Отчёт",
  description: "",
  statusId: "backlog",
  priority: "normal",
  projectIds: ["a", "b"],
  attachments: [link("1"), link("2"), link("3")],
  dates: { startDate: "2026-01-01", dueDate: null, releaseDate: null },
};

test("only what was edited is sent", () => {
  const { startDate, releaseDate } = BEFORE.dates;
  const draft = {
    ...BEFORE,
    title: "Отчёт ",
    description: "Новое",
    dates: { startDate, dueDate: "2026-01-05", releaseDate },
  };
  assert.deepEqual(createPatch({ draft, baseline: BEFORE }), {
    description: "Новое",
    dates: { dueDate: "2026-01-05" },
  });
});

test("a draft follows its task in all that the user has not touched", () => {
  const { id: _, ...unsaved } = { ...link("new"), draftKey: "new:1" };
  const mine: TaskDraft = {
    ...BEFORE,
    title: "Мой отчёт",
    statusId: "done",
    projectIds: ["b", "c"],
    attachments: [link("1", "Моё"), link("3", "Тоже моё"), unsaved],
    dates: { ...BEFORE.dates, dueDate: "2026-01-05" },
  };
  const theirs: TaskDraft = {
    ...BEFORE,
    title: "Их отчёт",
    description: "Новое",
    projectIds: ["a", "b", "d"],
    attachments: [link("1", "Их"), link("2", "Их"), link("4")],
    dates: { startDate: "2026-01-02", dueDate: null, releaseDate: "2026-02-01" },
  };
  const { id: removedThere, ...kept } = link("3", "Тоже моё");
  assert.equal(removedThere, "3");
  assert.deepEqual(followTask(mine, BEFORE, theirs), {
    ...theirs,
    title: "Мой отчёт",
    statusId: "done",
    projectIds: ["b", "d", "c"],
    attachments: [link("1", "Моё"), link("4"), kept, unsaved],
    dates: { startDate: "2026-01-02", dueDate: "2026-01-05", releaseDate: "2026-02-01" },
  });

  const moved = followTask(mine, BEFORE, { ...BEFORE, statusId: "to_do" });
  assert.equal(moved.statusId, "to_do", "where to move it was chosen for where it stood");
});
