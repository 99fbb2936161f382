import { createOnboardingButton } from "../onboarding/replay-button.ts";
import type { Tours } from "../onboarding/tours.ts";
import { createButton } from "../ui/buttons.ts";
import { element, setAttributes } from "../ui/element.ts";
import { headerKit } from "../ui/header-kit.ts";
import { icon } from "../ui/icons.ts";
import type { BridgeTours } from "./bridge-tours.ts";

interface HeaderSurroundings {
  root: HTMLElement;
  tours: Tours;
  bridgeTours: BridgeTours;
  onBack(): void;
}

export function createBridgeHeader({ root, tours, bridgeTours, onBack }: HeaderSurroundings) {
  const backButton = createButton("button", icon("←"), " Dashboard");
  setAttributes(backButton, { "data-ai-bridge-back": true, "data-onboarding-id": "ai-bridge-back" });
  backButton.addEventListener("click", onBack);

  const header = element(
    "header",
    { class: "header tq-global-header" },
    element(
      "div",
      { class: "tq-global-header-primary" },
      backButton,
      element(
        "div",
        { class: "screen-titles", "data-onboarding-id": "ai-bridge-purpose" },
        element("p", { class: "screen-overline" }, "Импорт конфигов"),
        element("h1", { class: "screen-title" }, "AI Bridge"),
        element(
          "p",
          { class: "screen-subtitle" },
          "Подготовь промт для LLM, чтобы нейросеть дала тебе готовый конфиг для импорта тасок и ссылок",
        ),
      ),
    ),
    headerKit.createMascot({ scope: "ai-bridge" }),
    element(
      "div",
      { class: "tq-global-header-controls" },
      headerKit.createThemeToggle({ scope: "ai-bridge" }),
      createHelpButton(root, tours, bridgeTours),
    ),
  );
  return { element: header, backButton };
}

function createHelpButton(root: HTMLElement, tours: Tours, bridgeTours: BridgeTours): HTMLElement {
  const button = createOnboardingButton(tours, {
    getScreenId: bridgeTours.getCurrentScreenId,
    root,
    className: "ai-bridge-help-button tq-global-onboarding-button",
    title: "Запустить подсказки AI Bridge",
    ariaLabel: "Повторно запустить подсказки текущего экрана AI Bridge",
    hideWhenUnavailable: false,
  });
  button.dataset.onboardingId = "ai-bridge-onboarding-replay";
  return button;
}
