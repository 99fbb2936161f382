import type { CardsApplyResult } from "../../model/ai-bridge/cards-import.ts";
import type { AiBridgeDomain } from "../../model/ai-bridge/vocabulary.ts";
import type { TaskStore } from "../tasks/store/store.ts";
import type { BridgeTours } from "./bridge-tours.ts";
import type { ApplyRegister } from "./flow-state.ts";
import type { AiBridgeApi } from "./requests.ts";

/** What works beside the steps of a direction. It keeps its state while it is not mounted. */
export interface Flow {
  mount(root: HTMLElement): boolean;
  suspend(): void;
}

/** What every flow gets. */
export interface FlowSurroundings {
  api: AiBridgeApi;
  applies: ApplyRegister;
  tours: BridgeTours;
  taskStore: TaskStore;
  openRecovery(opener: HTMLElement): void;
  /** Leads to the step that prepares a request. */
  prepareRequest(domain: AiBridgeDomain): void;
  /** Back to the choice of direction; false while an apply is running. */
  returnToOverview(): boolean;
  /** Lets the dashboard, and the tasks if they changed, load what an import of cards has stored. */
  reloadAuthoritativeAfterCardsApply(result: Pick<CardsApplyResult, "reload">): Promise<unknown>;
}
