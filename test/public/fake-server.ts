import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson } from "../../model/json.ts";
import { normalizeConfig } from "../../model/normalize-config.ts";
import { DashboardApiError } from "../../public/dashboard/requests.ts";
import type { ConfigRequests } from "../../public/dashboard/save-queue.ts";

/** The configuration's two requests as the server answers them, each only when the test lets it. */
export function createFakeServer(stored: unknown = {}) {
  let version = 1;
  let cards = 0;
  const identify = (config: DashboardConfig) => {
    for (const card of config.workspaces.flatMap((workspace) => workspace.blocks)) {
      cards += card.id ? 0 : 1;
      card.id ??= `card_${cards}`;
    }
    return config;
  };
  const server = {
    config: identify(normalizeConfig(stored)),
    /** What was sent, in order. */
    saves: [] as DashboardConfig[],
    /** The next save fails with this code. */
    failure: null as string | null,
    /** Every save fails. */
    isFull: false,
    /** Nothing can be loaded. */
    isGone: false,
    /** The next save is stored, but its answer never arrives. */
    losesAnswer: false,
    /** Saves that wait for their answer. */
    held: [] as (() => void)[],
    isHolding: false,
    /** Another tab saves. */
    change(change: (config: DashboardConfig) => void) {
      change(server.config);
      version += 1;
    },
  };
  const answer = () => ({ body: cloneJson(server.config), etag: `"${version}"` });
  const requests: ConfigRequests = {
    async loadConfig() {
      if (server.isGone) throw new DashboardApiError("", { code: "DASHBOARD_API_NETWORK_ERROR" });
      return answer();
    },
    async saveConfig(config, builtOn) {
      server.saves.push(config);
      if (server.isHolding) await new Promise<void>((resolve) => server.held.push(resolve));
      const code =
        server.failure ??
        (server.isFull ? "CONFIG_SAVE_FAILED" : null) ??
        (builtOn === `"${version}"` ? null : "CONFIG_CHECKSUM_CONFLICT");
      server.failure = null;
      if (code) throw new DashboardApiError("", { code });
      server.change(() => {
        server.config = identify(normalizeConfig(cloneJson(config)));
      });
      if (server.losesAnswer) {
        server.losesAnswer = false;
        throw new DashboardApiError("", { code: "DASHBOARD_API_NETWORK_ERROR" });
      }
      return answer();
    },
  };
  return { server, requests };
}
