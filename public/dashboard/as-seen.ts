import { CodedError } from "../../model/coded-error.ts";
import { isSameJson } from "../../model/json.ts";

/** Another window has changed what the user was editing. */
export class ChangedElsewhereError extends CodedError {
  /** What is stored now; the user has to see it before it is replaced. */
  readonly current: unknown;

  constructor(current: unknown) {
    super("CHANGED_ELSEWHERE", "Это изменили в другом окне. Сохрани ещё раз, чтобы заменить тот текст этим.");
    this.current = current;
  }
}

/**
 * For changes of the document: fails unless what they replace is still what the user saw when the editing began. The
 * document itself says nothing of that, as it may have been loaded anew since.
 */
export function assertAsSeen(current: unknown, seen: unknown): void {
  if (current !== seen && !isSameJson(current ?? null, seen ?? null)) throw new ChangedElsewhereError(current);
}
