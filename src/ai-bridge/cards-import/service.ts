import type { CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import { readTasksContext, type TasksContext } from "../../tasks/store.ts";
import { parseCardsImportJson } from "../answers/strict-json.ts";
import { checksumDashboard } from "../binding.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import {
  defaultAiBridgeCardsPromptRegistryService,
  importedDashboards,
  type PromptContextPackage,
  type PromptContexts,
} from "../prompts/prompt-contexts.ts";
import { checksumValue } from "../stable-json.ts";
import type { TokenEntry } from "../token-registry.ts";
import {
  bindToData,
  type CardsImportPayload,
  type CardsPreviews,
  type DataChecksums,
  defaultCardsPreviews,
  sealPreview,
} from "./import-payload.ts";
import { buildMappedPreview } from "./mapped-preview.ts";
import { previewAnswer } from "./preview.ts";
import {
  AiBridgeCardsImportError,
  type ValidatedMappingRequest,
  validateCardsMappingRequest,
  validateCardsPreviewRequest,
} from "./requests.ts";

export interface CardsImportOptions {
  recoveryGate?: AiBridgeGate;
  contextProvider?: () => TasksContext;
  promptRegistry?: Pick<PromptContexts, "read">;
  previewRegistry?: Pick<CardsPreviews, "create" | "read" | "update">;
}

/** Shows what an assistant's answer would do to the dashboard, first by itself and then in the places that the user chooses. */
export function createAiBridgeCardsImportService({
  recoveryGate = processGate,
  contextProvider = readTasksContext,
  promptRegistry = defaultAiBridgeCardsPromptRegistryService,
  previewRegistry: previews = defaultCardsPreviews,
}: CardsImportOptions = {}) {
  const assertAllowed = (step: string) =>
    assertAiBridgeAllowed(recoveryGate, `ai_bridge_cards_import_${step}`, "aiBridgeImport");
  const readData = () => {
    assertAllowed("authoritative_read");
    return contextProvider();
  };

  return {
    createPreview(body: unknown): CardsImportPreview {
      assertAllowed("preview");
      const { jsonText, promptContextToken } = validateCardsPreviewRequest(body);
      const answer = parseCardsImportJson(jsonText);
      const data = readData();
      const promptContext = promptContextToken === null ? null : promptRegistry.read(promptContextToken);
      if (promptContext) assertSameDashboard(promptContext, data);
      const { body: preview, payload } = previewAnswer(answer, data, promptContext);
      const previewChecksum = checksumValue(preview);
      return sealPreview(preview, previewChecksum, payload && previews.create({ ...payload, previewChecksum }));
    },

    updateMapping(body: unknown): CardsImportPreview {
      assertAllowed("mapping_update");
      const request = validateCardsMappingRequest(body);
      const { previewToken: token, expectedPreviewChecksum, lifecycleResolutions } = request;
      const { payload: stored } = previews.read(token);
      const data = readData();
      const checksums = bindToData(data);
      assertSameData(stored, checksums);
      const placed = { ...stored, mappings: mergeMappings(stored, request) };
      const { body: preview, payload } = buildMappedPreview(placed, data, checksums, lifecycleResolutions);
      const previewChecksum = checksumValue(preview);
      const kept = previews.update(token, expectedPreviewChecksum, { ...payload, previewChecksum });
      return sealPreview(preview, previewChecksum, { ...kept, token });
    },
  };
}

export const defaultAiBridgeCardsImportService = createAiBridgeCardsImportService();

/** What the request has shown must still be there. */
function assertSameDashboard(
  { payload: { dashboardChecksum }, payloadChecksum }: TokenEntry<PromptContextPackage>,
  { config }: TasksContext,
): void {
  if ([dashboardChecksum, importedDashboards.get(payloadChecksum)].includes(checksumDashboard(config))) return;
  const message = "Prompt Context reference устарел после изменения Config.";
  throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_REFERENCE_CONTEXT_STALE", message, null, 409);
}

/** The tasks count only once the placement has an effect on them. */
function assertSameData({ binding }: CardsImportPayload, current: DataChecksums): void {
  const refuse = (message: string) => {
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_PREVIEW_STALE", message, null, 409);
  };
  if (binding.configChecksum !== current.configChecksum) refuse("Config изменился после Preview.");
  if (binding.tasksBindingRequired && binding.tasksChecksum !== current.tasksChecksum) {
    refuse("Tasks state изменился после lifecycle Preview.");
  }
}

/** A row that was sent replaces the stored one whole; the others stay. */
function mergeMappings(
  { cards, mappings }: CardsImportPayload,
  { mappings: sent }: ValidatedMappingRequest,
): CardsImportPayload["mappings"] {
  const refuse = (message: string) => {
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_MAPPING_INVALID", message, null, 400);
  };
  for (const row of sent) {
    const proposal = cards.find(({ clientKey }) => clientKey === row.clientKey);
    if (!proposal) return refuse("Mapping clientKey отсутствует в Preview.");
    const linkKeys = new Set(proposal.links.map(({ clientKey }) => clientKey));
    if (!row.linkDecisions.every(({ clientKey }) => linkKeys.has(clientKey))) {
      refuse("Link decision clientKey отсутствует в Preview.");
    }
  }
  return mappings.map((stored) => sent.find(({ clientKey }) => clientKey === stored.clientKey) ?? stored);
}
