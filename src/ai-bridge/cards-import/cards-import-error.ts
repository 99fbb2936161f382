import { CodedError } from "../../../model/coded-error.ts";

/** A request for a cards import that can't be carried out; what is wrong with the answer itself are issues. */
export class AiBridgeCardsImportError extends CodedError {
  static override readonly statusCode = 422;
}
