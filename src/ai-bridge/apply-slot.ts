import { CodedError } from "../../model/coded-error.ts";

class AiBridgeApplyCoordinatorError extends CodedError {
  static override readonly statusCode = 409;
}

/** Lets one import at a time be applied, of tasks or of cards. A second one is refused, not queued. */
function createAiBridgeApplyCoordinator() {
  let activeOperation: string | null = null;
  return {
    async runExclusive<Result>(operation: string, execute: () => Promise<Result>): Promise<Result> {
      if (activeOperation !== null) {
        const message = "Другая AI Bridge Apply operation уже выполняется.";
        throw new AiBridgeApplyCoordinatorError("AI_BRIDGE_APPLY_OPERATION_BUSY", message, { activeOperation });
      }
      activeOperation = operation;
      try {
        return await execute();
      } finally {
        activeOperation = null;
      }
    },
  };
}

export const defaultAiBridgeApplyCoordinator = createAiBridgeApplyCoordinator();
