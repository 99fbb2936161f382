/** What makes two titles the same: neither case, nor white space, nor the width of their letters. */
export function normalizeTitle(title: string): string {
  return title.normalize("NFKC").toLowerCase().trim().replace(/\s+/g, " ");
}

/** The pairs of neighbouring characters of a title, in order: prepared once, they make a comparison cheap. */
export function collectPairs(normalizedTitle: string): Uint32Array {
  const words = normalizedTitle.replace(/[\p{P}\p{S}\s]+/gu, " ").trim();
  const text = ` ${words} `;
  const pairs = new Uint32Array(text.length - 1);
  for (let index = 0; index < pairs.length; index += 1) {
    pairs[index] = text.charCodeAt(index) * 0x10000 + text.charCodeAt(index + 1);
  }
  return pairs.sort();
}

/** The share of pairs that two titles have in common, from 0 to 1; 0 also for any share below the wanted one. */
export function diceScore(left: Uint32Array, right: Uint32Array, wanted = 0): number {
  const total = left.length + right.length;
  if (2 * Math.min(left.length, right.length) < wanted * total) return 0;
  let shared = 0;
  for (let leftIndex = 0, rightIndex = 0; leftIndex < left.length && rightIndex < right.length; ) {
    const difference = (left[leftIndex] as number) - (right[rightIndex] as number);
    if (difference === 0) shared += 1;
    if (difference <= 0) leftIndex += 1;
    if (difference >= 0) rightIndex += 1;
  }
  const score = (2 * shared) / total;
  return score < wanted ? 0 : score;
}
