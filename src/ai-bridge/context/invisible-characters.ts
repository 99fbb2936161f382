/** Control characters but tab and line feed, and the marks that turn the direction of writing. */
const INVISIBLE =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for.
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]+/g;

export function removeInvisible(text: string): string {
  return text.replace(INVISIBLE, "");
}
