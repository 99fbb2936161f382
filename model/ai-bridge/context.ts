/** What the page asks for the Safe Context with, and what it gets. */

import { AI_BRIDGE_CONTEXT_LIMITS } from "./limits.ts";
import type { ContextBinding } from "./safe-context.ts";
import type { AiBridgeDomain } from "./vocabulary.ts";

/** What was cleaned, cut or left out of the user's data, and where. */
export interface ContextWarning {
  code: string;
  field: string;
  message: string;
}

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
