const FORMAT = new Intl.DateTimeFormat("ru-RU", {
  day: "2-digit",
  month: "short",
  year: "numeric",
  hour: "2-digit",
  minute: "2-digit",
  second: "2-digit",
});

/** A moment in the user's own time, such as "14 окт. 2026, 09:51:07"; what is no moment gives the fallback. */
export function formatDateTime(value: unknown, fallback = "Дата неизвестна"): string {
  const moment = readMoment(value);
  return moment === null ? fallback : FORMAT.format(moment).replace(" г.", "");
}

/** Milliseconds since 1970, or null. */
export function readMoment(value: unknown): number | null {
  const moment = typeof value === "string" && value !== "" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(moment) ? null : moment;
}
