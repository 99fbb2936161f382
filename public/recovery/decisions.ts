/** What the user decides about projects that tasks name and a copy of the settings lacks. */

import type { RecoveryPreview, RecoveryPreviewRequest } from "../../model/recovery.ts";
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
  { legacy }: Pick<RecoveryPreview, "legacy">,
  decisions: LegacyDecisions,
): LegacyOptions | null {
  const resolutions = (legacy?.projectChanges?.disappearing ?? []).map(
    ({ id }) => [id, toResolution(decisions[id])] as const,
  );
  const complete = resolutions.filter((entry): entry is [string, ProjectResolution] => entry[1] !== null);
  return complete.length === resolutions.length ? { projectResolutions: Object.fromEntries(complete) } : null;
}

function toResolution({ action, replacementProjectId } = NO_DECISION): ProjectResolution | null {
  if (action === "") return null;
  if (action !== "replace") return { action };
  return replacementProjectId === "" ? null : { action, replacementProjectId };
}
