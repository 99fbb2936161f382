import type { AiBridge } from "../ai-bridge/bridge.ts";
import type { Tours } from "../onboarding/tours.ts";
import type { RecoveryCenter } from "../recovery/center.ts";
import type { Client } from "../requests.ts";
import type { Capabilities } from "../runtime/capabilities.ts";
import type { GetHealth } from "../runtime/requests.ts";
import type { Runtime } from "../runtime/runtime.ts";
import type { Tracker } from "../tasks/tracker.ts";

/** What the dashboard calls of the rest of the page. */
export interface Neighbours {
  client: Client;
  getHealth: GetHealth;
  runtime: Runtime;
  capabilities: Capabilities;
  tasks: TaskScreens;
  aiBridge: Pick<AiBridge, "open">;
  recovery: Pick<RecoveryCenter, "open">;
  tours: Tours;
}

export type TaskScreens = Pick<Tracker, "store" | "projectLifecycle" | "createWidgetSlot">;

export let page: Neighbours;

/** Called once, before anything of the dashboard is used. */
export function joinNeighbours(neighbours: Neighbours): void {
  page = neighbours;
}
