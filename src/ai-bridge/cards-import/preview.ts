import type { CardMapping, CardProposalView } from "../../../model/ai-bridge/cards-import.ts";
import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import type { TasksContext } from "../../tasks/store.ts";
import type { StrictJsonResult } from "../answers/strict-json.ts";
import type { PromptContextPackage } from "../prompts/prompt-contexts.ts";
import { checksumValue } from "../stable-json.ts";
import type { TokenEntry } from "../token-registry.ts";
import { createTargetCatalog } from "./card-views.ts";
import { bindToData, type CardsImportPayload, PREVIEW_FRAME, type PreviewBody } from "./import-payload.ts";
import { judgeAnswer } from "./judge-answer.ts";
import { nameOwnLinks } from "./own-links.ts";
import { isTakenByDefault } from "./placement.ts";
import type { NormalizedCardProposal } from "./proposals.ts";
import { listRejectedLinks } from "./proposed-links.ts";

export interface AnswerPreview {
  body: PreviewBody;
  /** What to keep of an answer that can be used. */
  payload: Omit<CardsImportPayload, "previewChecksum"> | null;
}

/** The first look at an answer: none of its proposals has a place yet. */
export function previewAnswer(
  answer: StrictJsonResult,
  data: TasksContext,
  promptContext: TokenEntry<PromptContextPackage> | null,
): AnswerPreview {
  const promised = promptContext?.payload ?? null;
  const { config } = data;
  const judged = judgeAnswer(answer, { promised, config, ownLinks: nameOwnLinks(config) });
  const { entries, errors, warnings, counts, schemaChecksum } = judged;
  const cards = entries.flatMap(({ normalized }) => (normalized ? [normalized] : []));
  const rejectedValues = listRejectedLinks(cards);
  const mappings = cards.map(createInitialMapping);
  const { name, version } = CONTRACTS.cards;
  const normalizedPayloadChecksum = errors.length === 0 ? checksumValue({ schema: name, version, cards }) : null;
  const shared: Pick<CardsImportPayload, "binding" | "input" | "promptContext"> = {
    binding: { ...bindToData(data), tasksBindingRequired: false },
    input: { ...answer.facts, ...counts },
    promptContext: {
      used: promptContext !== null,
      state: promptContext ? "active" : "not_used",
      packageChecksum: promptContext?.payloadChecksum ?? null,
      expiresAt: promptContext?.expiresAt ?? null,
    },
  };
  const body: PreviewBody = {
    ...PREVIEW_FRAME,
    state: errors.length === 0 ? "unmapped" : "invalid",
    readyForStage7B: false,
    ...shared,
    summary: {
      ...counts,
      includedProposalCount: 0,
      mappedProposalCount: 0,
      unmappedProposalCount: counts.proposalCardCount,
      targetWorkspaceCount: 0,
      targetSlotCount: 0,
      destructiveOperationCount: 0,
      lifecycleResolutionCount: 0,
      rejectedValueCount: rejectedValues.length,
      omittedUnsafeValueCount: rejectedValues.length,
    },
    normalizedCards: entries.map((entry) => ({
      ...entry,
      normalized: entry.normalized && viewProposal(entry.normalized),
    })),
    targetCatalog: createTargetCatalog(config),
    mappings,
    lifecycle: {
      required: false,
      disappearingProjects: [],
      appearingProjects: [],
      affectedTasks: [],
      replacementProjects: [],
      unresolvedCount: 0,
    },
    errors,
    warnings,
    rejectedValues,
    omittedUnsafeValues: rejectedValues,
    checksums: {
      schemaChecksum,
      normalizedPayloadChecksum,
      mappingChecksum: checksumValue(mappings),
      lifecycleChecksum: checksumValue({}),
      planChecksum: null,
    },
  };
  if (normalizedPayloadChecksum === null) return { body, payload: null };
  const placement = { mappings, effectivePlan: null, projectNumbers: null };
  const checksums = { schemaChecksum, normalizedPayloadChecksum };
  return { body, payload: { ...shared, ...checksums, cards, validationWarnings: warnings, ...placement } };
}

/** The identifiers of cards stay on the server. */
export function viewProposal({ reference, ...proposal }: NormalizedCardProposal): CardProposalView {
  const { status, cardRef, card } = reference;
  return { ...proposal, reference: { status, cardRef, card } };
}

function createInitialMapping({ clientKey, links }: NormalizedCardProposal): CardMapping {
  return {
    clientKey,
    included: false,
    target: null,
    acknowledgements: {
      referenceTargetMismatch: false,
      destructiveReplace: false,
      kindChange: false,
      projectStatusChange: false,
    },
    linkDecisions: links.map((link) => ({
      clientKey: link.clientKey ?? "",
      included: isTakenByDefault(link),
      duplicateAcknowledged: false,
    })),
  };
}
