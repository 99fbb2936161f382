import type { AttentionReason } from "../../../model/tasks/api.ts";
import { collectTaskAttentionReasons } from "../../../model/tasks/attention.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { formatLongDate } from "../task-dates.ts";
import { createSection } from "./controls.ts";
import type { Section } from "./view.ts";

/** What a saved task tells of itself: why it wants attention, and when it changed. */
export function createTaskFacts(): Section {
  const facts = element("div", { class: "tasks-details-facts" });
  return {
    element: facts,
    update({ task, snapshot }) {
      if (!task) facts.replaceChildren();
      else facts.replaceChildren(createAttentionSummary(task, snapshot) ?? "", createTimes(task));
    },
  };
}

function createAttentionSummary(task: TaskRecord, snapshot: TaskSnapshot): HTMLElement | null {
  const { overdue, today } = collectTaskAttentionReasons(snapshot, task);
  if (overdue.length + today.length === 0) return null;
  const describe = (reason: AttentionReason) => {
    const milestoneId = snapshot.settings.dateFields?.[reason.fieldName]?.milestoneStatusId;
    const milestone = snapshot.statuses.find(({ id }) => id === milestoneId);
    const hint = milestone && overdue.includes(reason) ? ` · Контрольный статус: ${milestone.label}` : "";
    return `${formatLongDate(reason.date)}${hint}`;
  };
  const createGroup = (title: string, tone: string, glyph: string, reasons: AttentionReason[]) =>
    reasons.length > 0 &&
    element(
      "div",
      { class: "tasks-details-reasons", "data-tone": tone },
      element("h4", { class: "field-label" }, title),
      ...reasons.map((reason) =>
        element(
          "p",
          { class: "tasks-details-reason" },
          icon(glyph),
          element("span", {}, reason.label),
          element("span", { class: "field-hint" }, describe(reason)),
        ),
      ),
    );
  return createSection(
    "Требует внимания",
    "",
    createGroup("Просрочено", "red", "!", overdue),
    createGroup("Сегодня", "amber", "●", today),
  );
}

function createTimes({ createdAt, updatedAt, statusChangedAt }: TaskRecord): HTMLElement {
  const createTime = (caption: string, time: string) =>
    element("div", {}, element("dt", {}, caption), element("dd", {}, formatTimestamp(time)));
  return element(
    "dl",
    { class: "tasks-details-metadata" },
    createTime("Создана", createdAt),
    createTime("Обновлена", updatedAt),
    createTime("Статус изменён", statusChangedAt),
  );
}

function formatTimestamp(time: string): string {
  const moment = new Date(time);
  if (Number.isNaN(moment.getTime())) return time || "—";
  return moment.toLocaleString("ru", { dateStyle: "medium", timeStyle: "short" });
}
