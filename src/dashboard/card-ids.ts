/**
 * The rules that guard the identifiers of cards and workspaces. Tasks refer to cards by them, so an identifier must
 * never change, vanish by accident or be made up by the page. Nothing is repaired here: the first fault is raised.
 */

import { CodedError } from "../../model/coded-error.ts";
import { isValidCardId } from "../../model/dashboard.ts";
import { isPlainObject, type JsonObject, toText } from "../../model/json.ts";
import { CARDS_PER_WORKSPACE } from "../../model/normalize-config.ts";
import { createIdentifier } from "../storage/identifiers.ts";

class CardIdError extends CodedError {
  static override readonly statusCode = 409;
}

export interface WorkspaceEntry {
  workspace: JsonObject;
  workspaceId: string;
  workspaceIndex: number;
  blocks: unknown[];
}

/** Where one card stands. `card` is the document's own object, so that an assignment changes the document. */
export interface CardReference {
  workspace: JsonObject;
  workspaceId: string;
  workspaceIndex: number;
  card: JsonObject;
  cardIndex: number;
}

export interface CardIdDiagnostics {
  cards: CardReference[];
  /** Each valid identifier with the card that has it, in document order. */
  ids: Map<string, CardReference>;
  /** The cards without an `id` member. A null there is a malformed identifier, not a missing one. */
  missing: CardReference[];
  totalCards: number;
}

const createCardId = () => createIdentifier("card");

export function inspectCardIds(config: unknown, options: { allowMissing?: boolean } = {}): CardIdDiagnostics {
  const cards = readWorkspaces(config).flatMap(readCards);
  const ids = new Map<string, CardReference>();
  const missing: CardReference[] = [];
  const malformed: CardReference[] = [];
  const repeated: { id: string; reference: CardReference; first: CardReference }[] = [];
  for (const reference of cards) {
    const { id } = reference.card;
    const first = isValidCardId(id) ? ids.get(id) : undefined;
    if (!Object.hasOwn(reference.card, "id")) missing.push(reference);
    else if (!isValidCardId(id)) malformed.push(reference);
    else if (first) repeated.push({ id, reference, first });
    else ids.set(id, reference);
  }

  if (malformed[0]) throw malformedId(malformed[0]);
  if (repeated[0]) throw repeatedId(repeated[0].id, repeated[0].first, repeated[0].reference);
  if (missing[0] && options.allowMissing !== true) {
    const place = describePlace(missing[0]);
    throw new CardIdError(
      "CARD_ID_MISSING",
      `У существующей карточки отсутствует ID: ${place}.`,
      detailsOf(missing[0]),
    );
  }
  return { cards, ids, missing, totalCards: cards.length };
}

export function validateWorkspaceIds(config: unknown): WorkspaceEntry[] {
  const entries = readWorkspaces(config);
  const firstIndexes = new Map<string, number>();
  for (const { workspace, workspaceIndex } of entries) {
    const workspaceId = toText(workspace.id || "").trim();
    if (workspaceId === "") {
      throw new CardIdError("WORKSPACE_ID_INVALID", `Workspace #${workspaceIndex + 1} не имеет ID.`, {
        workspaceIndex,
      });
    }
    const firstWorkspaceIndex = firstIndexes.get(workspaceId);
    if (firstWorkspaceIndex !== undefined) {
      throw new CardIdError("WORKSPACE_ID_DUPLICATE", `Обнаружен дублирующийся Workspace ID: ${workspaceId}`, {
        workspaceId,
        firstWorkspaceIndex,
        duplicateWorkspaceIndex: workspaceIndex,
      });
    }
    firstIndexes.set(workspaceId, workspaceIndex);
  }
  return entries;
}

/** Gives every card without an identifier a new one, in place, and returns their number. */
export function assignMissingCardIds(
  config: unknown,
  options: { allowedWorkspaceIds?: Iterable<string> } = {},
): number {
  const { ids, missing } = inspectCardIds(config, { allowMissing: true });
  const allowed = options.allowedWorkspaceIds ? new Set(options.allowedWorkspaceIds) : null;
  const used = new Set(ids.keys());
  for (const reference of missing) {
    if (allowed && !allowed.has(reference.workspaceId)) {
      const message = `Нельзя автоматически назначить ID карточке существующего Workspace "${reference.workspaceId}".`;
      throw new CardIdError("CARD_ID_MISSING", message, detailsOf(reference));
    }
    let id = createCardId();
    while (used.has(id)) id = createCardId();
    reference.card.id = id;
    used.add(id);
  }
  return missing.length;
}

export function getCardIdSet(config: unknown): Set<string> {
  return new Set(inspectCardIds(config).ids.keys());
}

/** The card identifiers of each workspace, also of one without cards. */
export function getWorkspaceCardIdMap(config: unknown): Map<string, Set<string>> {
  const byWorkspace = new Map(readWorkspaces(config).map((entry) => [entry.workspaceId, new Set<string>()]));
  for (const [id, reference] of inspectCardIds(config).ids) byWorkspace.get(reference.workspaceId)?.add(id);
  return byWorkspace;
}

function readWorkspaces(config: unknown): WorkspaceEntry[] {
  if (!isPlainObject(config)) throw badStructure("config.json должен содержать JSON-объект.");
  const workspaces = ownList(config, "workspaces");
  if (!workspaces) throw badStructure("Поле workspaces должно быть массивом.", { field: "workspaces" });
  if (workspaces.length === 0) return [readLegacyCards(config)];
  return workspaces.map((workspace, workspaceIndex) => {
    const name = `Workspace #${workspaceIndex + 1}`;
    if (!isPlainObject(workspace)) throw badStructure(`${name} должен быть объектом.`, { workspaceIndex });
    const blocks = ownList(workspace, "blocks");
    if (!blocks) throw badStructure(`Поле blocks у ${name} должно быть массивом.`, { workspaceIndex, field: "blocks" });
    if (blocks.length > CARDS_PER_WORKSPACE) {
      throw badStructure(`${name} содержит больше трёх карточек.`, { workspaceIndex, count: blocks.length });
    }
    return {
      workspace,
      workspaceId: toText(workspace.id || `workspace-${workspaceIndex + 1}`),
      workspaceIndex,
      blocks,
    };
  });
}

/** A document from before workspaces has its cards at the top. */
function readLegacyCards(config: JsonObject): WorkspaceEntry {
  const blocks = ownList(config, "blocks");
  if (!blocks) throw badStructure("Legacy-поле blocks должно быть массивом.", { field: "blocks" });
  if (blocks.length > CARDS_PER_WORKSPACE) {
    const details = { field: "blocks", count: blocks.length };
    throw badStructure("Legacy-конфигурация содержит больше трёх карточек.", details);
  }
  return { workspace: { id: "main", title: "Main", blocks }, workspaceId: "main", workspaceIndex: 0, blocks };
}

function readCards({ workspace, workspaceId, workspaceIndex, blocks }: WorkspaceEntry): CardReference[] {
  return blocks.map((card, cardIndex) => {
    if (!isPlainObject(card)) {
      const message = `Карточка #${cardIndex + 1} в Workspace "${workspaceId}" должна быть объектом.`;
      throw badStructure(message, { workspaceId, workspaceIndex, cardIndex });
    }
    return { workspace, workspaceId, workspaceIndex, card, cardIndex };
  });
}

/** An absent member is an empty list; one that is no list gives null. */
function ownList(record: JsonObject, member: string): unknown[] | null {
  if (!Object.hasOwn(record, member)) return [];
  const value = record[member];
  return Array.isArray(value) ? value : null;
}

function malformedId(reference: CardReference): CardIdError {
  const details = { ...detailsOf(reference), value: reference.card.id };
  return new CardIdError("CARD_ID_INVALID", `Повреждённый card ID в ${describePlace(reference)}.`, details);
}

function repeatedId(id: string, first: CardReference, duplicate: CardReference): CardIdError {
  return new CardIdError("CARD_ID_DUPLICATE", `Обнаружен дублирующийся card ID: ${id}`, {
    id,
    firstWorkspaceId: first.workspaceId,
    firstCardIndex: first.cardIndex,
    duplicateWorkspaceId: duplicate.workspaceId,
    duplicateCardIndex: duplicate.cardIndex,
  });
}

function badStructure(message: string, details: unknown = null): CardIdError {
  return new CardIdError("CONFIG_STRUCTURE_INVALID", message, details, 422);
}

function describePlace({ workspaceId, cardIndex }: CardReference): string {
  return `Workspace "${workspaceId}", карточка #${cardIndex + 1}`;
}

function detailsOf({ workspaceId, cardIndex }: CardReference) {
  return { workspaceId, cardIndex };
}
