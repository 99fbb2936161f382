/** What all earlier copies have in common: their times, and how they make room. */

import type { RetryOptions } from "./retries.ts";

/** A network drive's clock may be off by minutes. */
const TOLERANCE_MS = 30 * 60 * 1000;

/** The copies that would not go. The next start tries them again: to do so at every change would slow each one down. */
const stubborn = new Set<string>();

/** A moment as it stands in the names of copies and snapshots. */
export function createTimestamp(date = new Date()): string {
  return date.toISOString().replace(/[:.]/g, "-");
}

/**
 * By what copies are sorted when the oldest are to go. One that is dated further ahead is from before the clock was set
 * right: taken at its word, it would stay, and every new one would go at once.
 */
export function getSortingTime(momentMs: number): number {
  return momentMs > Date.now() + TOLERANCE_MS ? 0 : momentMs;
}

/** How many copies are to stay. */
export function readLimit(value: number | undefined, fallback: number): number {
  return Number.isInteger(value) ? Math.max(1, value as number) : fallback;
}

export function isStubborn(copy: string): boolean {
  return stubborn.has(copy);
}

/**
 * Removes one earlier copy after the other and adds to `removed` what is gone. One that stays, for one because another
 * user has made it, is in nobody's way: its failure is raised at the end.
 */
export function removeCopies(
  copies: string[],
  remove: (copy: string, retry?: RetryOptions) => void,
  removed: string[] = [],
): string[] {
  const failures: unknown[] = [];
  for (const copy of copies) {
    try {
      // Where one stays, others do too. To wait for each would take half a minute.
      remove(copy, stubborn.size > 0 ? { attempts: 1 } : undefined);
      removed.push(copy);
    } catch (error) {
      stubborn.add(copy);
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return removed;
}
