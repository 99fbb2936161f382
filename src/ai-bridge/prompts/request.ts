import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { isPlainObject, type JsonObject, toText } from "../../../model/json.ts";
import { isChecksum } from "../../storage/checksum.ts";
import { validateContextPreviewRequest } from "../context/request.ts";
import { findWebAddresses } from "../context/sanitize-text.ts";
import { readRequest, refuseOtherMembers } from "../read-request.ts";
import { CARDS_SETTING_NAMES, readCardsSettings } from "./cards-settings.ts";
import { AiBridgePromptValidationError, CODE_PREFIXES } from "./prompt-error.ts";
import { createSettingRules, type SettingRules } from "./setting-rules.ts";
import { readTaskSettings, TASK_SETTING_NAMES } from "./task-settings.ts";

export interface ValidatedPromptRequest<Settings> {
  contextRequest: ValidatedContextRequest;
  /** Of the Safe Context that the user has seen. */
  expectedContextChecksum: string;
  settings: Settings;
  /** What was cleaned from the user's own words. */
  warnings: ContextWarning[];
  /** The web addresses in these words, whole. */
  addresses: string[];
}

interface RequestKind<Settings> {
  domain: AiBridgeDomain;
  name: string;
  settingNames: readonly string[];
  readSettings: (settings: JsonObject, rules: SettingRules) => Settings;
}

export function validateTaskPromptRequest(value: unknown) {
  return validatePromptRequest(value, {
    domain: "tasks",
    name: "Task Prompt",
    settingNames: TASK_SETTING_NAMES,
    readSettings: readTaskSettings,
  });
}

export function validateCardsPromptRequest(value: unknown) {
  return validatePromptRequest(value, {
    domain: "cards",
    name: "Cards Prompt",
    settingNames: CARDS_SETTING_NAMES,
    readSettings: readCardsSettings,
  });
}

/** Judges what can be judged without the data; the order of the checks decides the refusal. */
function validatePromptRequest<Settings>(
  value: unknown,
  { domain, name, settingNames, readSettings }: RequestKind<Settings>,
): ValidatedPromptRequest<Settings> {
  const codePrefix = CODE_PREFIXES[domain];
  const refuse = (code: string, message: string, details?: object): never => {
    throw new AiBridgePromptValidationError(codePrefix + code, message, details);
  };
  const rules = {
    Refusal: AiBridgePromptValidationError,
    codePrefix: `${codePrefix}REQUEST`,
    tooLargeCode: `${codePrefix}REQUEST_TOO_LARGE`,
    name: `${name} request`,
    members: ["contextRequest", "expectedContextChecksum", "settings"],
    maxDepth: AI_BRIDGE_PROMPT_LIMITS.maxRequestDepth,
    maxBytes: AI_BRIDGE_PROMPT_LIMITS.maxRequestBytes,
  };
  const { settings = {}, ...request } = readRequest(value, rules);

  const contextRequest = validateContextPreviewRequest(request.contextRequest);
  if (contextRequest.domain !== domain) {
    refuse("DOMAIN_INVALID", `${name} Composer принимает только ${domain} Safe Context.`, {
      domain: contextRequest.domain,
    });
  }
  const field = "expectedContextChecksum";
  const expectedContextChecksum = toText(request[field]).trim().toLowerCase();
  if (!isChecksum(expectedContextChecksum)) {
    refuse("CHECKSUM_INVALID", `${field} должен содержать SHA-256 checksum.`, { field });
  }
  if (!isPlainObject(settings)) return refuse("SETTINGS_INVALID", "settings должен быть JSON-объектом.");
  refuseOtherMembers(settings, settingNames, "settings", rules);
  const warnings: ContextWarning[] = [];
  const wishes = readSettings(settings, createSettingRules(domain, settings, warnings));
  const addresses = findWebAddresses(`${settings.goal} ${settings.additionalGuidance}`);
  return { contextRequest, expectedContextChecksum, settings: wishes, warnings, addresses };
}
