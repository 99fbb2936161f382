/** What the user decides about projects that tasks name and a copy of the settings lacks. */

import type { DashboardOnlyRestore, RecoveryPreviewRequest } from "../../model/recovery.ts";
import type { ProjectResolution } from "../../model/tasks/api.ts";

/** As it stands in the form: empty while nothing is chosen. */
export interface LegacyDecision {
  action: ProjectResolution["action"] | "";
  replacementProjectId: string;
}

/** By the identifier of the project. */
export type LegacyDecisions = Readonly<Record<string, LegacyDecision>>;

export type LegacyOptions = NonNullable<RecoveryPreviewRequest["legacyOptions"]>;

export const NO_DECISION: LegacyDecision = { action: "", replacementProjectId: "" };

/** The decisions for the server, or null while one is missing. Those about other projects stay here. */
export function buildLegacyOptions(
  { projectChanges }: Pick<DashboardOnlyRestore, "projectChanges">,
  decisions: LegacyDecisions,
): LegacyOptions | null {
  const projectResolutions: Record<string, ProjectResolution> = {};
  for (const { id } of projectChanges?.disappearing ?? []) {
    const { action, replacementProjectId } = decisions[id] ?? NO_DECISION;
    if (action === "" || (action === "replace" && replacementProjectId === "")) return null;
    projectResolutions[id] = action === "replace" ? { action, replacementProjectId } : { action };
  }
  return { projectResolutions };
}
