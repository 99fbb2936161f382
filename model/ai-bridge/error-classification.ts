import { errorCode } from "../coded-error.ts";

/** What the page offers the user after a failure. */
export interface AiBridgeErrorClassification {
  category: string;
  uiState: string;
  retryAction: string;
  recoveryRequired: boolean;
}

export function classifyAiBridgePublicError(error: unknown): Readonly<AiBridgeErrorClassification> {
  const code = (typeof error === "string" ? error : errorCode(error)) || "AI_BRIDGE_OPERATION_FAILED";
  const rule = RULES.find(({ codes }) => codes.test(code));
  const [category, uiState, retryAction, recoveryRequired] = rule?.result ?? ["internal", "error", "none", false];
  return Object.freeze({ category, uiState, retryAction, recoveryRequired });
}

/** The first rule that matches decides. */
const RULES: { codes: RegExp; result: [string, string, string, boolean] }[] = [
  { codes: /^RECOVERY_GATE_BLOCKED$|RECOVERY_REQUIRED/i, result: ["recovery", "blocked", "open_recovery", true] },
  { codes: /TOO_LARGE/i, result: ["limit", "error", "edit_input", false] },
  { codes: /REQUEST_INVALID/i, result: ["input", "error", "edit_input", false] },
];
