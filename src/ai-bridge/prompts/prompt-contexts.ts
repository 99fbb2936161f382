import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { AdvisoryCardReference, ContextBinding } from "../../../model/ai-bridge/safe-context.ts";
import { recoveryGate as processGate } from "../../gate/gate.ts";
import type { CardsImportConstraints } from "../answers/cards-schema.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "../gate.ts";
import { createTokenRegistry, type TokenRegistry } from "../token-registry.ts";

/** What a prompt for cards has promised, and which card each of its references stood for. */
export interface PromptContextPackage {
  registryVersion: 1;
  domain: "cards";
  binding: ContextBinding;
  /** The request ends when this changes. */
  dashboardChecksum: string;
  contextChecksum: string;
  schemaChecksum: string;
  settingsChecksum: string;
  promptChecksum: string;
  constraints: CardsImportConstraints;
  /** By "C1", "C2" and so on. */
  cardReferences: Record<string, AdvisoryCardReference>;
  referenceMapChecksum: string;
  /** Nobody can tell which link is meant by one of these alone. */
  shortenedUrls: string[];
}

export type PromptContexts = Pick<TokenRegistry<PromptContextPackage>, "create" | "read">;

export interface PromptContextsOptions {
  recoveryGate?: AiBridgeGate;
  now?: () => Date;
}

/** The dashboards that imports have made, by the packages of their requests: for the rest of an answer they are no change. */
export const importedDashboards = new Map<string, string>();

/** Keeps the packages from the prompt until its answer comes back. */
export function createAiBridgeCardsPromptRegistryService({
  recoveryGate = processGate,
  now,
}: PromptContextsOptions = {}): PromptContexts {
  const { promptContextTtlMs, maxActivePromptContexts, maxPromptContextEntryBytes } = AI_BRIDGE_CARDS_IMPORT_LIMITS;
  return createTokenRegistry<PromptContextPackage>({
    limits: {
      ttlMs: promptContextTtlMs,
      maxEntries: maxActivePromptContexts,
      maxEntryBytes: maxPromptContextEntryBytes,
    },
    codePrefix: "AI_CARDS_IMPORT_PROMPT_CONTEXT_",
    refusals: {
      full: ["REGISTRY_FULL", "Prompt Context registry заполнен.", 503],
      tooLarge: ["ENTRY_TOO_LARGE", "Prompt Context package превышает допустимый размер.", 413],
      notFound: ["TOKEN_NOT_FOUND", "Prompt Context token не найден.", 404],
      expired: ["EXPIRED", "Prompt Context token истёк."],
    },
    assertAllowed: (step) => {
      const capability = step === "create" ? "aiBridgePrompt" : "aiBridgeImport";
      assertAiBridgeAllowed(recoveryGate, `ai_bridge_cards_prompt_context_${step}`, capability);
    },
    now,
  });
}

/** Shared by the prompts, which fill it, and the import of their answers. */
export const defaultAiBridgeCardsPromptRegistryService = createAiBridgeCardsPromptRegistryService();
