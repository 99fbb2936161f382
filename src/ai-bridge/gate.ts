import type { GateCapabilities } from "../../model/health.ts";

/** What the AI bridge needs of the recovery gate to ask whether it may work. */
export interface AiBridgeGate {
  assertAiBridgeAllowed?(operation: string, capability: keyof GateCapabilities): unknown;
  assertNormalMutationAllowed(operation: string): unknown;
}

/** Every operation asks this before anything else. A gate without a question for the AI bridge is asked the general one. */
export function assertAiBridgeAllowed(
  gate: AiBridgeGate,
  operation: string,
  capability: "aiBridge" | "aiBridgePrompt" | "aiBridgeImport",
): void {
  if (gate.assertAiBridgeAllowed) gate.assertAiBridgeAllowed(operation, capability);
  else gate.assertNormalMutationAllowed(operation);
}
