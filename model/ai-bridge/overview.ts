import type { ImportContract } from "./contracts.ts";
import type { AiBridgeAction, AiBridgeDomain } from "./vocabulary.ts";

/** `GET /api/ai-bridge/overview`: what the AI bridge's first screen offers. */
export interface AiBridgeOverview {
  foundationVersion: number;
  safeContext: { schema: string; version: number; implemented: true };
  localOnly: true;
  externalNetworkAllowed: false;
  maxCardSlots: number;
  allowedUrlProtocols: string[];
  notice: string;
  domains: OverviewDomain[];
}

export interface OverviewDomain {
  id: AiBridgeDomain;
  title: string;
  description: string;
  contract: ImportContract;
  actions: OverviewAction[];
}

/** An action with what it consists of. */
export interface OverviewAction extends AiBridgeAction {
  implemented: boolean;
  contextBuilderImplemented: boolean;
  promptComposerImplemented: boolean;
  importPreviewImplemented: boolean;
  importApplyImplemented: boolean;
}
