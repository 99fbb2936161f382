import type { AiBridgeDomain } from "../../model/ai-bridge/vocabulary.ts";
import { createContextStep } from "./context/context-step.ts";
import type { Flow, FlowSurroundings } from "./flow.ts";
import { createCardsImport } from "./import/cards-import.ts";
import { createTaskImport } from "./import/task-import.ts";
import { CARDS_PROMPT } from "./prompt/cards-prompt.ts";
import { createPromptComposer } from "./prompt/composer.ts";
import { TASK_PROMPT } from "./prompt/task-prompt.ts";

export { createOverview } from "./overview.ts";
export { createWorkspace } from "./workspace.ts";

/** What can stand beside the steps of a direction. */
export function createFlows(around: FlowSurroundings) {
  const prompts: Readonly<Record<AiBridgeDomain, Flow>> = {
    tasks: createContextStep("tasks", createPromptComposer(TASK_PROMPT, around), around),
    cards: createContextStep("cards", createPromptComposer(CARDS_PROMPT, around), around),
  };
  const imports: Readonly<Record<AiBridgeDomain, Flow>> = {
    tasks: createTaskImport(around),
    cards: createCardsImport(around),
  };
  return { prompts, imports };
}
