import { createOnboardingButton } from "../onboarding/replay-button.ts";
import type { Tours } from "../onboarding/tours.ts";
import { labelButton } from "../ui/buttons.ts";
import { element, setAttributes, setText } from "../ui/element.ts";
import { icon } from "../ui/icons.ts";
import { createScreenHeader } from "../ui/screen-header.ts";
import { createSteps } from "../ui/steps.ts";
import { createActionButton } from "./actions.ts";
import { TONE_COLORS } from "./panels.ts";
import { getRecoveryOnboardingScreenId, isRecoveryOnboardingReady } from "./recovery-tours.ts";
import { isApplying, type RecoveryState } from "./state.ts";
import { getStatusBadge } from "./verdict.ts";

/** The header stays as long as the page does: what is focused in it keeps the focus. */
export function createRecoveryHeader(root: HTMLElement, state: RecoveryState, tours: Tours) {
  const back = createActionButton("back", "", { attributes: { "data-onboarding-id": "recovery-back" } });
  const badge = element("span", { class: "badge", role: "status" });
  const refresh = createActionButton("refresh", [icon("↻"), " Обновить"]);
  const help = createHelpButton(root, state, tours);

  return {
    element: createScreenHeader({
      scope: "recovery",
      backButton: back,
      overline: "Tamsel Labs · Центр безопасности",
      title: "Recovery Center",
      subtitle: "Проверьте состояние данных и при необходимости безопасно вернитесь к резервной копии",
      titlesAnchor: "recovery-purpose",
      controls: [badge, refresh, help.element],
    }),

    update(): void {
      const { mandatory } = state;
      back.replaceChildren(...(mandatory ? ["Dashboard недоступен"] : [icon("←"), " Dashboard"]));
      back.title = mandatory ? "Сначала восстановите актуальное состояние приложения." : "Вернуться на Dashboard";
      back.disabled = mandatory || isApplying(state);
      const { text, tone, isWorking } = getStatusBadge(state);
      setText(badge, text);
      setAttributes(badge, { "data-tone": TONE_COLORS[tone] });
      badge.classList.toggle("status-loading", isWorking === true); // the hedgehog writes meanwhile
      refresh.disabled = state.loading || isApplying(state);
      help.update();
    },
  };
}

const HELP_TITLES: Readonly<Record<string, readonly [title: string, label?: string]>> = {
  "recovery.preview": ["Запустить подсказки Preview", "Запустить подсказки предварительной проверки Recovery"],
  "recovery.result": ["Запустить подсказки результата восстановления"],
  "recovery.source": ["Запустить подсказки выбора резервной копии"],
  "recovery.mandatory": [
    "Запустить подсказки обязательного Recovery",
    "Запустить подсказки обязательного режима Recovery Center",
  ],
};

function createHelpButton(root: HTMLElement, state: RecoveryState, tours: Tours) {
  const button = createOnboardingButton(tours, {
    getScreenId: () => getRecoveryOnboardingScreenId(state),
    root,
    className: "recovery-help-button tq-global-onboarding-button",
    hideWhenUnavailable: false,
  });
  button.dataset.onboardingId = "recovery-onboarding-replay";
  return {
    element: button,
    update(): void {
      const screenId = getRecoveryOnboardingScreenId(state) ?? (state.mandatory ? "recovery.mandatory" : "");
      const [title, label = title] = HELP_TITLES[screenId] ?? ["Запустить подсказки Recovery Center"];
      labelButton(button, label);
      button.title = title;
      const isKnown = button.syncOnboardingAvailability();
      button.disabled = !isKnown || !isRecoveryOnboardingReady(state);
    },
  };
}

const WIZARD_STEPS = ["Состояние", "Копия", "Изменения", "Подтверждение", "Результат"];

export function createWizardProgress(current: number): HTMLElement {
  const steps = createSteps(WIZARD_STEPS);
  const attributes = { "aria-label": "Этапы восстановления", "data-onboarding-id": "recovery-wizard-progress" };
  setAttributes(steps.element, attributes);
  steps.show(current - 1);
  return steps.element;
}
