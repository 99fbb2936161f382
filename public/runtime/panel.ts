import { page } from "../global.ts";
import { createButton } from "../ui/buttons.ts";
import { element, setAttributes } from "../ui/element.ts";
import { headerKit } from "../ui/header-kit.ts";
import { roundIcon } from "../ui/icons.ts";

export interface RuntimePanel {
  /** An error has a control that tries again. */
  kind: "starting" | "transition" | "error";
  title: string;
  message: string;
  primaryState?: string | null;
}

/** Says on the page's first screen what the start or a change of mode waits for; null hides that screen. */
export function showRuntimePanel(panel: RuntimePanel | null): void {
  const screen = document.getElementById("runtimeScreen");
  if (!screen) return;
  screen.hidden = panel === null;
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
    ...(isError ? [createRetryButton()] : []),
  );
  if (document.activeElement === document.body) screen.querySelector("button")?.focus(); // there is nothing else to use
}

function createRetryButton(): HTMLButtonElement {
  const button = createButton("button button-primary", "Проверить снова");
  button.addEventListener("click", () => {
    button.disabled = true;
    page.TamselRuntime?.retry?.().catch(() => {});
  });
  return button;
}
