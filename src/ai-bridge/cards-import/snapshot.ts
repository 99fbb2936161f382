import { createHash } from "node:crypto";
import type { CardsImportBinding, TargetCatalog } from "../../../model/ai-bridge/cards-import.ts";
import { stableStringify } from "../../../model/json.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { summarizeCard } from "./link-view.ts";

export type DataChecksums = Omit<CardsImportBinding, "tasksBindingRequired">;

/** What a preview is tied to. The tasks are written and encoded only once: there may be thousands. */
export function bindToData({ configChecksum, state }: Pick<TasksContext, "configChecksum" | "state">): DataChecksums {
  const tasks = Buffer.from(stableStringify(state));
  const hash = (...parts: (string | Buffer)[]) =>
    parts.reduce((sha256, part) => sha256.update(part), createHash("sha256")).digest("hex");
  return {
    configChecksum,
    taskRevision: state.revision,
    tasksChecksum: hash(tasks),
    // The same as the checksum of both as one value.
    sourceChecksum: hash(`{"configChecksum":${JSON.stringify(configChecksum)},"state":`, tasks, "}"),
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
