/** The AI bridge as the rest of the page sees it: one screen that prepares requests for an assistant and imports answers. */

import type { AiBridgeOverview, OverviewAction, OverviewDomain } from "../../model/ai-bridge/overview.ts";
import { AI_BRIDGE_ACTIONS, type AiBridgeDomain } from "../../model/ai-bridge/vocabulary.ts";
import type { Tours } from "../onboarding/tours.ts";
import type { Client } from "../requests.ts";
import type { Capabilities } from "../runtime/capabilities.ts";
import { element } from "../ui/element.ts";
import { focusLater } from "../ui/focus-later.ts";
import { headerKit } from "../ui/header-kit.ts";
import { closeScreen, hideScreen, isScreenShown, screenElement, showScreen } from "../ui/screens.ts";
import { createStatusPanel, type StatusPanel } from "../ui/status-panel.ts";
import type { AiBridgeApiError } from "./api-error.ts";
import { createBridgeHeader } from "./bridge-header.ts";
import { createBridgeTours, SCREEN_IDS } from "./bridge-tours.ts";
import type { FlowSurroundings } from "./flow.ts";
import { createApplyRegister } from "./flow-state.ts";
import type * as Parts from "./flows.ts";
import { createOpenRecoveryAction } from "./open-recovery.ts";
import { createAiBridgeApi } from "./requests.ts";

export interface BridgeNeighbours
  extends Pick<FlowSurroundings, "taskStore" | "openRecovery" | "reloadAuthoritativeAfterCardsApply"> {
  client: Client;
  capabilities: Capabilities;
  tours: Tours;
}

export type AiBridge = ReturnType<typeof createAiBridge>;

type View =
  | { status: "idle" | "loading" }
  | { status: "blocked" | "error"; error: AiBridgeApiError }
  | { status: "ready"; overview: AiBridgeOverview; domain?: OverviewDomain; action?: OverviewAction };

/** Every button that leads away from a step. */
const NAVIGATION = [
  "[data-ai-bridge-action]",
  "[data-ai-bridge-back]",
  "[data-ai-bridge-domain-start]",
  "[data-ai-bridge-domain-import]",
  "[data-ai-bridge-direction-back]",
].join();

export function createAiBridge(around: BridgeNeighbours) {
  const { capabilities, tours, openRecovery } = around;
  const root = screenElement("aiBridgeScreen");
  const api = createAiBridgeApi(around.client);
  const applies = createApplyRegister();
  const onboarding = createBridgeTours(root, tours);
  /** Nobody waits for them when the page starts: they come with the first look at this screen. */
  let parts: typeof Parts;
  let flows: ReturnType<typeof Parts.createFlows> | null = null;
  const header = createBridgeHeader({ root, tours, bridgeTours: onboarding, onBack: close });
  const content = element("div");
  root.append(
    ...[headerKit.createBrand({ scope: "ai-bridge" }), header.element, content].filter((part) => part !== null),
  );

  let view: View = { status: "idle" };
  /** Tells the newest load of the overview from those before it. */
  let loads = 0;

  async function open(opener: HTMLElement | null = document.activeElement as HTMLElement | null): Promise<boolean> {
    if (!capabilities.allows("aiBridge")) return false;
    tours.leaveScreen();
    showScreen("aiBridgeScreen", { onEscape, onHide: leave, returnFocus: () => opener });
    document.body.classList.add("ai-bridge-screen-open");
    return startOverview();
  }

  /** Whatever had the focus, a launcher or a button to try again, is gone by then. */
  async function startOverview(): Promise<boolean> {
    const isReady = await loadOverview();
    if (isOpen()) void focusLater(() => header.backButton);
    return isReady;
  }

  async function loadOverview(): Promise<boolean> {
    if (!isOpen()) return false;
    loads += 1;
    const number = loads;
    show({ status: "loading" });
    const loaded = await load().catch(
      (error: AiBridgeApiError): View => ({ status: error.isRecoveryGateBlocked ? "blocked" : "error", error }),
    );
    if (number !== loads || !isOpen()) return false;
    show(loaded);
    return loaded.status === "ready";
  }

  async function load(): Promise<View> {
    const overview = await api.getOverview();
    parts = await import("./flows.ts");
    flows ??= parts.createFlows({ ...around, api, applies, tours: onboarding, returnToOverview, prepareRequest });
    return { status: "ready", overview };
  }

  function openAction(actionId: string): boolean {
    if (applies.isApplyBusy() || view.status !== "ready") return false;
    const { overview } = view;
    const domain = overview.domains.find(({ actions }) => actions.some(({ id }) => id === actionId));
    const action = domain?.actions.find(({ id }) => id === actionId);
    if (!domain || !action) return false;
    suspendFlows();
    show({ status: "ready", overview, domain, action });
    focusNext(`[data-ai-bridge-action-details="${actionId}"]`, "start");
    return true;
  }

  function prepareRequest(domainId: AiBridgeDomain): void {
    const prompt = AI_BRIDGE_ACTIONS.find(({ domain, kind }) => domain === domainId && kind === "prompt");
    if (prompt) openAction(prompt.id);
  }

  function returnToOverview(): boolean {
    if (applies.isApplyBusy() || view.status !== "ready") return false;
    const { overview, domain } = view;
    suspendFlows();
    onboarding.leave("navigation");
    show({ status: "ready", overview });
    focusNext(`[data-ai-bridge-domain-start="${domain?.id ?? "tasks"}"]`, "nearest");
    return true;
  }

  function close(): boolean {
    if (!isOpen() || applies.isApplyBusy()) return false;
    void closeScreen("aiBridgeScreen", capabilities.allows("dashboard") ? "dashboardScreen" : null);
    return true;
  }

  /** Another screen has taken the place of this one, or none may be shown. An apply goes on by itself. */
  function leave(): void {
    loads += 1;
    suspendFlows();
    onboarding.leave("navigation");
    view = { status: "idle" };
    content.replaceChildren(draw(view));
    document.body.classList.remove("ai-bridge-screen-open");
  }

  function suspendFlows(): void {
    if (!flows) return;
    for (const flow of [...Object.values(flows.prompts), ...Object.values(flows.imports)]) flow.suspend();
  }

  function onEscape(event: KeyboardEvent): void {
    if (!close()) return;
    event.preventDefault();
  }

  function show(next: View): void {
    view = next;
    const action = view.status === "ready" ? view.action : undefined;
    onboarding.setPending(action ? onboarding.getActionScreenId(action.id) : null);
    content.replaceChildren(draw(view));
    lockNavigation(applies.isApplyBusy());
    window.scrollTo(0, 0);
    if (action) mountFlow(action);
    else if (view.status === "ready") onboarding.setReady(SCREEN_IDS.overview);
  }

  function draw(shown: View): HTMLElement {
    if (shown.status !== "ready") return element("div", { class: "page-column" }, createStatePanel(shown));
    const { overview, domain, action } = shown;
    if (!domain || !action) return parts.createOverview(overview, openAction);
    return parts.createWorkspace(overview, domain, action, { openAction, returnToOverview });
  }

  function mountFlow({ kind, domain, importPreviewImplemented }: OverviewAction): void {
    const flowRoot = element("div", { class: "bridge-part" });
    content.querySelector(".bridge-flow")?.append(flowRoot);
    if (kind === "prompt") {
      flowRoot.dataset.aiBridgeContextRoot = domain;
      flows?.prompts[domain].mount(flowRoot);
    } else if (importPreviewImplemented) {
      flowRoot.dataset[domain === "cards" ? "aiBridgeCardsImportRoot" : "aiBridgeTaskImportRoot"] = "true";
      flows?.imports[domain].mount(flowRoot);
    }
  }

  function createStatePanel(shown: Exclude<View, { status: "ready" }>): HTMLElement {
    const kind = shown.status === "idle" ? "empty" : shown.status;
    const panel = createStatusPanel({ kind, headingTag: "h2", ...describe(shown) });
    panel.classList.add("ai-bridge-state", `ai-bridge-state-${kind}`);
    return panel;
  }

  function describe(shown: Exclude<View, { status: "ready" }>): StatusPanel {
    switch (shown.status) {
      case "idle":
        return {
          title: "AI Bridge готов к запуску",
          message: "Открой Dashboard, чтобы загрузить базовый локальный контракт.",
        };
      case "loading":
        return {
          title: "Подготавливаем AI Bridge",
          message: "Проверяем базовый локальный контракт. Пользовательские данные не загружаются.",
        };
      case "blocked":
        return {
          title: "Сначала завершите восстановление",
          message: "AI Bridge временно недоступен, чтобы не мешать восстановлению данных.",
          nextStep: "Откройте Recovery Center и выполните предложенные там действия.",
          actions: [createOpenRecoveryAction(openRecovery)],
        };
      case "error":
        return {
          title: "Не удалось открыть AI Bridge",
          message: "Quillet не смог загрузить данные для этого экрана. Другие разделы не изменены.",
          nextStep: "Повторите загрузку. Если ошибка останется, вернитесь на Dashboard.",
          technicalMessage: shown.error.message,
          technicalCode: shown.error.code,
          actions: [{ label: "Повторить загрузку", primary: true, onClick: () => void startOverview() }],
        };
    }
  }

  /** In a narrow window it may stand below the edge. */
  function focusNext(selector: string, block: ScrollLogicalPosition): void {
    void focusLater(() => {
      const next = root.querySelector(selector);
      next?.scrollIntoView({ block });
      return next;
    });
  }

  function lockNavigation(isBusy: boolean): void {
    for (const button of root.querySelectorAll<HTMLButtonElement>(NAVIGATION)) button.disabled = isBusy;
  }

  applies.subscribeApplyBusy(lockNavigation);
  capabilities.subscribe(() => {
    if (!capabilities.allows("aiBridge")) hideScreen("aiBridgeScreen");
  });

  return {
    api,
    applies,
    onboarding,
    open,
    close,
    isOpen,
    suspend: () => hideScreen("aiBridgeScreen"),
    loadOverview,
    returnToOverview,
  };
}

const isOpen = () => isScreenShown("aiBridgeScreen");
