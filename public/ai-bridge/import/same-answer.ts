/**
 * Whether a text is an answer from before, as it was or with a word corrected: what the user has decided about it goes on
 * then. Two answers of an assistant have little more in common than their frame.
 */
export function isSameAnswer(text: string, before: string): boolean {
  const shorter = Math.min(text.length, before.length);
  let start = 0;
  while (start < shorter && text.charCodeAt(start) === before.charCodeAt(start)) start += 1;
  let end = 0;
  while (
    end < shorter - start &&
    text.charCodeAt(text.length - 1 - end) === before.charCodeAt(before.length - 1 - end)
  ) {
    end += 1;
  }
  const longer = Math.max(text.length, before.length);
  return longer - start - end <= longer / 10;
}
