import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import { AI_BRIDGE_IMPORT_LIMITS, AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { type JsonObject, stableClone } from "../../../model/json.ts";
import {
  answerSchema,
  clientKey,
  exactObject,
  nonEmptyText,
  oneOf,
  orNull,
  webAddress,
  wholeNumberOr,
} from "./schema-pieces.ts";

/** What the tasks of one answer may name. */
export interface TaskImportConstraints {
  statusRefs: readonly string[];
  priorities: readonly string[];
  projectRefs: readonly string[];
  /** Every task must carry exactly these. */
  dateFields: readonly string[];
  maxTasks: number;
}

const LIMITS = AI_BRIDGE_PROMPT_LIMITS;

export function createTaskImportSchema(constraints: Partial<TaskImportConstraints> = {}): JsonObject {
  const { statusRefs = [], priorities = [], projectRefs = [], dateFields = [], maxTasks } = constraints;
  const date = orNull({ type: "string", pattern: "^\\d{4}-\\d{2}-\\d{2}$" });
  const task = exactObject({
    clientKey,
    title: nonEmptyText(LIMITS.maxTaskTitleLength),
    description: { type: "string", maxLength: LIMITS.maxTaskDescriptionLength },
    statusRef: oneOf(statusRefs),
    priority: oneOf(priorities),
    projectRefs: {
      type: "array",
      uniqueItems: true,
      maxItems: projectRefs.length,
      items: projectRefs.length > 0 && oneOf(projectRefs),
    },
    dates: exactObject(Object.fromEntries(dateFields.map((field) => [field, date]))),
    urlAttachments: {
      type: "array",
      maxItems: AI_BRIDGE_IMPORT_LIMITS.maxUrlAttachmentsPerTask,
      items: exactObject({ title: nonEmptyText(LIMITS.maxUrlAttachmentTitleLength), url: webAddress }),
    },
  });
  const limit = wholeNumberOr(LIMITS.defaultTaskCount, maxTasks);
  return answerSchema(CONTRACTS.tasks, "Tamsel Quillet Task Import v1", task, limit);
}

/** An answer with one task. */
export function createTaskImportExample(constraints: Partial<TaskImportConstraints> = {}): JsonObject {
  const { statusRefs = [], priorities = [], projectRefs = [], dateFields = [] } = constraints;
  const task = {
    clientKey: "T1",
    title: "Краткое название задачи",
    description: "Описание результата и критериев готовности.",
    statusRef: statusRefs[0] ?? "",
    priority: priorities[0] ?? "normal",
    projectRefs: projectRefs.slice(0, 1),
    dates: Object.fromEntries(dateFields.map((field) => [field, null])),
    urlAttachments: [],
  };
  const { name, version } = CONTRACTS.tasks;
  return stableClone({ schema: name, version, tasks: [task] });
}
