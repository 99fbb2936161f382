import type { GateCapabilities } from "../../model/health.ts";
import { isPlainObject } from "../../model/json.ts";

/** Named flags; one counts as on only when it is exactly true. */
export type RuntimeCapabilities = Partial<GateCapabilities>;

/** Off while nobody knows whether normal work is allowed. */
export const NORMAL_MODE_OFF: Readonly<RuntimeCapabilities> = {
  dashboard: false,
  taskBoard: false,
  taskWidget: false,
  aiBridge: false,
  aiBridgePrompt: false,
  aiBridgeImport: false,
  normalMutations: false,
};

/** What the page may do before the server has said anything. */
const DEFAULT_CAPABILITIES: Readonly<RuntimeCapabilities> = {
  ...NORMAL_MODE_OFF,
  recoveryCenter: true,
  recoveryCatalog: false,
  recoveryPreview: false,
  recoveryApply: false,
  diagnostics: false,
  protectedSnapshot: false,
};

export type Capabilities = ReturnType<typeof createCapabilities>;

/** What the server allows now. The runtime alone changes it; every screen looks here instead of keeping a copy. */
export function createCapabilities() {
  let current: RuntimeCapabilities = { ...DEFAULT_CAPABILITIES };
  const listeners = new Set<() => void>();
  return {
    allows: (name: keyof GateCapabilities): boolean => current[name] === true,
    getAll: (): RuntimeCapabilities => ({ ...current }),

    /** Calls the listener after every change. Returns what ends it. */
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    change(changes: RuntimeCapabilities): void {
      current = { ...current, ...changes };
      for (const listener of [...listeners]) listener();
    },
  };
}

export function normalizeCapabilities(value: unknown): RuntimeCapabilities {
  const given = isPlainObject(value) ? value : {};
  return {
    ...DEFAULT_CAPABILITIES,
    ...given,
    taskBoard: given.taskBoard === true || given.taskTracker === true,
    diagnostics: given.diagnostics === true || given.diagnosticBundle === true,
  };
}
