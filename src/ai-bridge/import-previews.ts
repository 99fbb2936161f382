import { AI_BRIDGE_CARDS_IMPORT_LIMITS, AI_BRIDGE_IMPORT_LIMITS } from "../../model/ai-bridge/limits.ts";
import { recoveryGate as processGate } from "../gate/gate.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "./gate.ts";
import { createTokenRegistry, type TokenRegistry, type TokenRegistryLimits } from "./token-registry.ts";

/** What a token of an import preview stands for: an apply works from this alone, never from what the page sends back. */
export interface PreviewPayload {
  previewChecksum: string;
}

export interface ImportPreviewsOptions {
  recoveryGate?: AiBridgeGate;
  limits?: TokenRegistryLimits;
  now?: () => Date;
}

/** The previews of one kind of import that may still be applied. */
export function createImportPreviews<Payload extends PreviewPayload>(
  domain: "tasks" | "cards",
  { recoveryGate = processGate, limits = DOMAINS[domain].limits, now }: ImportPreviewsOptions = {},
): TokenRegistry<Payload> {
  const { gateName, codePrefix, operationPrefix, name, full } = DOMAINS[domain];
  return createTokenRegistry<Payload>({
    limits,
    codePrefix,
    operationPrefix,
    now,
    assertAllowed: (step) => assertAiBridgeAllowed(recoveryGate, `${gateName}_${step}`, "aiBridgeImport"),
    refusals: {
      full: ["REGISTRY_FULL", full, 503],
      tooLarge: ["ENTRY_TOO_LARGE", `${name} entry превышает допустимый размер.`, 413],
      noMemory: ["REGISTRY_MEMORY_LIMIT", `${name} исчерпал допустимый memory budget.`, 503],
    },
  });
}

const DOMAINS = {
  tasks: {
    limits: limitsOf(AI_BRIDGE_IMPORT_LIMITS),
    gateName: "ai_bridge_task_import_preview_token",
    codePrefix: "AI_TASK_IMPORT_PREVIEW_",
    operationPrefix: "task_apply",
    name: "Task Preview registry",
    full: "Registry предварительных просмотров заполнен.",
  },
  cards: {
    limits: limitsOf(AI_BRIDGE_CARDS_IMPORT_LIMITS),
    gateName: "ai_bridge_cards_import_preview_registry",
    codePrefix: "AI_CARDS_IMPORT_PREVIEW_",
    operationPrefix: "cards_apply",
    name: "Cards Preview registry",
    full: "Cards Preview registry заполнен.",
  },
};

function limitsOf(limits: typeof AI_BRIDGE_IMPORT_LIMITS | typeof AI_BRIDGE_CARDS_IMPORT_LIMITS): TokenRegistryLimits {
  return {
    ttlMs: limits.previewTtlMs,
    maxEntries: limits.maxActivePreviews,
    maxEntryBytes: limits.maxRegistryEntryBytes,
    maxTotalBytes: limits.maxRegistryTotalBytes,
  };
}
