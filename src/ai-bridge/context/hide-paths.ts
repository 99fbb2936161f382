const HIDDEN = "[redacted-path]";
const POSIX_ROOT = "/(?:tmp|var|home|Users|mnt|opt|etc|private|srv|root|data)";

/** In quotes a path may hold blanks, and ends where they do. */
const QUOTED = new RegExp(String.raw`(["'])(?:[A-Za-z]:[\\/]|\\\\[^\s"'<>|\\]+\\|${POSIX_ROOT}/)[^"'<>|\n]+\1`, "g");
/** Elsewhere it goes on after a blank when a separator follows, or the end of a file's name: "…\Ivan Petrov\my plan.docx". */
const WORD = String.raw`[ \u00a0]+[^\s\\/:*?"'<>|]+`;
const UNFINISHED = String.raw`(?<![,;!?)]|\.[A-Za-z\d]{0,5})`;
const REST_OF_FILE_NAME = String.raw`(?:${UNFINISHED}(?:${WORD}){1,4}?\.[A-Za-z][A-Za-z\d]{1,4}\b)?`;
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
const POSIX_FOLDERS = String.raw`(?:/(?:[\p{L}\p{M}\p{N}_.~:@%+=\-]|\\ )+)+`;
const POSIX = new RegExp(`${POSIX_ROOT}${POSIX_FOLDERS}`, "gu");
/** "/home/ivan/Рабочий стол/план.docx", but neither "/home/ivan и/или" nor the path of a web address. */
const HOME = new RegExp(
  String.raw`(?<![\p{L}\p{N}.])/(?:home|Users)${POSIX_FOLDERS}(?:${UNFINISHED}(?:${WORD}){1,2}(?<=\S{3})${POSIX_FOLDERS})*${REST_OF_FILE_NAME}`,
  "gu",
);

/** Replaces the local paths in a text. */
export function hidePaths(text: string): string {
  const withoutQuoted = text.replace(QUOTED, `$1${HIDDEN}$1`);
  return [DRIVE, SHARE, HOME, POSIX].reduce((rest, path) => rest.replace(path, HIDDEN), withoutQuoted);
}
