import { toLocalDateOnly } from "../../model/tasks/dates.ts";

/** Past midnight, so that a timer which is a little early still finds the new day. */
const AFTER_MIDNIGHT_MS = 80;
const SHORTEST_WAIT_MS = 250;
/** Timers may stand still while the computer sleeps. */
const LONGEST_WAIT_MS = 60_000;

/** Tells when another day has begun on the user's clock, also when the computer slept through midnight. */
export function watchLocalDay(onNewDay: () => void): void {
  let today = toLocalDateOnly(new Date());
  let timer = 0;

  function check(): void {
    clearTimeout(timer);
    timer = window.setTimeout(check, millisecondsToNextLook());
    const date = toLocalDateOnly(new Date());
    if (date === today) return;
    today = date;
    onNewDay();
  }

  check();
  window.addEventListener("focus", check);
  document.addEventListener("visibilitychange", check);
}

function millisecondsToNextLook(): number {
  const now = new Date();
  const nextDay = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 0, 0, 0, AFTER_MIDNIGHT_MS);
  return Math.min(Math.max(nextDay.getTime() - now.getTime(), SHORTEST_WAIT_MS), LONGEST_WAIT_MS);
}
