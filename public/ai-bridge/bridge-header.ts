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

  const helpButton = createOnboardingButton(tours, {
    getScreenId: bridgeTours.getCurrentScreenId,
    root,
    anchor: "ai-bridge-onboarding-replay",
    title: "Запустить подсказки AI Bridge",
    label: "Повторно запустить подсказки текущего экрана AI Bridge",
  });
  const header = createScreenHeader({
    scope: "ai-bridge",
    backButton,
    overline: "Импорт конфигов",
    title: "AI Bridge",
    subtitle: "Подготовь промт для LLM, чтобы нейросеть дала тебе готовый конфиг для импорта тасок и ссылок",
    titlesAnchor: "ai-bridge-purpose",
    controls: [helpButton],
  });
  return { element: header, backButton };
}
