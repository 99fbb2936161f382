const HIDDEN = "[redacted-path]";
const POSIX_ROOT = "/(?:tmp|var|home|Users|mnt|opt|etc|private|srv|root|data)";

/** In quotes a path may hold blanks, and ends where they do. */
const QUOTED = new RegExp(String.raw`(["'])(?:[A-Za-z]:[\\/]|\\\\[^\s"'<>|\\]+\\|${POSIX_ROOT}/)[^"'<>|\n]+\1`, "g");
/** Elsewhere it goes on after a blank when a separator follows: "C:\Users\Ivan Petrov\Documents". */
const FURTHER_WORDS = String.raw`(?:[ \u00a0]+[^\s\\/:*?"'<>|]+){1,5}`;
const DRIVE = new RegExp(
  String.raw`(?<![A-Za-z\d_])[A-Za-z]:([\\/])[^\s"'<>|]+(?:${FURTHER_WORDS}\1[^\s"'<>|]*)*`,
  "g",
);
const SHARE = new RegExp(String.raw`\\\\[^\s"'<>|]+\\[^\s"'<>|]+(?:${FURTHER_WORDS}\\[^\s"'<>|]*)*`, "g");
const POSIX = new RegExp(String.raw`${POSIX_ROOT}(?:/(?:[\p{L}\p{M}\p{N}_.~:@%+=\-]|\\ )+)+`, "gu");

/** Replaces the local paths in a text. */
export function hidePaths(text: string): string {
  return text.replace(QUOTED, `$1${HIDDEN}$1`).replace(DRIVE, HIDDEN).replace(SHARE, HIDDEN).replace(POSIX, HIDDEN);
}
