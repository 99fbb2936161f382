/** Cards and their links as the cards import shows and compares them: without what may be private in an address. */

import type { CardLinkView, CardSlotSummary, CardView, TargetCatalog } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { type AvailableUrl, sanitizeHttpUrl } from "../context/sanitize-url.ts";

/** What a link is compared by. Local targets and addresses that may not be shown have none. */
export function normalizeExistingUrl({ type, value }: Pick<LinkRecord, "type" | "value">): string | null {
  const address = type === "url" ? sanitizeHttpUrl(value) : null;
  return address?.available ? getComparisonKey(address) : null;
}

/** A site's address is the same with and without a final slash. */
export function getComparisonKey({ pathname, displayUrl }: AvailableUrl): string {
  return pathname === "/" ? displayUrl.slice(0, -1) : displayUrl;
}

/** Links are compared by their whole address: many documents share a short one. */
export function isSameLink(left: LinkRecord, right: LinkRecord): boolean {
  if (left.type !== right.type) return false;
  return left.type === "url"
    ? toHref(left.value) === toHref(right.value)
    : left.label === right.label && left.value === right.value;
}

/** One address can be written in several ways. */
function toHref(address: string): string {
  return URL.canParse(address) ? new URL(address).href : address;
}

export function viewLink(link: LinkRecord): Omit<CardLinkView, "order"> {
  const { label: title, type } = link;
  return { title, type, url: normalizeExistingUrl(link), localTargetOmitted: type !== "url" };
}

export function viewCard(card: CardRecord, slot: number): CardView {
  const links = card.links.map((link, index) => ({ order: index + 1, ...viewLink(link) }));
  return { ...summarizeCard(card, slot), links };
}

export function summarizeCard(card: CardRecord, slot: number): CardSlotSummary {
  const { id = "", title, icon, links } = card;
  const kind = card.kind === "project" ? "project" : "collection";
  return { id, title, icon, kind, projectStatus: getProjectStatus(card), linkCount: links.length, slot };
}

export function getProjectStatus({ kind, projectMeta }: CardRecord): CardSlotSummary["projectStatus"] {
  return kind === "project" ? (projectMeta?.status ?? "active") : null;
}

/** Where proposals can go. */
export function createTargetCatalog(config: DashboardConfig): TargetCatalog {
  const open = config.workspaces.filter(({ archived }) => !archived);
  return {
    workspaces: open.map(({ id: workspaceId, title, icon, blocks }) => ({
      workspaceId,
      title,
      icon,
      current: workspaceId === config.activeWorkspaceId,
      slots: blocks.map((card, index) => summarizeCard(card, index + 1)),
    })),
  };
}
