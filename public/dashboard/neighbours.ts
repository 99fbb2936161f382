import type { LifecycleOperation } from "../../model/tasks/api.ts";
import type { Tours } from "../onboarding/tours.ts";
import type { Client } from "../requests.ts";
import type { Capabilities } from "../runtime/capabilities.ts";
import type { RestoreResult, Runtime } from "../runtime/runtime.ts";
import type { TasksApi } from "../tasks/api.ts";
import type { TaskStore } from "../tasks/store.ts";

/** What the dashboard calls of the rest of the page. */
export interface Neighbours {
  client: Client;
  runtime: Runtime;
  capabilities: Capabilities;
  tasks: TaskScreens;
  // Screens that are still to come. The dashboard disables what would lead to them.
  aiBridge?: { open(opener?: HTMLElement | null): Promise<boolean>; isOpen(): boolean };
  recovery?: { open(opener?: HTMLElement | null): boolean };
  tours?: Tours;
}

export interface TaskScreens {
  api: TasksApi;
  store: TaskStore;
  /** Lets the user decide about the tasks of projects that a change takes away. */
  projectLifecycle?: {
    run(operation: LifecycleOperation, options?: Record<string, unknown>): Promise<ProjectLifecycleOutcome>;
  };
  createWidgetSlot(options: { title: string; icon: string }): HTMLElement;
}

export interface ProjectLifecycleOutcome {
  status: "cancelled" | "applied";
  preview: unknown;
  result: RestoreResult | null;
}

export let page: Neighbours;

/** Called once, before anything of the dashboard is used. */
export function joinNeighbours(neighbours: Neighbours): void {
  page = neighbours;
}
