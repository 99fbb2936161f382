import type { ContextBinding } from "../../model/ai-bridge/safe-context.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import type { TasksContext } from "../tasks/store.ts";
import { checksumValue } from "./stable-json.ts";

/** The stored data that an answer is built on: a later request that names other ones is out of date. */
export function createBinding({
  configChecksum,
  state,
}: Pick<TasksContext, "configChecksum" | "state">): ContextBinding {
  return { configChecksum, sourceChecksum: checksumValue({ configChecksum, state }), taskRevision: state.revision };
}

/** Of all that the cards hold. Which workspace is open doesn't count: to look at another one changes nothing. */
export function checksumDashboard({ activeWorkspaceId: _, ...dashboard }: DashboardConfig): string {
  return checksumValue(dashboard);
}
