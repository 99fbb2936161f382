/**
 * Turns a configuration of any earlier version into a complete current document, for a restore. The preview and the
 * apply each run it and must agree to the byte, so it knows no clock, no random number and no file.
 */

import { CodedError } from "../../model/coded-error.ts";
import {
  ALLOWED_CARD_KINDS,
  ALLOWED_PROJECT_STATUSES,
  type CardKind,
  type DashboardConfig,
  isValidCardId,
} from "../../model/dashboard.ts";
import { cloneJson, isPlainObject, type JsonObject, listOf, stableClone } from "../../model/json.ts";
import { normalizeConfig } from "../../model/normalize-config.ts";
import { createWorkspaceId } from "../../model/workspace-ids.ts";
import { serializeJson } from "../storage/atomic-json.ts";
import { checksumText } from "../storage/checksum.ts";
import { type StoredText, serializeDocument } from "../storage/stored-text.ts";
import { type CardReference, inspectCardIds, validateWorkspaceIds } from "./card-ids.ts";
import { normalizeAndValidateCompleteConfig } from "./complete-config.ts";

export interface SchemaProfile {
  layout: "workspaces" | "legacy_blocks";
  hasArchivedWorkspaces: boolean;
  hasCardKinds: boolean;
  hasProjectMeta: boolean;
  hasStableCardIds: boolean;
  cardCount: number;
  workspaceCount: number;
}

export interface IdentityMatch {
  cardId: string;
  method: "exact_semantic_match";
  sourceWorkspaceId: string;
  sourceCardIndex: number;
  currentWorkspaceId: string;
  currentCardIndex: number;
}

export type LegacyMigrationStep =
  | {
      code: "LEGACY_WORKSPACE_ID_GENERATED" | "LEGACY_WORKSPACE_ID_DEDUPLICATED";
      workspaceIndex: number;
      before: string | null;
      after: string;
    }
  | {
      code: "LEGACY_CARD_KIND_INFERRED" | "LEGACY_PROJECT_STATUS_DEFAULTED";
      workspaceIndex: number;
      cardIndex: number;
      before: unknown;
      after: string;
    }
  | {
      code: "LEGACY_CARD_ID_GENERATED";
      workspaceId: string;
      cardIndex: number;
      cardId: string;
      reason: "ambiguous_exact_match" | "no_exact_match";
    };

export interface LegacyMigrationReport {
  version: 1;
  schemaProfile: SchemaProfile;
  preservedWorkspaceIds: number;
  generatedWorkspaceIds: number;
  preservedCardIds: number;
  matchedCardIds: number;
  generatedCardIds: number;
  inferredCardKinds: number;
  defaultedProjectStatuses: number;
  identityMatches: IdentityMatch[];
  steps: LegacyMigrationStep[];
}

export interface LegacyMigrationResult {
  config: DashboardConfig;
  configText: StoredText;
  report: LegacyMigrationReport;
}

type FingerprintedCard = CardReference & { fingerprint: string };

class LegacyConfigMigrationError extends CodedError {
  static override readonly statusCode = 422;
}

export function migrateLegacyConfig(
  rawConfig: unknown,
  options: { sourceChecksum?: string; currentConfig?: DashboardConfig | null } = {},
): LegacyMigrationResult {
  if (!isPlainObject(rawConfig)) {
    const message = "Legacy Config должен содержать JSON-объект.";
    throw new LegacyConfigMigrationError("RECOVERY_LEGACY_CONFIG_INVALID", message);
  }
  const sourceChecksum = options.sourceChecksum ?? checksumText(serializeJson(rawConfig));
  const source = cloneJson(rawConfig);
  const report: LegacyMigrationReport = {
    version: 1,
    schemaProfile: detectSchemaProfile(rawConfig),
    preservedWorkspaceIds: 0,
    generatedWorkspaceIds: 0,
    preservedCardIds: 0,
    matchedCardIds: 0,
    generatedCardIds: 0,
    inferredCardKinds: 0,
    defaultedProjectStatuses: 0,
    identityMatches: [],
    steps: [],
  };
  giveWorkspaceIds(source, sourceChecksum, report);
  inferCardKinds(source, report);

  const normalized = normalizeConfig(source);
  validateWorkspaceIds(normalized);
  giveCardIds(normalized, options.currentConfig ?? null, sourceChecksum, report);
  const config = normalizeAndValidateCompleteConfig(normalized);
  return { config, configText: serializeDocument(config, "workspaces"), report };
}

export function detectSchemaProfile(rawConfig: unknown): SchemaProfile {
  const config = isPlainObject(rawConfig) ? rawConfig : {};
  const workspaces = listOf(config.workspaces);
  const cards = cardListsOf(config).flat();
  const cardRecords = cards.filter(isPlainObject);
  return {
    layout: workspaces.length > 0 ? "workspaces" : "legacy_blocks",
    hasArchivedWorkspaces: workspaces.some((entry) => isPlainObject(entry) && Object.hasOwn(entry, "archived")),
    hasCardKinds: cardRecords.some((card) => isCardKind(card.kind)),
    hasProjectMeta: cardRecords.some((card) => isPlainObject(card.projectMeta)),
    hasStableCardIds: cardRecords.some((card) => isValidCardId(card.id)),
    cardCount: cards.length,
    workspaceCount: Math.max(1, workspaces.length),
  };
}

/**
 * Equal for values that say the same, whatever the order of their members. Generated identifiers follow from it, so it
 * can't change to the order of `stableStringify`, which takes names like "10" for texts.
 */
export function semanticFingerprint(value: unknown): string {
  return checksumText(JSON.stringify(stableClone(value)));
}

function giveWorkspaceIds(source: JsonObject, sourceChecksum: string, report: LegacyMigrationReport): void {
  const used = new Set<string>();
  listOf(source.workspaces).forEach((workspace, workspaceIndex) => {
    if (!isPlainObject(workspace)) return;
    const before = typeof workspace.id === "string" ? workspace.id.trim() : "";
    let id = before;
    if (before !== "" && !used.has(before)) {
      report.preservedWorkspaceIds += 1;
    } else {
      const base = createWorkspaceId(workspace.title, workspaceIndex);
      id = base;
      for (let n = 1; used.has(id); n += 1) {
        id = `${base}-${checksumText(`${sourceChecksum}:${workspaceIndex}:${n}`).slice(0, 8)}`;
      }
      report.generatedWorkspaceIds += 1;
      report.steps.push({
        code: before === "" ? "LEGACY_WORKSPACE_ID_GENERATED" : "LEGACY_WORKSPACE_ID_DEDUPLICATED",
        workspaceIndex,
        before: before || null,
        after: id,
      });
    }
    workspace.id = id;
    used.add(id);
  });
}

function inferCardKinds(source: JsonObject, report: LegacyMigrationReport): void {
  cardListsOf(source).forEach((cards, workspaceIndex) => {
    cards.forEach((card, cardIndex) => {
      if (!isPlainObject(card)) return;
      if (!isCardKind(card.kind)) {
        const before = card.kind ?? null;
        const after: CardKind = isPlainObject(card.projectMeta) ? "project" : "collection";
        card.kind = after;
        report.inferredCardKinds += 1;
        report.steps.push({ code: "LEGACY_CARD_KIND_INFERRED", workspaceIndex, cardIndex, before, after });
      }
      if (card.kind !== "project") return;
      const projectMeta = isPlainObject(card.projectMeta) ? card.projectMeta : {};
      card.projectMeta = projectMeta;
      if (ALLOWED_PROJECT_STATUSES.some((status) => status === projectMeta.status)) return;
      const before = projectMeta.status ?? null;
      projectMeta.status = "active";
      report.defaultedProjectStatuses += 1;
      report.steps.push({
        code: "LEGACY_PROJECT_STATUS_DEFAULTED",
        workspaceIndex,
        cardIndex,
        before,
        after: "active",
      });
    });
  });
}

/**
 * A card keeps its identifier, or takes that of the one current card that says the same, or gets one that follows from
 * the source alone.
 */
function giveCardIds(
  config: DashboardConfig,
  currentConfig: DashboardConfig | null,
  sourceChecksum: string,
  report: LegacyMigrationReport,
): void {
  const { cards, ids } = inspectCardIds(config, { allowMissing: true });
  const sourceCards = cards.map(withFingerprint);
  const sourceGroups = groupByFingerprint(sourceCards);
  const currentGroups = groupByFingerprint(
    currentConfig ? inspectCardIds(currentConfig).cards.map(withFingerprint) : [],
  );
  const used = new Set(ids.keys());
  report.preservedCardIds = used.size;

  for (const reference of sourceCards) {
    const { card, cardIndex, workspaceId, fingerprint } = reference;
    if (Object.hasOwn(card, "id")) continue;
    const alike = currentGroups.get(fingerprint) ?? [];
    const isAmbiguous = alike.length > 1 || (sourceGroups.get(fingerprint) ?? []).length > 1;
    const match = isAmbiguous ? undefined : alike[0];
    const matchedId = match?.card.id;
    if (match && isValidCardId(matchedId) && !used.has(matchedId)) {
      card.id = matchedId;
      report.matchedCardIds += 1;
      report.identityMatches.push({
        cardId: matchedId,
        method: "exact_semantic_match",
        sourceWorkspaceId: workspaceId,
        sourceCardIndex: cardIndex,
        currentWorkspaceId: match.workspaceId,
        currentCardIndex: match.cardIndex,
      });
      used.add(matchedId);
    } else {
      const cardId = deriveCardId(reference, sourceChecksum, used);
      card.id = cardId;
      report.generatedCardIds += 1;
      const reason = isAmbiguous ? "ambiguous_exact_match" : "no_exact_match";
      report.steps.push({ code: "LEGACY_CARD_ID_GENERATED", workspaceId, cardIndex, cardId, reason });
      used.add(cardId);
    }
  }
}

function deriveCardId(card: FingerprintedCard, sourceChecksum: string, used: Set<string>): string {
  const seed = [sourceChecksum, card.workspaceId, card.workspaceIndex, card.cardIndex, card.fingerprint].join(":");
  for (let n = 0; ; n += 1) {
    const id = `card_${checksumText(`${seed}:${n}`).slice(0, 32)}`;
    if (!used.has(id)) return id;
  }
}

function withFingerprint(reference: CardReference): FingerprintedCard {
  const { id, ...content } = reference.card;
  return { ...reference, fingerprint: semanticFingerprint(content) };
}

function groupByFingerprint(cards: FingerprintedCard[]): Map<string, FingerprintedCard[]> {
  const groups = new Map<string, FingerprintedCard[]>();
  for (const card of cards) {
    const group = groups.get(card.fingerprint);
    if (group) group.push(card);
    else groups.set(card.fingerprint, [card]);
  }
  return groups;
}

/** The card lists of all workspaces, or the one of a document from before workspaces. */
function cardListsOf(config: JsonObject): unknown[][] {
  const workspaces = listOf(config.workspaces);
  if (workspaces.length === 0) return [listOf(config.blocks)];
  return workspaces.map((workspace) => (isPlainObject(workspace) ? listOf(workspace.blocks) : []));
}

function isCardKind(value: unknown): value is CardKind {
  return ALLOWED_CARD_KINDS.some((kind) => kind === value);
}
