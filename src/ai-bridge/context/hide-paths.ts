const HIDDEN = "[redacted-path]";

const CHARACTER = String.raw`[^\s"'«»<>|]`;
const BLANK = String.raw`[ \u00a0]`;

/** They lead to local files wherever they stand, even in a web address. */
const ROOT = "/(?:tmp|var|home|Users|opt|etc|private|srv|root|data)";
/** Web addresses may hold these too: there they mean something else. */
const DISK = String.raw`(?<![\p{L}\p{N}._~%/\]\-])(?:~|/(?:(?:run/)?media|mnt|Volumes))`;

/** Between quotes a path may hold blanks, and ends where they do. */
const START = String.raw`(?:[A-Za-z]:[\\/]|\\\\[^\s"'«»<>|\\]+\\|${ROOT}/|${DISK}/)`;
const QUOTED = new RegExp(String.raw`(["'])${START}[^"'<>|\n]+\1|«${START}[^«»<>|\n]+»`, "gu");

/**
 * Elsewhere it goes on behind a blank only where that is certain, as in "C:\Program Files\App": better a path's tail
 * left over than a sentence cut short. Words that join a sentence end it.
 */
const JOINING_WORD = "(?:и|в|во|на|из|с|со|к|от|до|для|по|или|за|а|но|to|from|into)";
const NEXT_WORD = String.raw`${BLANK}+(?!${JOINING_WORD}${BLANK})[^\s\\/:*?"'«»<>|]+`;
const NEXT_FOLDERS = String.raw`(?:(?<![,;!?])(?:${NEXT_WORD}){1,3}\\${CHARACTER}*)*`;
/** Folders of users are often called by first and last name. */
const LAST_NAME = String.raw`(?:(?<=[\\/]Users[\\/][^\s\\/]+)${BLANK}[A-ZА-ЯЁ][a-zа-яё]+(?=${BLANK}*(?:[—–,.;:!?)/\n]|$))(?:/${CHARACTER}*)?)?`;
const DRIVE = new RegExp(String.raw`(?<![A-Za-z\d_])[A-Za-z]:[\\/]${CHARACTER}+${NEXT_FOLDERS}${LAST_NAME}`, "g");
const SHARE = new RegExp(String.raw`\\\\[^\s"'«»<>|\\]+\\${CHARACTER}+${NEXT_FOLDERS}`, "g");

/** Some systems call their own folders by two words. */
const OWN_BLANK = "(?<=/Рабочий) (?=стол)|(?<=/Application) (?=Support)";
const FOLDERS = String.raw`(?:/(?:[\p{L}\p{M}\p{N}_.~:@%+=\-]|\\ |${OWN_BLANK})+)+`;
const POSIX = new RegExp(`(?:${ROOT}|${DISK})${FOLDERS}`, "gu");

/** Replaces the local paths in a text. */
export function hidePaths(text: string): string {
  const withoutQuoted = text.replace(QUOTED, (path) => path.charAt(0) + HIDDEN + path.slice(-1));
  return [DRIVE, SHARE, POSIX].reduce((rest, path) => rest.replace(path, HIDDEN), withoutQuoted);
}
