import { createOnboardingButton } from "../onboarding/replay-button.ts";
import type { Tours } from "../onboarding/tours.ts";
import { createButton } from "../ui/buttons.ts";
import { setAttributes } from "../ui/element.ts";
import { icon } from "../ui/icons.ts";
import { createScreenHeader } from "../ui/screen-header.ts";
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

  const header = createScreenHeader({
    scope: "ai-bridge",
    backButton,
    overline: "Импорт конфигов",
    title: "AI Bridge",
    subtitle: "Подготовь промт для LLM, чтобы нейросеть дала тебе готовый конфиг для импорта тасок и ссылок",
    titlesAnchor: "ai-bridge-purpose",
    controls: [createHelpButton(root, tours, bridgeTours)],
  });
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
