/** The times of earlier copies. */

/** The clock of a network drive may be a little ahead, and it dates the files there. */
const CLOCK_DIFFERENCE_MS = 60 * 1000;

/**
 * By what copies are sorted when the oldest are to go. A time that is yet to come is from before the clock was set right:
 * taken at its word, that copy would stay, and every new one would go at once.
 */
export function getSortingTime(momentMs: number): number {
  return momentMs > Date.now() + CLOCK_DIFFERENCE_MS ? 0 : momentMs;
}

/** A moment as it stands in the names of copies and snapshots. */
export function createTimestamp(date = new Date()): string {
  return date.toISOString().replace(/[:.]/g, "-");
}
