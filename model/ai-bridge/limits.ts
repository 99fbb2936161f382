/**
 * What the AI bridge admits. A limit is the largest allowed value. Characters are UTF-16 units, bytes are those of UTF-8,
 * times are in milliseconds.
 */

import { MAX_TITLE_LENGTH } from "../tasks/forms.ts";

const KIB = 1024;
const MIB = 1024 * KIB;

/** The Safe Context and the requests for it. The catalogue hands them to the page. */
export const AI_BRIDGE_CONTEXT_LIMITS = Object.freeze({
  maxSelectionDepth: 6,
  maxSelectionRequestBytes: 64 * KIB,
  maxTasks: 200,
  maxProjects: 100,
  maxWorkspaces: 20,
  maxCards: 60,
  maxUrls: 300,
  maxAttachments: 300,
  maxArtifacts: 500,
  maxContextNodes: 5000,
  maxTitleLength: 200,
  maxStatusLabelLength: 120,
  maxDescriptionLength: 4000,
  maxIconLength: 16,
  maxRawUrlLength: 2048,
  maxDisplayUrlLength: 512,
  maxPathnameLength: 256,
  maxPathSegments: 8,
  softContextCharacters: 48_000,
  hardContextCharacters: 96_000,
  hardContextBytes: 256 * KIB,
});

/** The requests for a prompt, the prompts, and the texts of an answer as their schemas bound them. */
export const AI_BRIDGE_PROMPT_LIMITS = Object.freeze({
  maxRequestDepth: 8,
  maxRequestBytes: 64 * KIB,
  maxGoalLength: 2000,
  maxAdditionalGuidanceLength: 2000,
  defaultTaskCount: 10,
  maxTaskCount: 50,
  maxStatuses: 100,
  maxPriorities: 4,
  maxTaskTitleLength: MAX_TITLE_LENGTH,
  maxTaskDescriptionLength: 4000,
  maxClientKeyLength: 80,
  defaultCardCount: 3,
  maxCardCount: 60,
  defaultLinksPerCard: 20,
  maxLinksPerCard: 50,
  maxTotalCardLinks: 300,
  maxCardTitleLength: 200,
  maxCardIconLength: 16,
  maxLinkTitleLength: 200,
  maxUrlAttachmentTitleLength: MAX_TITLE_LENGTH,
  maxUrlLength: 512,
  softPromptCharacters: 64_000,
  hardPromptCharacters: 128_000,
  hardPromptBytes: 384 * KIB,
});

const { maxTaskCount, maxCardCount, maxLinksPerCard, maxTotalCardLinks } = AI_BRIDGE_PROMPT_LIMITS;
const { maxCardTitleLength, maxCardIconLength, maxLinkTitleLength } = AI_BRIDGE_PROMPT_LIMITS;

/** The import of tasks. It takes whatever a prompt may ask for. */
export const AI_BRIDGE_IMPORT_LIMITS = Object.freeze({
  /** Of the JSON body of any AI bridge request. */
  maxRouteBodyBytes: 2304 * KIB,
  maxJsonTextBytes: MIB,
  maxJsonDepth: 8,
  maxParsedNodes: 12_000,
  maxObjectKeys: 6000,
  maxTasks: maxTaskCount,
  maxTaskDecisions: maxTaskCount,
  maxUrlAttachmentsPerTask: 20,
  maxTotalUrlAttachments: 1000,
  maxValidationErrors: 500,
  maxSimilarFindingsPerTask: 5,
  maxSimilarFindings: 250,
  similarTitleThreshold: 0.82,
  maxRegistryEntryBytes: 1536 * KIB,
  maxRegistryTotalBytes: 16 * MIB,
  maxActivePreviews: 100,
  previewTtlMs: 10 * 60 * 1000,
});

/** The import of cards, which takes whatever a prompt may ask for, and what is remembered of their prompts. */
export const AI_BRIDGE_CARDS_IMPORT_LIMITS = Object.freeze({
  maxJsonTextBytes: 512 * KIB,
  maxJsonDepth: 8,
  maxParsedNodes: 5000,
  maxObjectKeys: 2500,
  maxCards: maxCardCount,
  maxIncludedCards: 3,
  maxLinksPerCard,
  maxTotalLinks: maxTotalCardLinks,
  maxCardTitleLength,
  maxCardIconLength,
  maxLinkTitleLength,
  maxValidationIssues: 500,
  maxMappings: maxCardCount,
  maxRegistryEntryBytes: 768 * KIB,
  maxRegistryTotalBytes: 16 * MIB,
  maxActivePreviews: 100,
  previewTtlMs: 10 * 60 * 1000,
  maxPromptContextEntryBytes: 128 * KIB,
  maxActivePromptContexts: 100,
  promptContextTtlMs: 60 * 60 * 1000,
});
