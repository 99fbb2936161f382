/** What tells the import of one direction from that of another. */

import type { ApplyRequest } from "../../../model/ai-bridge/imports.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import type { StatusPanel } from "../../ui/status-panel.ts";
import type { FlowStatus } from "../flow-state.ts";
import type { StatusTexts } from "./import-status.ts";
import type { LastCheckTexts } from "./last-check.ts";

export interface ImportKind<Preview, Result> {
  domain: AiBridgeDomain;
  /** Its name among the applies that are running. */
  applyId: string;
  title: string;
  text: string;
  steps: readonly string[];
  answer: AnswerTexts;
  previewTitle: string;
  previewText: string;
  statusTexts: StatusTexts;
  /** What the user last saw of an answer stays when it can't be checked again. */
  keepsPreviewOnFailure: boolean;

  /** Settings that stand beside the answer. */
  options?: HTMLFieldSetElement;
  /** Something beside the answer is no longer as it was when the preview was made. */
  isOtherwiseNow?(preview: Preview): boolean;
  /** Folded away below the answer. */
  createNotes(): HTMLElement[];
  /** The note that unfolds when an answer is not understood. */
  formatHelp: HTMLDetailsElement;
  onMount?(): void;

  /** What the user has decided about an answer counts only for exactly that text. */
  check(jsonText: string, signal: AbortSignal): Promise<Preview>;
  /** Checks the decisions alone, where the server can. */
  checkDecisions?(preview: Preview, signal: AbortSignal): Promise<Preview>;
  judge(preview: Preview): PreviewFacts;
  showPreview(preview: Preview): PreviewParts;

  apply(request: ApplyRequest): Promise<Result>;
  /** Loads what has been stored; without a result, whatever that may be. */
  reload(result: Result | null): Promise<unknown>;
  describeResult(result: Result): StatusPanel;
  /** What an import has left of the answer, to be imported next. */
  countRest?(): number;
  /** What is said when the import was stored, but its reload has failed. */
  reloadFailure: Pick<StatusPanel, "title" | "nextStep">;
  /** The user begins anew. */
  reset(): void;
}

export interface AnswerTexts {
  fieldId: string;
  placeholder: string;
  maxFileBytes: number;
}

export interface PreviewFacts {
  status: FlowStatus;
  /** Null when there is nothing to import. */
  token: string | null;
  checksum: string;
  expiresAt: string | null;
  /** Everything is decided and in order. */
  isApplicable: boolean;
}

export interface PreviewParts {
  figures: Figure[];
  /** What has to be known of the answer to read the rest; some may be empty. */
  remarks?: string[];
  /** What was found in the answer as a whole. */
  findings: (HTMLElement | null)[];
  /** What the user decides about, one by one, in lists. */
  decisions: (HTMLElement | null)[];
  /** Stands over the last check. */
  footnote?: string;
  lastCheck: LastCheckTexts;
  badge?: HTMLElement;
  showStatus?(status: FlowStatus): void;
}

export type Figure = [label: string, value: unknown, isLoss?: boolean];
