import { errorCode } from "../coded-error.ts";

export const UI_STATES = [
  "error",
  "blocked",
  "conflict",
  "stale",
  "expired",
  "reserved",
  "consumed",
  "failed",
  "uncertain",
] as const;

/** What the page offers the user after a failure. */
export interface AiBridgeErrorClassification {
  category:
    | "recovery"
    | "concurrency"
    | "preview"
    | "persistence"
    | "stale_state"
    | "confirmation"
    | "limit"
    | "input"
    | "internal";
  uiState: (typeof UI_STATES)[number];
  retryAction: "open_recovery" | "retry_apply" | "create_new_preview" | "edit_input" | "none";
  recoveryRequired: boolean;
}

/** Takes an error or its code; the letters' case doesn't matter. */
export function classifyAiBridgePublicError(error: unknown): Readonly<AiBridgeErrorClassification> {
  const code = (typeof error === "string" ? error : errorCode(error)) || "AI_BRIDGE_OPERATION_FAILED";
  const [, ...result] = RULES.find(([codes]) => codes.test(code)) ?? [null, "internal", "error", "none"];
  const [category, uiState, retryAction] = result;
  return Object.freeze({ category, uiState, retryAction, recoveryRequired: category === "recovery" });
}

type Rule<Codes> = [
  Codes,
  AiBridgeErrorClassification["category"],
  AiBridgeErrorClassification["uiState"],
  AiBridgeErrorClassification["retryAction"],
];

/** The first rule that matches decides. */
const RULES: Rule<RegExp>[] = [
  [/^RECOVERY_GATE_BLOCKED$|RECOVERY_REQUIRED/i, "recovery", "blocked", "open_recovery"],
  [/UNCERTAIN|AMBIGUOUS|ROLLBACK_FAILED|ROLLBACK_INCOMPLETE/i, "recovery", "uncertain", "open_recovery"],
  [/OPERATION_BUSY|_RESERVED/i, "concurrency", "reserved", "retry_apply"],
  [/EXPIRED/i, "preview", "expired", "create_new_preview"],
  [/CONSUMED|REPLAYED/i, "preview", "consumed", "create_new_preview"],
  [/ROLLBACK_SUCCEEDED|ATOMIC_WRITE_FAILED|JOURNAL_FAILED|_FAILED$/i, "persistence", "failed", "create_new_preview"],
  [
    new RegExp(
      "PREVIEW_STALE|CHECKSUM_MISMATCH|REGISTRY_TAMPERING|INVALIDATED|NOT_ELIGIBLE|CONFIG_CHANGED|TASKS_CHANGED|" +
        "TARGET_CARD_CHANGED|WORKSPACE_MISSING|WORKSPACE_ARCHIVED|SLOT_INVALID|DUPLICATE_TARGET_SLOT|URL_UNSAFE",
      "i",
    ),
    "stale_state",
    "stale",
    "create_new_preview",
  ],
  [/CONFIRMATION_REQUIRED/i, "confirmation", "conflict", "edit_input"],
  [/LIMIT|TOO_LARGE/i, "limit", "error", "edit_input"],
  [
    /REQUEST_INVALID|FIELD_FORBIDDEN|TOKEN_REQUIRED|JSON|DANGEROUS_KEY|DUPLICATE_OBJECT_KEY/i,
    "input",
    "error",
    "edit_input",
  ],
];
