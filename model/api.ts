/** The forms in which the API answers. */

export interface PublicErrorRecord {
  code: string;
  message: string;
  details?: unknown;
}

/** Success of the task, recovery and AI bridge routes. */
export interface ApiSuccessEnvelope<Data> {
  ok: true;
  data: Data;
}

export interface ApiErrorEnvelope {
  ok: false;
  error: PublicErrorRecord & Record<string, unknown>;
}

/** Failure of the dashboard routes: configuration, opening, path picker, icons. */
export interface FlatErrorBody {
  error: string;
  code?: string;
  details?: unknown;
}
