import type { CardsImportBinding, TargetCatalog } from "../../../model/ai-bridge/cards-import.ts";
import { checksumText } from "../../storage/atomic-json.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { measureJson } from "../stable-json.ts";
import { summarizeCard } from "./link-view.ts";

export type DataChecksums = Omit<CardsImportBinding, "tasksBindingRequired">;

/** What a preview is tied to. The tasks are written as text only once: there may be thousands. */
export function bindToData({ configChecksum, state }: Pick<TasksContext, "configChecksum" | "state">): DataChecksums {
  const { text, checksum: tasksChecksum } = measureJson(state);
  const sourceChecksum = checksumText(`{"configChecksum":${JSON.stringify(configChecksum)},"state":${text}}`);
  return { configChecksum, taskRevision: state.revision, tasksChecksum, sourceChecksum };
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
