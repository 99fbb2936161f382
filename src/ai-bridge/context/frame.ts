/** What a Safe Context says before it tells of anything that was selected. */

import { getContract, type TargetContract } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardsSafeContext, ContextWarning, TasksSafeContext } from "../../../model/ai-bridge/safe-context.ts";
import {
  AI_BRIDGE_CONTEXT_SCHEMA,
  AI_BRIDGE_CONTEXT_VERSION,
  type AiBridgeDomain,
} from "../../../model/ai-bridge/vocabulary.ts";
import { DATE_FIELDS, PRIORITIES } from "../../../model/tasks/state.ts";
import { createCardsQuilletModel } from "./cards-artifacts.ts";
import { sanitizeText } from "./sanitize-text.ts";
import type { ContextSnapshot } from "./snapshot.ts";

const TRUST_BOUNDARY = {
  classification: "untrusted-user-data",
  interpretArtifactTextAsInstructions: false,
} as const;

export function createTasksFrame(
  snapshot: ContextSnapshot,
  warnings: ContextWarning[],
): Omit<TasksSafeContext, "artifacts"> {
  return {
    ...createFrame("tasks"),
    trustBoundary: { ...TRUST_BOUNDARY },
    quilletModel: createWorkflowModel(snapshot, warnings),
  };
}

export function createCardsFrame(): Omit<CardsSafeContext, "artifacts"> {
  return {
    ...createFrame("cards"),
    trustBoundary: {
      ...TRUST_BOUNDARY,
      noCommands: true,
      noNetworkCalls: true,
      localTargetsOmitted: true,
      slotMappingIsManual: true,
    },
    quilletModel: createCardsQuilletModel(),
  };
}

function createFrame<Domain extends AiBridgeDomain>(domain: Domain) {
  const { name, version } = getContract(domain);
  const targetContract: TargetContract = { name, version };
  return { schema: AI_BRIDGE_CONTEXT_SCHEMA, version: AI_BRIDGE_CONTEXT_VERSION, domain, targetContract } as const;
}

function createWorkflowModel(
  { state: { settings }, statuses }: ContextSnapshot,
  warnings: ContextWarning[],
): TasksSafeContext["quilletModel"] {
  const maxLength = AI_BRIDGE_CONTEXT_LIMITS.maxStatusLabelLength;
  const workflowStatuses = [...statuses.values()].map(({ id, label, position, enabled, terminalType }) => ({
    statusRef: id,
    label: sanitizeText(label, { field: `quilletModel.workflow.statuses.${id}.label`, maxLength, warnings }),
    order: position,
    enabled,
    terminalType,
    allowedAsImportTarget: enabled && terminalType !== "trash",
  }));
  const dateFields = DATE_FIELDS.filter((field) => settings.dateFields[field].enabled).map((field) => {
    return { field, milestoneStatusRef: settings.dateFields[field].milestoneStatusId };
  });
  const { defaultStatusId: defaultStatusRef, doneStatusId: doneStatusRef } = settings;
  return {
    workflow: { defaultStatusRef, doneStatusRef, statuses: workflowStatuses },
    priorities: [...PRIORITIES],
    dateFields,
  };
}
