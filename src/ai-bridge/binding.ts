import type { ContextBinding } from "../../model/ai-bridge/safe-context.ts";
import type { TasksContext } from "../tasks/store.ts";
import { checksumValue } from "./stable-json.ts";

/** The stored data that an answer is built on: a later request that names other ones is out of date. */
export function createBinding({
  configChecksum,
  state,
}: Pick<TasksContext, "configChecksum" | "state">): ContextBinding {
  return { configChecksum, sourceChecksum: checksumValue({ configChecksum, state }), taskRevision: state.revision };
}
