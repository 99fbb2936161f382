/**
 * Reading the dashboard document: the working copy or, for what is looked up by its identifier, also another one, such as
 * the draft that a change gets. Nothing of the working copy may be changed, nor kept: the next change replaces it, so what
 * lives longer remembers identifiers.
 */

import type { CardRecord, DashboardConfig, LinkRecord, WorkspaceRecord } from "../../model/dashboard.ts";
import { getAvailableWorkspaces as selectAvailable } from "../../model/normalize-config.ts";
import { getLinkKey } from "./link-keys.ts";
import { dashboard } from "./state.ts";

type Document = DashboardConfig | null;

/** The workspaces to choose from: those not archived, or all when every one is. */
export function getAvailableWorkspaces(): WorkspaceRecord[] {
  return selectAvailable(dashboard.currentConfig?.workspaces ?? []);
}

export function getOpenWorkspaces(): WorkspaceRecord[] {
  return dashboard.currentConfig?.workspaces.filter(({ archived }) => archived !== true) ?? [];
}

export function getArchivedWorkspaces(): WorkspaceRecord[] {
  return dashboard.currentConfig?.workspaces.filter(({ archived }) => archived === true) ?? [];
}

/** The workspace that this window shows. */
export function getActiveWorkspace(): WorkspaceRecord | undefined {
  const available = getAvailableWorkspaces();
  const findOpen = (id: string | null | undefined) => available.find((workspace) => workspace.id === id);
  return findOpen(dashboard.shownWorkspaceId) ?? findOpen(dashboard.currentConfig?.activeWorkspaceId) ?? available[0];
}

export function getActiveWorkspaceBlocks(): CardRecord[] {
  return getActiveWorkspace()?.blocks ?? [];
}

export function findWorkspace(
  workspaceId: string,
  config: Document = dashboard.currentConfig,
): WorkspaceRecord | undefined {
  return config?.workspaces.find((workspace) => workspace.id === workspaceId);
}

/** A card wherever it stands now. */
export function findCard(cardId: string, config: Document = dashboard.currentConfig): CardRecord | undefined {
  return findCardPlace(cardId, config)?.card;
}

export interface CardPlace {
  workspace: WorkspaceRecord;
  index: number;
  card: CardRecord;
}

export function findCardPlace(cardId: string, config: Document = dashboard.currentConfig): CardPlace | undefined {
  for (const workspace of config?.workspaces ?? []) {
    const index = workspace.blocks.findIndex((card) => card.id === cardId);
    const card = workspace.blocks[index];
    if (card) return { workspace, index, card };
  }
  return undefined;
}

export interface LinkPlace {
  card: CardRecord;
  index: number;
  link: LinkRecord;
}

/** A link wherever it stands now. */
export function findLink(linkKey: string, config: Document = dashboard.currentConfig): LinkPlace | undefined {
  for (const card of config?.workspaces.flatMap((workspace) => workspace.blocks) ?? []) {
    const index = card.links.findIndex((link) => getLinkKey(link) === linkKey);
    const link = card.links[index];
    if (link) return { card, index, link };
  }
  return undefined;
}

/** For changes: what is gone can't be changed any more, and the change is refused. */
export function demand<Thing>(thing: Thing | undefined): Thing {
  if (thing === undefined) throw new Error("Этого на панели больше нет.");
  return thing;
}

export function workspaceContainsProjectCards(workspace: WorkspaceRecord): boolean {
  return workspace.blocks.some((card) => card.kind === "project");
}
