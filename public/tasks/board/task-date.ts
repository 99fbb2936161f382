/** "05 янв." or, outside the current year, "05 мая 2024". What is no date is shown as it stands. */
export function formatTaskDate(value: string): string {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(value) ?? [];
  if (year === undefined) return value;
  const text = `${day} ${MONTHS[Number(month) - 1] ?? ""}`;
  return Number(year) === new Date().getFullYear() ? text : `${text} ${year}`;
}

/** As Russian writes them after a day. Asking the browser for each would take most of the time of drawing a card. */
const MONTHS = ["янв.", "февр.", "мар.", "апр.", "мая", "июн.", "июл.", "авг.", "сент.", "окт.", "нояб.", "дек."];
