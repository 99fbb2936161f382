export interface ComparedTitle {
  /** Equal for titles that differ only in case, white space or the width of their letters. */
  normalized: string;
  /** Every two neighbouring characters, as numbers in ascending order. */
  pairs: Uint32Array;
  /** Which of 64 groups the pairs fall into. */
  groups: [low: number, high: number];
}

/** Takes a title apart once, so that it can be compared with thousands. */
export function prepareTitle(title: string): ComparedTitle {
  const normalized = title.normalize("NFKC").toLowerCase().trim().replace(/\s+/g, " ");
  const text = ` ${normalized.replace(/[\p{P}\p{S}\s]+/gu, " ").trim()} `;
  const pairs = new Uint32Array(text.length - 1);
  const groups: [number, number] = [0, 0];
  for (let index = 0; index < pairs.length; index += 1) {
    const [first, second] = [text.charCodeAt(index), text.charCodeAt(index + 1)];
    pairs[index] = first * 0x10000 + second;
    // A shift takes only the last five bits.
    groups[first & 1] = (groups[first & 1] as number) | (1 << ((first >> 1) + second * 7));
  }
  return { normalized, pairs: pairs.sort(), groups };
}

/** The share of pairs that two titles have in common, up to 1; 0 when it does not reach the threshold. */
export function compareTitles(left: ComparedTitle, right: ComparedTitle, threshold: number): number {
  const total = left.pairs.length + right.pairs.length;
  if ((2 * countPossible(left, right)) / total < threshold) return 0;
  let common = 0;
  for (let leftIndex = 0, rightIndex = 0; leftIndex < left.pairs.length && rightIndex < right.pairs.length; ) {
    const difference = (left.pairs[leftIndex] as number) - (right.pairs[rightIndex] as number);
    if (difference === 0) common += 1;
    if (difference <= 0) leftIndex += 1;
    if (difference >= 0) rightIndex += 1;
  }
  const score = (2 * common) / total;
  return score < threshold ? 0 : score;
}

/** At most so many pairs are common: each group that only the left title has costs it one. Few titles get past this. */
function countPossible({ pairs, groups: [low, high] }: ComparedTitle, right: ComparedTitle): number {
  const missing = countBits(low & ~right.groups[0]) + countBits(high & ~right.groups[1]);
  return Math.min(pairs.length - missing, right.pairs.length);
}

function countBits(bits: number): number {
  let count = 0;
  for (let rest = bits; rest !== 0; rest &= rest - 1) count += 1;
  return count;
}
