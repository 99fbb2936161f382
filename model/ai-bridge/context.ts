/** What the page asks for the Safe Context with, and what it gets. */

import type { CardKind } from "../dashboard.ts";
import type { AttachmentType, DateField, Priority, TerminalType } from "../tasks/state.ts";
import type { TargetContract } from "./contracts.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "./limits.ts";
import type { CardsQuilletModel, ContextBinding } from "./safe-context.ts";
import type { AiBridgeDomain } from "./vocabulary.ts";

/** The lists of a selection and how many entries each may have. */
export const SELECTION_LIMITS = {
  taskIds: AI_BRIDGE_CONTEXT_LIMITS.maxTasks,
  projectIds: AI_BRIDGE_CONTEXT_LIMITS.maxProjects,
  workspaceIds: AI_BRIDGE_CONTEXT_LIMITS.maxWorkspaces,
  cardIds: AI_BRIDGE_CONTEXT_LIMITS.maxCards,
  cardLinkSelectors: AI_BRIDGE_CONTEXT_LIMITS.maxUrls,
  taskAttachmentSelectors: AI_BRIDGE_CONTEXT_LIMITS.maxAttachments,
} as const;
export type SelectionList = keyof typeof SELECTION_LIMITS;

export type ContextSelection = Record<SelectionList, string[]> & { includeRelatedProjects: boolean };

/** What the context of the cards tells, by domain: tasks have no use for these switches. */
export const CONTEXT_OPTION_DEFAULTS = {
  tasks: {
    includeWorkspaceMetadata: false,
    includeCardMetadata: false,
    includeProjectStatuses: false,
    includeProjectColors: false,
    includeProjectRelationSummary: false,
    includeLocalReferenceMetadata: false,
  },
  cards: {
    includeWorkspaceMetadata: true,
    includeCardMetadata: true,
    includeProjectStatuses: true,
    includeProjectColors: false,
    includeProjectRelationSummary: false,
    includeLocalReferenceMetadata: false,
  },
} as const;
export type ContextOptions = Record<keyof (typeof CONTEXT_OPTION_DEFAULTS)["cards"], boolean>;

export interface ContextPreviewRequest {
  domain: AiBridgeDomain;
  binding: ContextBinding;
  selection?: Partial<ContextSelection>;
  options?: Partial<ContextOptions>;
}

/** A request with every member in its place: lists sorted and without repeats, switches with their defaults. */
export interface ValidatedContextRequest {
  domain: AiBridgeDomain;
  binding: ContextBinding;
  selection: ContextSelection;
  options: ContextOptions;
}

/** Whether a link or an attachment may be shown outside: `displayUrl` is the reduced address of a safe web address. */
export interface Availability {
  available: boolean;
  displayUrl: string | null;
  unavailableReason: string | null;
}

interface CatalogLink extends Availability {
  selectorId: string;
  label: string;
  cardTitle: string;
}

/** Everything that can be selected for a context, in its order. */
export interface ContextCatalogLists {
  tasks: {
    selectorId: string;
    displayNumber: string;
    title: string;
    statusLabel: string;
    priority: Priority;
    /** Only in the domain of the cards. */
    projectIds?: string[];
  }[];
  statuses: { selectorId: string; label: string; enabled: boolean; terminalType: TerminalType | null }[];
  projects: {
    selectorId: string;
    title: string;
    icon: string;
    archived: boolean;
    detached: boolean;
    /** New tasks may belong to it. */
    assignable: boolean;
  }[];
  workspaces: { selectorId: string; title: string; icon: string; archived: boolean; current: boolean }[];
  cards: {
    selectorId: string;
    workspaceId: string;
    title: string;
    icon: string;
    kind: CardKind;
    workspaceTitle: string;
    /** From 1, like `order`. */
    slot: number;
    archived: boolean;
    linkCount: number;
  }[];
  /** Links of every type; empty in the domain of the tasks. */
  cardLinks: (CatalogLink & {
    cardId: string;
    workspaceId: string;
    type: string;
    order: number;
    localReference: boolean;
  })[];
  cardUrls: CatalogLink[];
  taskAttachments: (Availability & {
    selectorId: string;
    taskDisplayNumber: string;
    taskTitle: string;
    type: AttachmentType;
    title: string;
  })[];
}

interface CatalogFrame {
  catalogVersion: 1;
  /** Goes back with every request that is built on this catalogue. */
  binding: ContextBinding;
  catalog: ContextCatalogLists;
  limits: typeof AI_BRIDGE_CONTEXT_LIMITS;
}

/** `GET /api/ai-bridge/context/catalog`. */
export type ContextCatalog = CatalogFrame &
  (
    | {
        domain: "tasks";
        minimalContext: {
          targetContract: TargetContract;
          statusCount: number;
          priorities: Priority[];
          enabledDateFields: DateField[];
        };
      }
    | {
        domain: "cards";
        minimalContext: { targetContract: TargetContract } & Pick<
          CardsQuilletModel["dashboard"],
          "cardSlotsPerWorkspace" | "projectStatuses" | "outputLinkTypes"
        >;
      }
  );
