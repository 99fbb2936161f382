/** The forms of identifiers, dates and timestamps in the task file. */

export const TASK_ID_PATTERN = /^task_[0-9a-f]{32}$/;
export const ATTACHMENT_ID_PATTERN = /^attachment_[0-9a-f]{32}$/;
export const STATUS_ID_PATTERN = /^status_[a-z0-9_]+$/;
export const SYSTEM_KEY_PATTERN = /^[a-z0-9_]+$/;
const DATE_PATTERN = /^([0-9]{4})-([0-9]{2})-([0-9]{2})$/;

/** "YYYY-MM-DD" naming a real day from year 0100 on. */
export function isValidDateOnly(value: unknown): value is string {
  const parts = typeof value === "string" ? DATE_PATTERN.exec(value) : null;
  if (!parts) return false;
  const [year, month, day] = parts.slice(1).map(Number) as [number, number, number];
  return year >= 100 && month >= 1 && month <= 12 && day >= 1 && day <= daysInMonth(year, month);
}

/** Exactly the text that the instant itself gives: UTC, with milliseconds and the letter Z. */
export function isValidIsoTimestamp(value: unknown): value is string {
  if (typeof value !== "string") return false;
  const instant = Date.parse(value);
  return !Number.isNaN(instant) && new Date(instant).toISOString() === value;
}

function daysInMonth(year: number, month: number): number {
  if (month === 2) return year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 29 : 28;
  return [4, 6, 9, 11].includes(month) ? 30 : 31;
}
