/** What makes two titles the same: neither case, nor white space, nor the width of their letters. */
export function normalizeTitle(title: string): string {
  return title.normalize("NFKC").toLowerCase().trim().replace(/\s+/g, " ");
}

export interface CloseTitle {
  /** Among the others. */
  index: number;
  /** The share of pairs of neighbouring characters that the two titles have in common, up to 1. */
  score: number;
}

/** For each title those of the others that reach the score. Every title is cut up once: there may be thousands. */
export function findCloseTitles(normalizedTitles: string[], others: string[], threshold: number): CloseTitle[][] {
  const titlesByPair = new Map<number, number[]>();
  const pairCounts = normalizedTitles.map((title, index) => {
    const pairs = collectPairs(title);
    for (const pair of pairs) titlesByPair.set(pair, [...(titlesByPair.get(pair) ?? []), index]);
    return pairs.size;
  });
  const close: CloseTitle[][] = normalizedTitles.map(() => []);
  for (const [index, other] of others.entries()) {
    const pairs = collectPairs(other);
    const commonCounts = new Uint32Array(normalizedTitles.length);
    for (const pair of pairs) {
      for (const title of titlesByPair.get(pair) ?? []) commonCounts[title] = (commonCounts[title] ?? 0) + 1;
    }
    for (const [title, pairCount] of pairCounts.entries()) {
      const score = (2 * (commonCounts[title] ?? 0)) / (pairCount + pairs.size);
      if (score >= threshold) close[title]?.push({ index, score });
    }
  }
  return close;
}

/** As numbers. A pair that comes again gets another one, so that it only meets a pair that comes again elsewhere too. */
function collectPairs(normalizedTitle: string): Set<number> {
  const text = ` ${normalizedTitle.replace(/[\p{P}\p{S}\s]+/gu, " ").trim()} `;
  const pairs = new Set<number>();
  for (let index = 1; index < text.length; index += 1) {
    let pair = text.charCodeAt(index - 1) * 0x10000 + text.charCodeAt(index);
    while (pairs.has(pair)) pair += 2 ** 32;
    pairs.add(pair);
  }
  return pairs;
}
