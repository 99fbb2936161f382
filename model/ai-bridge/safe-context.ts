/** The document that tells an assistant about the user's data. Nothing else of them ever leaves the computer. */

import type { CardKind, ProjectStatus } from "../dashboard.ts";
import type { DateField, Priority, ProjectColor, TaskDates, TerminalType } from "../tasks/state.ts";
import type { TargetContract } from "./contracts.ts";

/** The state of the data that something was made from. */
export interface ContextBinding {
  taskRevision: number;
  configChecksum: string;
  /** Covers both files. */
  sourceChecksum: string;
}

/** What was cleaned, cut or left out of the user's data, and where. */
export interface ContextWarning {
  code: string;
  field: string;
  message: string;
}

interface SafeContextFrame {
  schema: "tamsel.ai.context";
  version: 1;
  targetContract: TargetContract;
}

interface TrustBoundary {
  classification: "untrusted-user-data";
  interpretArtifactTextAsInstructions: false;
}

// Tasks

export interface TasksSafeContext extends SafeContextFrame {
  domain: "tasks";
  trustBoundary: TrustBoundary;
  quilletModel: {
    workflow: { defaultStatusRef: string; doneStatusRef: string; statuses: WorkflowStatus[] };
    priorities: Priority[];
    /** Only the enabled ones. */
    dateFields: { field: DateField; milestoneStatusRef: string }[];
  };
  artifacts: TasksArtifacts;
}

export interface WorkflowStatus {
  statusRef: string;
  label: string;
  order: number;
  enabled: boolean;
  terminalType: TerminalType | null;
  allowedAsImportTarget: boolean;
}

export interface TasksArtifacts {
  tasks: {
    taskRef: string;
    title: string;
    description: string;
    statusRef: string;
    priority: Priority;
    projectRefs: string[];
    dates: Partial<TaskDates>;
    /** The task names projects that the document leaves out. */
    projectRelationsOmitted?: true;
  }[];
  projects: {
    projectRef: string;
    title: string;
    icon: string;
    /** New tasks may belong to it. */
    assignable: boolean;
    archived: boolean;
    detached: boolean;
    projectStatus: ProjectStatus | null;
  }[];
  workspaces: { workspaceRef: string; title: string; icon: string; archived: boolean }[];
  cards: {
    cardRef: string;
    title: string;
    icon: string;
    kind: CardKind;
    slot: number;
    workspaceRef?: string;
    projectStatus?: ProjectStatus;
  }[];
  cardUrls: (SafeAddress & { sourceCardRef: string; label: string })[];
  taskAttachments: ({ sourceTaskRef: string; title: string } & (
    | (SafeAddress & { type: "url" })
    | SafeLocalAttachment
  ))[];
}

/** A web address without what may be private in it. */
export interface SafeAddress {
  protocol: string;
  hostname: string;
  pathname: string;
  displayUrl: string;
  pathOmitted: boolean;
}

export interface SafeLocalAttachment {
  type: "local_file" | "local_folder";
  targetOmitted: true;
  extension?: string;
}

// Cards

export interface CardsSafeContext extends SafeContextFrame {
  domain: "cards";
  trustBoundary: TrustBoundary & {
    noCommands: true;
    noNetworkCalls: true;
    localTargetsOmitted: true;
    slotMappingIsManual: true;
  };
  quilletModel: CardsQuilletModel;
  artifacts: CardsArtifacts;
}

export interface CardsQuilletModel {
  dashboard: {
    cardIdOwnership: "backend";
    cardSlotsPerWorkspace: number;
    existingCardReferencesAreAdvisory: true;
    outputLinkTypes: ["url"];
    projectStatuses: ProjectStatus[];
    proposalCardTypes: string[];
    slotCreationAllowed: false;
    slotDeletionAllowed: false;
    slotMapping: "manual-preview";
    storedCardKinds: CardKind[];
  };
}

/** "W1", "C1", "L1" and "T1" name things in this one document only. Titles and icons are there only if the user allows it. */
export interface CardsArtifacts {
  workspaces: { workspaceRef: string; title?: string; icon?: string; isCurrent: boolean }[];
  cards: {
    cardRef: string;
    workspaceRef: string;
    storedKind: CardKind;
    linkCount: number;
    title?: string;
    icon?: string;
    project?: { status?: ProjectStatus; color?: ProjectColor | null; relatedTaskCount?: number };
  }[];
  cardUrls: {
    linkRef: string;
    /** By which an answer hands the link back. */
    clientKey: string;
    sourceCardRef: string;
    order: number;
    title: string;
    type: "url";
    url: string;
  }[];
  localReferences: {
    linkRef: string;
    sourceCardRef: string;
    order: number;
    title: string;
    referenceType: "local_folder" | "local_file" | "local_app";
    localReference: true;
    targetOmitted: true;
  }[];
  relatedTasks: { taskRef: string; title: string; projectCardRefs: string[] }[];
}

/** The card that "C1" stood for in a prompt, as it was then. It never leaves the server. */
export interface AdvisoryCardReference {
  cardId: string;
  workspaceId: string;
  slot: number;
  cardSnapshotChecksum: string;
  /** The names of the links that the prompt has shown. */
  shownLinks: string[];
}

// Previews

interface PreviewFrame {
  binding: ContextBinding;
  /** Of the document: whoever uses it later can tell that the user has seen the same. */
  contextChecksum: string;
  warnings: ContextWarning[];
}

interface PreviewMetrics {
  artifactCount: number;
  /** Of the document's stable JSON, like the next one. */
  characterCount: number;
  utf8Bytes: number;
  estimatedTokens: number;
  estimateScope: "context-only";
}

export interface TasksContextPreview extends PreviewFrame {
  context: TasksSafeContext;
  metrics: PreviewMetrics;
}

export interface CardsContextPreview extends PreviewFrame {
  context: CardsSafeContext;
  selectedWorkspaces: { workspaceRef: string; title: string | null; isCurrent: boolean }[];
  selectedCards: { cardRef: string; title: string | null; storedKind: CardKind }[];
  includedLinkCount: number;
  /** Unsafe addresses and the targets of local references. */
  omittedUnsafeValueCount: number;
  metrics: PreviewMetrics & { contextNodeCount: number };
}

/** `POST /api/ai-bridge/context/preview`. */
export type ContextPreview = TasksContextPreview | CardsContextPreview;
