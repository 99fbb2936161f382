import type {
  CardMapping,
  CardsImportBinding,
  CardsImportIssue,
  CardsImportPreview,
  CardTarget,
} from "../../../model/ai-bridge/cards-import.ts";
import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_CARDS_IMPORT_PREVIEW_VERSION } from "../../../model/ai-bridge/vocabulary.ts";
import { stableClone } from "../../../model/json.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { checksumDashboard } from "../binding.ts";
import { createImportPreviews, type PreviewPayload } from "../import-previews.ts";
import { checksumValue } from "../stable-json.ts";
import type { TokenEntry, TokenRegistry } from "../token-registry.ts";
import type { LifecyclePlan, ProjectNumbers } from "./lifecycle.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

/** What the server keeps of a preview. Placements and the apply work from this alone. */
export interface CardsImportPayload
  extends PreviewPayload,
    Pick<CardsImportPreview, "binding" | "input" | "promptContext"> {
  cards: NormalizedCardProposal[];
  normalizedPayloadChecksum: string;
  schemaChecksum: string;
  validationWarnings: CardsImportIssue[];
  mappings: CardMapping[];
  /** Null until the user has placed something. */
  effectivePlan: EffectivePlan | null;
  /** As in the latest preview; null until there was one with a placement. */
  projectNumbers: ProjectNumbers | null;
}

/** What was shown to the user, for the apply to hold against what it is about to write. */
export interface EffectivePlan {
  mappings: { clientKey: string | null; target: CardTarget; cardChecksum: string }[];
  lifecycle: LifecyclePlan;
}

export type CardsPreviews = TokenRegistry<CardsImportPayload>;

/** Shared by previews, placements and the apply. */
export const defaultCardsPreviews: CardsPreviews = createImportPreviews<CardsImportPayload>("cards");

export type DataChecksums = Omit<CardsImportBinding, "tasksBindingRequired">;

/** What a preview is tied to. */
export function bindToData({ config, state }: Pick<TasksContext, "config" | "state">): DataChecksums {
  const configChecksum = checksumDashboard(config);
  const tasksChecksum = checksumValue(state);
  const sourceChecksum = checksumValue({ configChecksum, tasksChecksum });
  return { configChecksum, taskRevision: state.revision, tasksChecksum, sourceChecksum };
}

/** The same in every preview. */
export const PREVIEW_FRAME = {
  previewVersion: AI_BRIDGE_CARDS_IMPORT_PREVIEW_VERSION,
  domain: "cards",
  contract: { name: CONTRACTS.cards.name, version: CONTRACTS.cards.version },
  applyAvailable: false,
} as const;

type LaterChecksum = "previewChecksum" | "registryPayloadChecksum";

/** A preview before it has got its token. */
export type PreviewBody = Omit<CardsImportPreview, "checksums" | "previewToken" | "previewExpiresAt"> & {
  checksums: Omit<CardsImportPreview["checksums"], LaterChecksum>;
};

/** The preview with what it can be applied by; an answer that can't be used is kept nowhere. */
export function sealPreview(
  body: PreviewBody,
  previewChecksum: string,
  kept: ({ token: string } & Pick<TokenEntry<unknown>, "expiresAt" | "payloadChecksum">) | null,
): CardsImportPreview {
  return stableClone({
    ...body,
    checksums: { ...body.checksums, previewChecksum, registryPayloadChecksum: kept?.payloadChecksum ?? null },
    previewToken: kept?.token ?? null,
    previewExpiresAt: kept?.expiresAt ?? null,
  });
}
