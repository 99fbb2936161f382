import { createButton } from "../ui/buttons.ts";
import { element, setAttributes } from "../ui/element.ts";
import { headerKit } from "../ui/header-kit.ts";
import { roundIcon } from "../ui/icons.ts";
import { openKeyLayer } from "../ui/key-layers.ts";
import { lockScrolling } from "../ui/scroll-lock.ts";

export interface RuntimePanel {
  kind: "starting" | "transition" | "error";
  title: string;
  message: string;
  primaryState?: string | null;
  /** Gives the panel a control that tries again. */
  onRetry?(): void;
  /** The server is there, but can't give the data: trying again may never help. */
  isDataFault?: boolean;
}

let unblockPage: (() => void) | null = null;

/**
 * Says in front of everything what the start or a change of mode waits for; null takes it away. The page behind it can't
 * be used, except when it is only being connected anew: whoever types there may go on.
 */
export function showRuntimePanel(panel: RuntimePanel | null, openRecoveryCenter?: () => void): void {
  const screen = document.getElementById("runtimeScreen");
  if (!screen) return;
  screen.hidden = panel === null;
  if (!panel) {
    screen.replaceChildren();
    screen.classList.remove("is-urgent");
    unblockPage?.();
    unblockPage = null;
    return;
  }
  const isError = panel.kind === "error";
  if (isError) screen.classList.add("is-urgent"); // and stays so while the user's next try runs
  if (panel.kind !== "transition") unblockPage ??= blockPageBehind(screen);
  setAttributes(screen, { role: isError ? "alert" : "status", "data-tone": isError ? "red" : null });
  screen.replaceChildren(
    isError
      ? roundIcon("!")
      : (screen.querySelector(".mascot-scene") ?? headerKit.createMascot({ scope: "runtime" }) ?? ""),
    element("p", { class: "eyebrow" }, "Tamsel Quillet · Безопасный запуск"),
    element("h1", { class: "screen-title" }, panel.title),
    element("p", { class: "section-text" }, panel.message),
    ...(panel.primaryState ? [element("p", { class: "runtime-state" }, `Состояние: ${panel.primaryState}`)] : []),
    panel.onRetry ? createWaysOn(panel.onRetry, panel.isDataFault ? openRecoveryCenter : undefined) : "",
  );
  if (!screen.contains(document.activeElement)) screen.querySelector("button")?.focus(); // there is nothing else to use
}

function createWaysOn(onRetry: () => void, openRecoveryCenter?: () => void): HTMLElement {
  const retry = createButton(openRecoveryCenter ? "button" : "button button-primary", "Проверить снова");
  retry.addEventListener("click", () => {
    retry.disabled = true;
    onRetry();
  });
  const recovery = openRecoveryCenter && createButton("button button-primary", "Открыть Recovery Center");
  recovery?.addEventListener("click", () => {
    showRuntimePanel(null); // it closes the page behind it
    openRecoveryCenter?.();
  });
  return element("div", { class: "actions" }, recovery, retry);
}

/** Leaves nothing of the page to use but one element: no key, click or scroll reaches the rest. Returns what ends it. */
function blockPageBehind(front: HTMLElement): () => void {
  const focused = document.activeElement as HTMLElement | null;
  const behind = [...document.body.children].filter(
    (element): element is HTMLElement => element instanceof HTMLElement && element !== front && !element.inert,
  );
  for (const element of behind) element.inert = true;
  const unlockScrolling = lockScrolling();
  const closeKeyLayer = openKeyLayer(() => false, { modal: true });
  return () => {
    for (const element of behind) element.inert = false;
    unlockScrolling();
    closeKeyLayer();
    if (document.activeElement === document.body) focused?.focus({ preventScroll: true });
  };
}
