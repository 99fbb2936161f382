/**
 * What the cards import carries and answers: an assistant's proposals, the places that the user gives them, what they
 * would change there, and the result of the change.
 */

import type { CardKind, ProjectStatus } from "../dashboard.ts";
import type { AffectedTaskEntry } from "../tasks/api.ts";
import type { AnswerFacts, ImportIssue } from "./imports.ts";

export const CARD_OPERATIONS = [
  "propose_new_card",
  "update_existing_card",
  "add_links_to_existing_card",
  "propose_empty_card",
] as const;
export const PROPOSED_CARD_TYPES = ["collection", "project", "empty"] as const;

export type CardOperation = (typeof CARD_OPERATIONS)[number];
export type ProposedCardType = (typeof PROPOSED_CARD_TYPES)[number];

/** Only a blocking issue keeps an answer from being used. */
export interface CardsImportIssue extends ImportIssue {
  blocking: boolean;
}

// Proposals

export interface ProposedLink {
  /** Its position in the proposal's list. */
  sourceIndex: number;
  clientKey: string | null;
  title: string | null;
  linkType: "url" | null;
  /** The address without credentials; null when it was refused. */
  url: string | null;
  /** Its short form, in which an assistant is shown the links that there are. */
  comparisonKey: string | null;
  /** One of the user's links, handed back by its name: `url` is its whole address. */
  isOwn: boolean;
  /** The address may lead elsewhere than the title says: it has lost its end, or is the short form of several. */
  isPartial: boolean;
  /** What was dropped from the end of the address, without secrets: another page may open now. */
  omittedEnd: string;
  rejected: boolean;
  rejectionReason: string | null;
  duplicateWithinProposal: boolean;
  /** The key of the earlier link with the same address. */
  duplicateOf: string | null;
  normalizations: string[];
  errors: CardsImportIssue[];
  warnings: CardsImportIssue[];
}

/** The card that a proposal was made for, as the prompt named it. */
export interface CardReferenceView {
  status: "resolved" | "unresolved" | "not_required";
  cardRef: string | null;
  /** That card as it is now; null when there is none. */
  card: ({ title: string; icon: string } & CardTarget) | null;
}

export interface CardProposal {
  /** Its position in the answer. */
  sourceIndex: number;
  clientKey: string | null;
  intendedOperation: CardOperation;
  referenceCardRef: string | null;
  reference: CardReferenceView;
  cardType: ProposedCardType;
  title: string | null;
  icon: string | null;
  project: { status: ProjectStatus } | null;
  links: ProposedLink[];
}

type GivenMember = "intendedOperation" | "referenceCardRef" | "cardType" | "title" | "icon";

/** A proposal as a preview shows it. What a faulty answer holds in these members is shown as it was given. */
export type CardProposalView = Omit<CardProposal, GivenMember> & Record<GivenMember, unknown>;

/** A link whose address was refused; the address itself is never repeated. */
export interface RejectedImportValue {
  sourceIndex: number;
  clientKey: string | null;
  /** Where it stands in the answer. */
  field: string;
  reason: string | null;
  rawValueOmitted: true;
}

// Requests

/** `POST /api/ai-bridge/cards/import/preview`. */
export interface CardsImportPreviewRequest {
  /** The answer as pasted. */
  jsonText: string;
  promptContextToken?: string | null;
}

/** `POST /api/ai-bridge/cards/import/preview/mapping`; rows that are not sent stay as they were. */
export interface CardsMappingRequest {
  previewToken: string;
  /** The `previewChecksum` of the preview that the user looks at. */
  expectedPreviewChecksum: string;
  mappings: CardMappingInput[];
  lifecycleResolutions?: LifecycleResolutionInput[];
}

export interface CardMappingInput {
  clientKey: string;
  included: boolean;
  target?: CardTarget | null;
  acknowledgements?: Partial<CardAcknowledgements>;
  linkDecisions?: (Omit<LinkDecision, "duplicateAcknowledged"> & Partial<LinkDecision>)[];
}

export type LifecycleResolutionInput = Omit<LifecycleResolution, "replacementProjectRef"> &
  Partial<LifecycleResolution>;

export interface CardTarget {
  workspaceId: string;
  /** 1, 2 or 3. */
  slot: number;
}

export const CARD_ACKNOWLEDGEMENTS = [
  "referenceTargetMismatch",
  "destructiveReplace",
  "kindChange",
  "projectStatusChange",
] as const;

/** What the user expressly agrees to. */
export type CardAcknowledgements = Record<(typeof CARD_ACKNOWLEDGEMENTS)[number], boolean>;

export interface LinkDecision {
  clientKey: string;
  included: boolean;
  duplicateAcknowledged: boolean;
}

/** Where a proposal goes, and with which of its links. */
export interface CardMapping {
  clientKey: string | null;
  included: boolean;
  target: CardTarget | null;
  acknowledgements: CardAcknowledgements;
  linkDecisions: LinkDecision[];
}

export const LIFECYCLE_ACTIONS = ["keep", "unlink", "replace"] as const;

/** What becomes of the tasks of a project that leaves the dashboard. */
export interface LifecycleResolution {
  /** "R1" and so on, as the preview numbers the leaving projects. */
  resolutionRef: string;
  action: (typeof LIFECYCLE_ACTIONS)[number];
  /** "P1" and so on; only for "replace". */
  replacementProjectRef: string | null;
}

// Placement

export interface CardSlotSummary {
  id: string;
  title: string;
  icon: string;
  kind: CardKind;
  projectStatus: ProjectStatus | null;
  linkCount: number;
  slot: number;
}

export interface CardLinkView {
  /** From 1. */
  order: number;
  title: string;
  type: string;
  /** A web address in its short form; local targets are not shown. */
  url: string | null;
  localTargetOmitted: boolean;
}

export interface CardView extends CardSlotSummary {
  links: CardLinkView[];
}

export interface TargetCatalog {
  workspaces: {
    workspaceId: string;
    title: string;
    icon: string;
    /** The one that the dashboard shows. */
    current: boolean;
    slots: CardSlotSummary[];
  }[];
}

type ComparedLink = Omit<CardLinkView, "order" | "localTargetOmitted">;

export interface CardDiff {
  titleChanged: boolean;
  iconChanged: boolean;
  kindChanged: boolean;
  projectStatusChanged: boolean;
  /** The card's note goes. */
  noteRemoved: boolean;
  removedLinks: Omit<CardLinkView, "order">[];
  addedLinks: ComparedLink[];
  /** Links that stay, here or on another card of the import, but under another title. */
  renamedLinks: { from: string; to: string }[];
  /** Web links only. */
  preservedLinks: ComparedLink[];
  /** Something of the present card is lost. */
  destructive: boolean;
}

export interface CardMappingView extends CardMapping {
  errors: CardsImportIssue[];
  warnings: CardsImportIssue[];
  /** Null, like the next three, until the proposal is included and has a place. */
  currentCard: CardView | null;
  proposedCard: CardView | null;
  diff: CardDiff | null;
  cardIdStrategy: {
    strategy: "preserve_target_slot_card_id";
    currentTargetCardId: string;
    resultingCardId: string;
    referenceCardIdTransferred: false;
    newBackendCardIdWillBeCreated: false;
  } | null;
  linkStrategy: "merge_append" | "replace_ordered";
  referenceRecommendation: CardReferenceView | null;
  /** Of the project that stands in the place: they pass to the new project that takes it. */
  inheritedTasks: AffectedTaskEntry[];
}

export interface CardsLifecyclePreview {
  /** Some project leaves or joins the dashboard. */
  required: boolean;
  disappearingProjects: {
    resolutionRef: string;
    projectId: string;
    title: string;
    icon: string;
    relatedTaskCount: number;
    selectedResolution: Omit<LifecycleResolution, "resolutionRef"> | null;
  }[];
  appearingProjects: {
    projectId: string;
    title: string;
    icon: string;
    automaticReattachTaskCount: number;
    colorStrategy: "reuse_detached_appearance" | "deterministic_on_apply";
    color: string;
  }[];
  affectedTasks: AffectedTaskEntry[];
  replacementProjects: { projectRef: string; title: string; icon: string; color: string }[];
  unresolvedCount: number;
}

// Answers

export interface CardsImportBinding {
  configChecksum: string;
  taskRevision: number;
  tasksChecksum: string;
  sourceChecksum: string;
  /** True once a project leaves or joins: then a change of the tasks makes the preview stale too. */
  tasksBindingRequired: boolean;
}

export interface CardsImportInput extends AnswerFacts {
  proposalCardCount: number;
  proposalLinkCount: number;
}

/** The answer of the preview and of every placement. */
export interface CardsImportPreview {
  previewVersion: 1;
  domain: "cards";
  contract: { name: string; version: number };
  /** "invalid" and the first "unmapped" come from the preview; "ready" and "warning" can be applied. */
  state: "invalid" | "unmapped" | "conflict" | "warning" | "ready";
  /** The placement is complete and free of errors. */
  readyForStage7B: boolean;
  applyAvailable: false;
  input: CardsImportInput;
  binding: CardsImportBinding;
  promptContext: {
    used: boolean;
    state: "active" | "not_used";
    packageChecksum: string | null;
    expiresAt: string | null;
  };
  summary: {
    proposalCardCount: number;
    proposalLinkCount: number;
    includedProposalCount: number;
    mappedProposalCount: number;
    unmappedProposalCount: number;
    targetWorkspaceCount: number;
    targetSlotCount: number;
    destructiveOperationCount: number;
    lifecycleResolutionCount: number;
    rejectedValueCount: number;
    omittedUnsafeValueCount: number;
  };
  /** One for each element of the answer's list; the issues come only with the first preview. */
  normalizedCards: {
    sourceIndex: number;
    clientKey: string | null;
    normalized: CardProposalView | null;
    errors?: CardsImportIssue[];
    warnings?: CardsImportIssue[];
  }[];
  targetCatalog: TargetCatalog;
  /** Plain rows in the first preview, with their effects once a placement was asked for. */
  mappings: (CardMapping | CardMappingView)[];
  lifecycle: CardsLifecyclePreview;
  errors: CardsImportIssue[];
  warnings: CardsImportIssue[];
  rejectedValues: RejectedImportValue[];
  omittedUnsafeValues: Pick<RejectedImportValue, "sourceIndex" | "clientKey" | "rawValueOmitted">[];
  checksums: {
    schemaChecksum: string;
    normalizedPayloadChecksum: string | null;
    mappingChecksum: string;
    lifecycleChecksum: string;
    planChecksum: string | null;
    previewChecksum: string;
    registryPayloadChecksum: string | null;
  };
  /** Null when the answer can't be used. */
  previewToken: string | null;
  previewExpiresAt: string | null;
}

/** `POST /api/ai-bridge/cards/import/apply`. */
export interface CardsApplyResult {
  schema: "tamsel.cards.apply.result";
  version: 1;
  operation: "cards_import";
  summary: {
    appliedProposalCount: number;
    affectedWorkspaceCount: number;
    affectedSlotCount: number;
    cardsUpdated: number;
    linksAdded: number;
    linksRemoved: number;
    projectsAppeared: number;
    projectsDisappeared: number;
    tasksReattached: number;
    tasksUnlinked: number;
    tasksReplaced: number;
  };
  revision: { before: number; after: number };
  preview: { state: "consumed"; checksum: string };
  backup: { id: string | null; createdAt: string | null; protected: boolean };
  commit: { outcome: "verified" | "reconciled_committed"; tasksChanged: boolean };
  /** What the page has to load again. */
  reload: { dashboard: true; tasks: boolean };
}
