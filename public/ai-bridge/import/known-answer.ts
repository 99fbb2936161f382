export type KnownAnswer = ReturnType<typeof knowAnswer>;

/** Knows an answer again, however often it is corrected: what the user has decided about it goes on then. */
export function knowAnswer(text: string) {
  let corrected = text;
  return {
    text,
    /** Whether the field still holds that answer. Has to hear of every change, as many small ones can make a large one. */
    follow(next: string): boolean {
      const isSame = isSameAnswer(next, text) || isSameAnswer(next, corrected);
      if (isSame) corrected = next;
      return isSame;
    },
  };
}

/**
 * Whether a text is the other one, as it was or with a word corrected. Two answers of an assistant have little more in
 * common than their frame.
 */
function isSameAnswer(text: string, before: string): boolean {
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
