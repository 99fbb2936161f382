/** The forms of identifiers, titles, dates and timestamps in the task file. */

export const TASK_ID_PATTERN = /^task_[0-9a-f]{32}$/;
export const ATTACHMENT_ID_PATTERN = /^attachment_[0-9a-f]{32}$/;
export const STATUS_ID_PATTERN = /^status_[a-z0-9_]+$/;
export const SYSTEM_KEY_PATTERN = /^[a-z0-9_]+$/;

/** Characters of a task's title, which forms also hold the titles of attachments to. */
export const MAX_TITLE_LENGTH = 200;

/** "YYYY-MM-DD" naming a real day from the year 100 on. */
export function isValidDateOnly(value: unknown): value is string {
  return (
    typeof value === "string" && /^(?!00)\d{4}-\d\d-\d\d$/.test(value) && isValidIsoTimestamp(`${value}T00:00:00.000Z`)
  );
}

/** Exactly the text that the instant itself gives: UTC, with milliseconds and the letter Z. */
export function isValidIsoTimestamp(value: unknown): value is string {
  if (typeof value !== "string") return false;
  const instant = Date.parse(value);
  return !Number.isNaN(instant) && new Date(instant).toISOString() === value;
}
