import { AI_BRIDGE_PROMPT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { type JsonObject, toText } from "../../../model/json.ts";
import { sanitizeText } from "../context/sanitize-text.ts";
import { readIdentifiers } from "../read-request.ts";
import { AiBridgePromptValidationError, CODE_PREFIXES } from "./prompt-error.ts";

interface Refusal {
  /** The end of the code. */
  code?: string;
  details?: object;
  statusCode?: number;
}

export type SettingRules = ReturnType<typeof createSettingRules>;

/** The rules for the user's settings of a prompt: each answers the value to use or refuses. */
export function createSettingRules(domain: AiBridgeDomain, settings: JsonObject, warnings: ContextWarning[]) {
  /** "{field}" in the message stands for the setting's path. */
  function refuse(name: string, message: string, refusal: Refusal = {}): never {
    const { code = "SETTING_INVALID", details, statusCode } = refusal;
    const field = `settings.${name}`;
    const text = message.replace("{field}", field);
    throw new AiBridgePromptValidationError(CODE_PREFIXES[domain] + code, text, { field, ...details }, statusCode);
  }

  /** What cleaning changes is told in the warnings. */
  function text(name: string, maxLength: number): string {
    const { [name]: value = "" } = settings;
    if (typeof value !== "string") return refuse(name, "{field} должен быть строкой.");
    if (value.length > maxLength) {
      const details = { maxLength, actualLength: value.length };
      refuse(name, "{field} превышает разрешённую длину.", { code: "SETTING_TOO_LONG", details, statusCode: 413 });
    }
    return sanitizeText(value, { field: `settings.${name}`, maxLength, warnings });
  }

  return {
    refuse,
    text,

    goal(missing: string): string {
      return text("goal", AI_BRIDGE_PROMPT_LIMITS.maxGoalLength) || refuse("goal", missing, { code: "GOAL_REQUIRED" });
    },

    flag(name: string, fallback: boolean): boolean {
      const { [name]: value = fallback } = settings;
      return typeof value === "boolean" ? value : refuse(name, "{field} должен быть boolean.");
    },

    count(name: string, fallback: number, max: number): number {
      const { [name]: value = fallback } = settings;
      if (Number.isInteger(value) && (value as number) >= 1 && (value as number) <= max) return value as number;
      return refuse(name, `{field} должен быть целым числом от 1 до ${max}.`);
    },

    word<Word extends string, Fallback>(name: string, allowed: readonly Word[], fallback: Fallback): Word | Fallback {
      const { [name]: value } = settings;
      if (value === undefined) return fallback;
      const wanted = toText(value).trim();
      const word = allowed.find((known) => known === wanted);
      return word ?? refuse(name, "{field} содержит неподдерживаемое значение.", { details: { allowed } });
    },

    /** Undefined when none were named. */
    identifiers(name: string, maxItems: number): string[] | undefined {
      const { [name]: value } = settings;
      if (value === undefined) return undefined;
      if (!Array.isArray(value)) return refuse(name, "{field} должен быть массивом.");
      if (value.length > maxItems) {
        const details = { maxItems, actual: value.length };
        const message = "{field} превышает разрешённое количество элементов.";
        refuse(name, message, { code: "SETTING_LIMIT_EXCEEDED", details, statusCode: 422 });
      }
      return readIdentifiers(value) ?? refuse(name, "{field} содержит некорректное значение.");
    },
  };
}
