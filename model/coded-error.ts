/** An error with a fixed code, raised by the module that knows what went wrong and turned into an answer in one place. */
export class CodedError extends Error {
  /** The HTTP status of an error that is given none; each kind of error has its own. */
  static readonly statusCode: number = 500;
  readonly code: string;
  readonly details: unknown;
  readonly statusCode: number;

  constructor(
    code: string,
    message: string,
    details: unknown = null,
    statusCode = new.target.statusCode,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = new.target.name;
    this.code = code;
    this.details = details;
    this.statusCode = statusCode;
  }
}

/** The code that any thrown value carries, or null. */
export function errorCode(error: unknown): string | null {
  const code = typeof error === "object" && error !== null ? (error as { code?: unknown }).code : null;
  return typeof code === "string" && code !== "" ? code : null;
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
