import {
  CONTEXT_OPTION_DEFAULTS,
  type ContextOptions,
  type ContextSelection,
  SELECTION_LIMITS,
  type SelectionList,
  type ValidatedContextRequest,
} from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { ContextBinding } from "../../../model/ai-bridge/safe-context.ts";
import { AI_BRIDGE_DOMAINS, type AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { CodedError } from "../../../model/coded-error.ts";
import { isPlainObject, toText } from "../../../model/json.ts";
import { isChecksum } from "../../storage/checksum.ts";
import { type RequestRules, readIdentifiers, readRequest, refuseOtherMembers } from "../read-request.ts";

const LISTS = Object.keys(SELECTION_LIMITS) as SelectionList[];
const OPTIONS = Object.keys(CONTEXT_OPTION_DEFAULTS.cards) as (keyof ContextOptions)[];

class AiBridgeValidationError extends CodedError {
  static override readonly statusCode = 422;
}

const RULES: RequestRules = {
  Refusal: AiBridgeValidationError,
  codePrefix: "AI_BRIDGE_SELECTION",
  tooLargeCode: "AI_BRIDGE_SELECTION_REQUEST_TOO_LARGE",
  name: "Selection request",
  wholeName: "Context Preview request",
  members: ["domain", "binding", "selection", "options"],
  maxDepth: AI_BRIDGE_CONTEXT_LIMITS.maxSelectionDepth,
  maxBytes: AI_BRIDGE_CONTEXT_LIMITS.maxSelectionRequestBytes,
};

/** The request for a Safe Context with all its members; whether what it selects exists is judged later. */
export function validateContextPreviewRequest(value: unknown): ValidatedContextRequest {
  const request = readRequest(value, RULES);
  const domain = normalizeDomain(request.domain);
  return {
    domain,
    binding: readBinding(request.binding),
    selection: readSelection(request.selection),
    options: readOptions(request.options, domain),
  };
}

export function normalizeDomain(value: unknown): AiBridgeDomain {
  const text = toText(value).trim();
  const domain = AI_BRIDGE_DOMAINS.find((known) => known === text);
  return domain ?? refuse("DOMAIN_INVALID", "AI Bridge domain должен быть tasks или cards.", { domain: text });
}

function readBinding(value: unknown): ContextBinding {
  const code = "CONTEXT_BINDING_INVALID";
  if (!isPlainObject(value)) return refuse(code, "Context Preview требует binding из актуального Catalog.");
  refuseOtherMembers(value, ["taskRevision", "configChecksum", "sourceChecksum"], "binding", RULES);
  const { taskRevision } = value;
  if (typeof taskRevision !== "number" || !Number.isInteger(taskRevision) || taskRevision < 1) {
    const field = "binding.taskRevision";
    return refuse(code, `${field} должен быть положительной revision.`, { field });
  }
  const readChecksum = (name: "configChecksum" | "sourceChecksum") => {
    const checksum = typeof value[name] === "string" ? value[name].trim().toLowerCase() : "";
    if (isChecksum(checksum)) return checksum;
    const field = `binding.${name}`;
    return refuse(code, `Поле ${field} должно содержать SHA-256 checksum.`, { field });
  };
  return {
    taskRevision,
    configChecksum: readChecksum("configChecksum"),
    sourceChecksum: readChecksum("sourceChecksum"),
  };
}

function readSelection(value: unknown = {}): ContextSelection {
  if (!isPlainObject(value)) return refuse("SELECTION_INVALID", "selection должен быть JSON-объектом.");
  refuseOtherMembers(value, [...LISTS, "includeRelatedProjects"], "selection", RULES);
  const { includeRelatedProjects = false } = value;
  if (typeof includeRelatedProjects !== "boolean") {
    const field = "selection.includeRelatedProjects";
    return refuse("SELECTION_FIELD_INVALID", `${field} должен быть boolean.`, { field });
  }
  const lists = LISTS.map((name) => [name, readSelectors(value[name], `selection.${name}`, SELECTION_LIMITS[name])]);
  return { ...(Object.fromEntries(lists) as Record<SelectionList, string[]>), includeRelatedProjects };
}

function readSelectors(value: unknown, field: string, limit: number): string[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) {
    return refuse("SELECTION_FIELD_INVALID", `${field} должен быть массивом selector ID.`, { field });
  }
  if (value.length > limit) {
    const message = `${field} превышает разрешённое количество элементов.`;
    return refuse("SELECTION_LIMIT_EXCEEDED", message, { field, limit, actual: value.length }, 422);
  }
  const problem = `${field} содержит некорректный selector ID.`;
  return readIdentifiers(value) ?? refuse("SELECTION_SELECTOR_INVALID", problem, { field });
}

function readOptions(value: unknown, domain: AiBridgeDomain): ContextOptions {
  if (value === undefined) return { ...CONTEXT_OPTION_DEFAULTS[domain] };
  const code = "CONTEXT_OPTIONS_INVALID";
  if (!isPlainObject(value)) return refuse(code, "options должен быть JSON-объектом.");
  refuseOtherMembers(value, OPTIONS, "options", RULES);
  for (const [name, member] of Object.entries(value)) {
    const field = `options.${name}`;
    if (typeof member !== "boolean") refuse(code, `${field} должен быть boolean.`, { field });
  }
  return { ...CONTEXT_OPTION_DEFAULTS[domain], ...value };
}

function refuse(code: string, message: string, details: unknown = null, statusCode = 400): never {
  throw new AiBridgeValidationError(`AI_BRIDGE_${code}`, message, details, statusCode);
}
