const HIDDEN = "[redacted-path]";
const POSIX_ROOT = "/(?:tmp|var|home|Users|mnt|opt|etc|private|srv|root|data)";

/** In quotes a path may hold blanks, and ends where they do. */
const QUOTED = new RegExp(String.raw`(["'])(?:[A-Za-z]:[\\/]|\\\\[^\s"'<>|\\]+\\|${POSIX_ROOT}/)[^"'<>|\n]+\1`, "g");
/** Elsewhere it goes on after a blank when a separator follows, or the end of a file's name: "…\Ivan Petrov\my plan.docx". */
const WORD = String.raw`[ \u00a0]+[^\s\\/:*?"'<>|]+`;
const REST_OF_FILE_NAME = String.raw`(?:(?<![,;!?)]|\.[A-Za-z\d]{0,5})(?:${WORD}){1,4}?\.[A-Za-z][A-Za-z\d]{1,4}\b)?`;
/** Folders of users are often called by first and last name. */
const LAST_NAME = String.raw`(?:(?<=[\\/]Users[\\/][^\s\\/]+)[ \u00a0][A-ZА-ЯЁ][a-zа-яё]+)?`;
const DRIVE = new RegExp(
  String.raw`(?<![A-Za-z\d_])[A-Za-z]:([\\/])[^\s"'<>|]+(?:(?:${WORD}){1,5}\1[^\s"'<>|]*)*${LAST_NAME}${REST_OF_FILE_NAME}`,
  "g",
);
const SHARE = new RegExp(
  String.raw`\\\\[^\s"'<>|]+\\[^\s"'<>|]+(?:(?:${WORD}){1,5}\\[^\s"'<>|]*)*${REST_OF_FILE_NAME}`,
  "g",
);
const POSIX = new RegExp(String.raw`${POSIX_ROOT}(?:/(?:[\p{L}\p{M}\p{N}_.~:@%+=\-]|\\ )+)+`, "gu");

/** Replaces the local paths in a text. */
export function hidePaths(text: string): string {
  return text.replace(QUOTED, `$1${HIDDEN}$1`).replace(DRIVE, HIDDEN).replace(SHARE, HIDDEN).replace(POSIX, HIDDEN);
}
