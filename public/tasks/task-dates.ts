/** How the dates of a task are named and written. */

import type { DateField } from "../../model/tasks/state.ts";

export const DATE_LABELS: Readonly<Record<DateField, string>> = {
  startDate: "Начало",
  dueDate: "Срок",
  releaseDate: "Выпуск",
};

export const DATE_ICONS: Readonly<Record<DateField, string>> = { startDate: "▶", dueDate: "◷", releaseDate: "◆" };

/** "05 янв." or, outside the current year, "05 мая 2024". What is no date is shown as it stands. */
export function formatTaskDate(value: string): string {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(value) ?? [];
  if (year === undefined) return value;
  const text = `${day} ${MONTHS[Number(month) - 1] ?? ""}`;
  return Number(year) === new Date().getFullYear() ? text : `${text} ${year}`;
}

/** As Russian writes them after a day. Asking the browser for each would take most of the time of drawing a card. */
const MONTHS = ["янв.", "февр.", "мар.", "апр.", "мая", "июн.", "июл.", "авг.", "сент.", "окт.", "нояб.", "дек."];

/** "2024-03-05" as "05.03.2024"; what is no date is shown as it stands. */
export function formatDateOnly(value: string): string {
  return value.replace(/^(\d{4})-(\d{2})-(\d{2})$/, "$3.$2.$1");
}

/** "12 октября 2026". */
export function formatLongDate(date: string): string {
  const day = new Date(`${date}T00:00:00`);
  if (Number.isNaN(day.getTime())) return date || "—";
  return day.toLocaleDateString("ru", { day: "2-digit", month: "long", year: "numeric" }).replace(/\sг\.$/, "");
}
