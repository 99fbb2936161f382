import { readMoment } from "./date-time.ts";

/**
 * Calls `show` with the whole seconds that are left until a moment, now and every second, the last time with 0. A moment
 * that can't be read has passed. Returns what ends it.
 */
export function startCountdown(until: unknown, show: (secondsLeft: number) => void): () => void {
  const end = readMoment(until) ?? 0;
  let timer = 0;
  const tick = () => {
    const milliseconds = Math.max(0, end - Date.now());
    show(Math.ceil(milliseconds / 1000));
    if (milliseconds > 0) timer = window.setTimeout(tick, milliseconds % 1000 || 1000);
  };
  tick();
  return () => clearTimeout(timer);
}

/** "8:26" */
export function formatCountdown(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
