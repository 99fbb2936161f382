import { getContract } from "../../model/ai-bridge/contracts.ts";
import type { AiBridgeOverview, OverviewAction, OverviewDomain } from "../../model/ai-bridge/overview.ts";
import {
  AI_BRIDGE_ACTIONS,
  AI_BRIDGE_ALLOWED_URL_PROTOCOLS,
  AI_BRIDGE_CONTEXT_SCHEMA,
  AI_BRIDGE_CONTEXT_VERSION,
  AI_BRIDGE_FOUNDATION_VERSION,
  AI_BRIDGE_MAX_CARD_SLOTS,
} from "../../model/ai-bridge/vocabulary.ts";
import { recoveryGate } from "../gate/gate.ts";
import { assertAiBridgeAllowed } from "./gate.ts";

const DOMAINS = [
  {
    id: "tasks",
    title: "Задачи",
    description:
      "Создавайте новые задачи с помощью нейросети. Их можно добавить к текущим или использовать для полной замены.",
  },
  {
    id: "cards",
    title: "Карточки и ссылки",
    description:
      "Создавайте и обновляйте карточки на главном экране и добавляйте в них публичные веб-ссылки. " +
      "Локальные файлы, папки и приложения не импортируются.",
  },
] as const;

/** Tells the page what the AI bridge can do. */
export const defaultAiBridgeFoundationService = {
  getOverview(): AiBridgeOverview {
    assertAiBridgeAllowed(recoveryGate, "ai_bridge_overview", "aiBridge");
    return {
      foundationVersion: AI_BRIDGE_FOUNDATION_VERSION,
      safeContext: { schema: AI_BRIDGE_CONTEXT_SCHEMA, version: AI_BRIDGE_CONTEXT_VERSION, implemented: true },
      localOnly: true,
      externalNetworkAllowed: false,
      maxCardSlots: AI_BRIDGE_MAX_CARD_SLOTS,
      allowedUrlProtocols: [...AI_BRIDGE_ALLOWED_URL_PROTOCOLS],
      notice:
        "Вы сами копируете запрос в выбранную нейросеть и вставляете её ответ обратно. " +
        "Данные изменятся только после проверки и вашего подтверждения.",
      domains: DOMAINS.map(describeDomain),
    };
  },
};

function describeDomain(domain: (typeof DOMAINS)[number]): OverviewDomain {
  const actions = AI_BRIDGE_ACTIONS.filter((action) => action.domain === domain.id).map((action): OverviewAction => {
    const isPrompt = action.kind === "prompt";
    return {
      ...action,
      implemented: true,
      contextBuilderImplemented: isPrompt,
      promptComposerImplemented: isPrompt,
      importPreviewImplemented: !isPrompt,
      importApplyImplemented: !isPrompt,
    };
  });
  return { ...domain, contract: getContract(domain.id), actions };
}
