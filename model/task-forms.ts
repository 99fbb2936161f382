/** The forms of identifiers, dates and timestamps in the task file. */

export const TASK_ID_PATTERN = /^task_[0-9a-f]{32}$/;
export const ATTACHMENT_ID_PATTERN = /^attachment_[0-9a-f]{32}$/;
export const STATUS_ID_PATTERN = /^status_[a-z0-9_]+$/;
export const SYSTEM_KEY_PATTERN = /^[a-z0-9_]+$/;
/** From year 0100 on. */
const DATE_PATTERN = /^(?!00)[0-9]{4}-(0[1-9]|1[0-2])-(0[1-9]|[12][0-9]|3[01])$/;
/** Days that every month has, so that nearly all timestamps need no date arithmetic: a task file holds thousands. */
const PLAIN_TIMESTAMP_PATTERN =
  /^[0-9]{4}-(0[1-9]|1[0-2])-(0[1-9]|1[0-9]|2[0-8])T([01][0-9]|2[0-3]):[0-5][0-9]:[0-5][0-9]\.[0-9]{3}Z$/;

/** "YYYY-MM-DD" naming a real day. */
export function isValidDateOnly(value: unknown): value is string {
  if (typeof value !== "string" || !DATE_PATTERN.test(value)) return false;
  return Number(value.slice(8)) <= daysInMonth(Number(value.slice(0, 4)), Number(value.slice(5, 7)));
}

/** Exactly the text that the instant itself gives: UTC, with milliseconds and the letter Z. */
export function isValidIsoTimestamp(value: unknown): value is string {
  if (typeof value !== "string") return false;
  if (PLAIN_TIMESTAMP_PATTERN.test(value)) return true;
  const instant = Date.parse(value);
  return !Number.isNaN(instant) && new Date(instant).toISOString() === value;
}

function daysInMonth(year: number, month: number): number {
  if (month === 2) return year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 29 : 28;
  return [4, 6, 9, 11].includes(month) ? 30 : 31;
}
