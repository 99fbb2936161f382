import { createHash } from "node:crypto";
import type { CardsImportBinding, TargetCatalog } from "../../../model/ai-bridge/cards-import.ts";
import { writeSorted } from "../../../model/json.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { summarizeCard } from "./link-view.ts";

export type DataChecksums = Omit<CardsImportBinding, "tasksBindingRequired">;

/** What a preview is tied to. The tasks are written only once, task by task: there may be thousands. */
export function bindToData({ configChecksum, state }: Pick<TasksContext, "configChecksum" | "state">): DataChecksums {
  const tasks = createHash("sha256");
  // The same as the checksum of both as one value.
  const source = createHash("sha256").update(`{"configChecksum":${JSON.stringify(configChecksum)},"state":`);
  const add = (piece: string) => {
    tasks.update(piece);
    source.update(piece);
  };
  writeSorted(state, add, 2);
  return {
    configChecksum,
    taskRevision: state.revision,
    tasksChecksum: tasks.digest("hex"),
    sourceChecksum: source.update("}").digest("hex"),
  };
}

/** Where proposals can go. */
export function createTargetCatalog({ config }: Pick<TasksContext, "config">): TargetCatalog {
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
