/** What the imports of tasks and of cards share. */

import type { JsonObject } from "../json.ts";

export interface ImportIssue {
  code: string;
  severity: "error" | "warning";
  /** The position in the answer of the task or card that it is about, or null. */
  sourceIndex: number | null;
  clientKey: string | null;
  /** Such as "tasks[0].title"; "$" is the whole document. */
  path: string;
  field: string;
  message: string;
  details: JsonObject | null;
}

/** What the reader found out about a pasted text. */
export interface AnswerFacts {
  fenceRemoved: boolean;
  bomRemoved: boolean;
  outerWhitespaceRemoved: boolean;
  /** Of the text as pasted. */
  inputTextChecksum: string;
  /** Of the JSON alone. */
  normalizedTextChecksum: string;
  utf8Bytes: number;
  maxDepth: number;
  nodeCount: number;
  keyCount: number;
}

/** `POST /api/ai-bridge/tasks/import/apply` and `POST /api/ai-bridge/cards/import/apply`. */
export interface ApplyRequest {
  previewToken: string;
  /** The `previewChecksum` of the preview that the user looks at. */
  expectedPreviewChecksum: string;
  confirmApply: true;
  confirmDestructiveChanges: boolean;
}
