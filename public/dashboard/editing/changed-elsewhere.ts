import { CodedError } from "../../../model/coded-error.ts";
import { isSameJson } from "../../../model/json.ts";

/** Another window has changed what the user was editing. */
export class ChangedElsewhereError extends CodedError {
  /** What is stored now. */
  readonly current: unknown;

  constructor(current: unknown, text?: string) {
    const news = text === undefined ? "Это изменили в другом окне." : `В другом окне это теперь «${text}».`;
    super("CHANGED_ELSEWHERE", `${news} Сохрани ещё раз, чтобы заменить.`);
    this.current = current;
  }
}

export interface Seen<Value> {
  /**
   * For a change of the document: fails when what it replaces is something else by now, unless that is what the user
   * wants, by a save whose answer was lost. Told of it, they have seen that too: the next try replaces it.
   */
  check(current: Value, wanted: Value): void;
}

/**
 * Holds what stood there when the user began to change it. The document can't tell later, as it may have been loaded
 * anew. `describe` gives what the message is to show.
 */
export function rememberSeen<Value>(value: Value, describe?: (current: Value, before: Value) => string): Seen<Value> {
  let seen = value;
  return {
    check(current, wanted) {
      if ([seen, wanted].some((known) => isSameJson(current ?? null, known ?? null))) return;
      const before = seen;
      seen = current;
      throw new ChangedElsewhereError(current, describe?.(current, before));
    },
  };
}
