import type { PanelAction } from "../ui/status-panel.ts";

export function createOpenRecoveryAction(openRecovery: (opener: HTMLElement) => void): PanelAction {
  return {
    label: "Открыть Recovery Center",
    primary: true,
    onClick: ({ currentTarget }) => openRecovery(currentTarget as HTMLElement),
  };
}
