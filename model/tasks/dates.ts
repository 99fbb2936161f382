/** Calendar dates of tasks: "YYYY-MM-DD" texts, which compare as texts. */

import { DATE_FIELDS, type DateField } from "./state.ts";

/** The day on the clock of the user's wall. */
export function toLocalDateOnly(moment = new Date()): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${moment.getFullYear()}-${twoDigits(moment.getMonth() + 1)}-${twoDigits(moment.getDate())}`;
}

/**
 * The first date that is later than the next one that is set, and that next one: dates may be equal or missing, but
 * never run backwards from start to release.
 */
export function findDatesOutOfOrder(dates: Record<DateField, string | null>): [DateField, DateField] | null {
  let previous: DateField | null = null;
  for (const field of DATE_FIELDS) {
    const date = dates[field];
    if (date === null) continue;
    if (previous !== null && (dates[previous] ?? "") > date) return [previous, field];
    previous = field;
  }
  return null;
}
