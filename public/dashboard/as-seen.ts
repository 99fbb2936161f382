import { CodedError } from "../../model/coded-error.ts";
import { isSameJson } from "../../model/json.ts";

/** Another window has changed what the user was editing. The message can show what stands there now. */
export class ChangedElsewhereError<Value = unknown> extends CodedError {
  /** What is stored now: the new base for the next try. */
  readonly current: Value;

  constructor(current: Value, text?: string) {
    const news = text === undefined ? "Это изменили в другом окне." : `В другом окне это теперь «${text}».`;
    super("CHANGED_ELSEWHERE", `${news} Сохрани ещё раз, чтобы заменить.`);
    this.current = current;
  }
}

/**
 * For changes of the document: fails unless what they replace is still what the user saw when the editing began, or what
 * they put there already, by a save whose answer was lost. The document itself can't tell, as it may have been loaded
 * anew since. `describe` gives what the message is to show.
 */
export function assertAsSeen<Value>(
  current: Value,
  seen: Value,
  wanted: Value,
  describe?: (current: Value) => string,
): void {
  if ([seen, wanted].some((known) => isSameJson(current ?? null, known ?? null))) return;
  throw new ChangedElsewhereError(current, describe?.(current));
}
