/**
 * What the import of tasks carries and answers: an assistant's tasks, what they would change, and the result of the change.
 */

import type { DateField, Priority } from "../tasks/state.ts";
import type { AnswerFacts, ImportIssue } from "./imports.ts";
import type { ContextBinding } from "./safe-context.ts";

export const IMPORT_MODES = ["add", "replace"] as const;

/** "replace" removes every task that there is. */
export type ImportMode = (typeof IMPORT_MODES)[number];

/** `POST /api/ai-bridge/tasks/import/preview`. */
export interface TaskImportPreviewRequest {
  /** The answer as pasted. */
  jsonText: string;
  importMode: ImportMode;
  /** Tasks without a decision are imported. */
  taskDecisions?: (Pick<TaskDecision, "sourceIndex" | "selected"> & Partial<TaskDecision>)[];
}

export interface TaskDecision {
  /** The task's position in the answer. */
  sourceIndex: number;
  selected: boolean;
  /** Import the task although there is one exactly like it. */
  exactDuplicateAcknowledged: boolean;
}

export interface NormalizedImportTask {
  clientKey: string;
  title: string;
  description: string;
  statusRef: string;
  priority: Priority;
  projectRefs: string[];
  dates: Partial<Record<DateField, string | null>>;
  urlAttachments: { title: string; url: string }[];
}

/** What the import has changed in a value by itself. */
export interface NormalizationChange {
  field: string;
  kind: "normalized_line_breaks" | "trimmed_outer_whitespace" | "sorted_set_values" | "canonicalized_url";
  before: unknown;
  after: unknown;
}

export interface DuplicateFinding {
  findingId: string;
  kind: "exact_package" | "exact_existing" | "similar_package" | "similar_existing";
  /** The task of the answer that has a match. */
  sourceIndex: number;
  /** The match: an earlier task of the answer, or a stored one. */
  candidateType: "package" | "existing";
  candidateSourceIndex: number | null;
  candidateTaskId: string | null;
  candidateTaskNumber: number | null;
  candidateTitle: string;
  /** From the similarity threshold up to 1. */
  score: number;
  exact: boolean;
}

/** A task of the answer, whatever it is worth. */
export interface TaskImportRow extends TaskDecision {
  clientKey: string | null;
  /** Null for what is no task at all. A faulty task is shown with its faulty values. */
  normalized: NormalizedImportTask | null;
  normalizedValues: NormalizationChange[];
  duplicateFindingIds: string[];
  errors: ImportIssue[];
  warnings: ImportIssue[];
}

export interface StatusTaskCount {
  statusRef: string;
  taskCount: number;
}

/** What a replacement removes, the tasks in Trash included. */
export interface ReplaceImpact {
  taskCount: number;
  projectRelationCount: number;
  urlAttachmentCount: number;
  localAttachmentCount: number;
  dateValueCount: number;
  doneTaskCount: number;
  completionMetadataCount: number;
  trashTaskCount: number;
  trashMetadataCount: number;
  statusDistribution: StatusTaskCount[];
}

/** Unless said otherwise, about the selected tasks without errors. */
export interface TaskImportSummary {
  sourceTaskCount: number;
  /** With and without errors. */
  selectedTaskCount: number;
  validSelectedTaskCount: number;
  existingTaskCount: number;
  resultingTaskCount: number;
  replacedTaskCount: number;
  affectedStatuses: StatusTaskCount[];
  affectedProjects: { projectRef: string; taskCount: number }[];
  dateUsage: Partial<Record<DateField, number>>;
  attachmentUsage: { urlAttachmentCount: number };
  nextTaskNumbers: { first: number | null; last: number | null; next: number };
  replaceImpact?: ReplaceImpact;
}

export interface TaskImportPreview {
  previewVersion: 1;
  domain: "tasks";
  contract: { name: string; version: number };
  importMode: ImportMode;
  state: "invalid" | "warning" | "ready";
  input: AnswerFacts & { sourceTaskCount: number };
  binding: ContextBinding;
  summary: TaskImportSummary;
  tasks: TaskImportRow[];
  /** Like the warnings, about the whole answer; those of single tasks stand in their rows. */
  errors: ImportIssue[];
  warnings: ImportIssue[];
  duplicateFindings: DuplicateFinding[];
  normalizedPayloadChecksum: string | null;
  previewChecksum: string;
  eligibleForApply: boolean;
  /** Null unless the preview can be applied. */
  previewToken: string | null;
  previewExpiresAt: string | null;
}

/** The answer of `POST /api/ai-bridge/tasks/import/apply`. */
export interface TaskApplyResult {
  schema: "tamsel.tasks.apply.result";
  version: 1;
  operation: "task_import";
  summary: {
    importMode: ImportMode;
    importedCount: number;
    replacedCount: number;
    resultingCount: number;
    createdTaskNumbers: number[];
    affectedStatusCount: number;
    affectedProjectCount: number;
  };
  revision: { before: number; after: number };
  preview: { state: "consumed"; checksum: string };
  /** The copy of the data from before the import. */
  backup: { id: string | null; createdAt: string | null; protected: boolean };
  commit: { outcome: "verified" | "reconciled_committed" };
  /** What the page has to load again. */
  reload: { dashboard: false; tasks: true };
}
