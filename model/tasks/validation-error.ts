import { CodedError } from "../coded-error.ts";

/** Names the first rule that a task document breaks. */
export class TaskValidationError extends CodedError {}

export function refuse(code: string, message: string, details: Record<string, unknown> | null = null): never {
  throw new TaskValidationError(code, message, details);
}
