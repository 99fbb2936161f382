import type { DashboardConfig } from "../../model/dashboard.ts";
import { normalizeConfig } from "../../model/normalize-config.ts";
import { assignMissingCardIds, inspectCardIds, validateWorkspaceIds } from "./card-ids.ts";

/** The full check of a stored document: its normal form, or the first fault of its identifiers. */
export function normalizeAndValidateCompleteConfig(config: unknown): DashboardConfig {
  inspectCardIds(config);
  const normalized = normalizeConfig(config);
  validateWorkspaceIds(normalized);
  inspectCardIds(normalized);
  return normalized;
}

/** The document of a first start: every card gets its identifier. */
export function createInitialConfig(config: unknown = {}): DashboardConfig {
  inspectCardIds(config, { allowMissing: true });
  const normalized = normalizeConfig(config);
  validateWorkspaceIds(normalized);
  assignMissingCardIds(normalized);
  inspectCardIds(normalized);
  return normalized;
}
