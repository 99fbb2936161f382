import { blockPageBehind } from "../ui/block-page.ts";
import { createButton } from "../ui/buttons.ts";
import { element, setAttributes } from "../ui/element.ts";
import { headerKit } from "../ui/header-kit.ts";
import { roundIcon } from "../ui/icons.ts";

export interface RuntimePanel {
  kind: "starting" | "transition" | "error";
  title: string;
  message: string;
  primaryState?: string | null;
  /** Gives the panel a control that tries again. */
  onRetry?(): void;
}

let unblockPage: (() => void) | null = null;

/** Says on the page's first screen what the start or a change of mode waits for; null hides that screen. */
export function showRuntimePanel(panel: RuntimePanel | null): void {
  const screen = document.getElementById("runtimeScreen");
  if (!screen) return;
  screen.hidden = panel === null;
  unblockPage?.();
  unblockPage = null;
  if (!panel) {
    screen.replaceChildren();
    return;
  }
  const isError = panel.kind === "error";
  setAttributes(screen, { role: isError ? "alert" : "status", "data-tone": isError ? "red" : null });
  screen.replaceChildren(
    isError
      ? roundIcon("!")
      : (screen.querySelector(".mascot-scene") ?? headerKit.createMascot({ scope: "runtime" }) ?? ""),
    element("p", { class: "eyebrow" }, "Tamsel Quillet · Безопасный запуск"),
    element("h1", { class: "screen-title" }, panel.title),
    element("p", { class: "section-text" }, panel.message),
    ...(panel.primaryState ? [element("p", { class: "runtime-state" }, `Состояние: ${panel.primaryState}`)] : []),
    ...(panel.onRetry ? [createRetryButton(panel.onRetry)] : []),
  );
  if (isError) unblockPage = blockPageBehind(screen);
  if (document.activeElement === document.body) screen.querySelector("button")?.focus(); // there is nothing else to use
}

function createRetryButton(onRetry: () => void): HTMLButtonElement {
  const button = createButton("button button-primary", "Проверить снова");
  button.addEventListener("click", () => {
    button.disabled = true;
    onRetry();
  });
  return button;
}
