/**
 * Reading the dashboard document. Each reader takes the working copy unless it is given another one, such as the draft
 * that a change gets. Nothing of the working copy may be changed, nor kept: the next change replaces it, so what lives
 * longer remembers identifiers.
 */

import type { CardRecord, DashboardConfig, WorkspaceRecord } from "../../model/dashboard.ts";
import { getAvailableWorkspaces as selectAvailable } from "../../model/normalize-config.ts";
import { dashboard } from "./state.ts";

type Document = DashboardConfig | null;

/** The workspaces to choose from: those not archived, or all when every one is. */
export function getAvailableWorkspaces(config: Document = dashboard.currentConfig): WorkspaceRecord[] {
  return config ? selectAvailable(config.workspaces) : [];
}

export function getArchivedWorkspaces(config: Document = dashboard.currentConfig): WorkspaceRecord[] {
  return config ? config.workspaces.filter((workspace) => workspace.archived === true) : [];
}

export function getActiveWorkspace(config: Document = dashboard.currentConfig): WorkspaceRecord | undefined {
  const available = getAvailableWorkspaces(config);
  return available.find((workspace) => workspace.id === config?.activeWorkspaceId) ?? available[0];
}

export function getActiveWorkspaceBlocks(config: Document = dashboard.currentConfig): CardRecord[] {
  return getActiveWorkspace(config)?.blocks ?? [];
}

export function getActiveWorkspaceBlock(
  blockIndex: number,
  config: Document = dashboard.currentConfig,
): CardRecord | undefined {
  return getActiveWorkspaceBlocks(config)[blockIndex];
}

export function findWorkspace(
  workspaceId: string,
  config: Document = dashboard.currentConfig,
): WorkspaceRecord | undefined {
  return config?.workspaces.find((workspace) => workspace.id === workspaceId);
}

/** A card wherever it stands now. */
export function findCard(cardId: string, config: Document = dashboard.currentConfig): CardRecord | undefined {
  return config?.workspaces.flatMap((workspace) => workspace.blocks).find((card) => card.id === cardId);
}

export function workspaceContainsProjectCards(workspace: WorkspaceRecord): boolean {
  return workspace.blocks.some((card) => card.kind === "project");
}
