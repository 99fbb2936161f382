import type { PanelAction, StatusPanel } from "../../ui/status-panel.ts";
import { createRecoveryAction, type FlowError, getErrorPresentation } from "../error-texts.ts";
import type { FlowStatus } from "../flow-state.ts";
import { createOpenRecoveryAction } from "../open-recovery.ts";

/** Nobody knows any more which cards the answer speaks of. */
export const REQUEST_LOST = "AI_CARDS_IMPORT_REQUEST_LOST";

export const CHECK_DECISIONS =
  "Отметьте карточки для импорта, выберите их места и нажмите «Проверить изменения ещё раз».";

/** The words of one direction. */
export interface StatusTexts {
  validating: string;
  ready: string;
  /** `lead` is the button that leads on. */
  stale(lead: string): Pick<StatusPanel, "message" | "nextStep">;
  applying: string;
  /** What an error has left alone. */
  unchanged: string;
  /** How to put right what a check has found. */
  repair: string;
}

export interface StatusFacts {
  status: FlowStatus;
  error: FlowError | null;
  /** There is a checked result of what stands in the field. */
  hasPreview: boolean;
  /** Everything in it is decided. */
  isApplicable: boolean;
  /** Checks again, in the way that can help now. */
  lead: Required<Pick<PanelAction, "label" | "disabled" | "onClick">> | null;
  openRecovery(opener: HTMLElement): void;
  startNewCheck(): void;
  prepareRequest(): void;
  focusAnswer(): void;
}

/** Says how the import stands and what comes next; null when there is nothing to say. */
export function describeStatus(texts: StatusTexts, facts: StatusFacts): StatusPanel | null {
  const { status, error, lead, isApplicable } = facts;
  const leadLabel = lead?.label ?? "Проверить ответ"; // beside the answer
  const follow = (primary: boolean) => (lead ? [{ ...lead, primary }] : []);
  switch (status) {
    case "idle":
    case "success":
      return null;
    case "validating":
      return {
        kind: "loading",
        title: "Проверяем ответ и текущие данные",
        message: texts.validating,
        actions: follow(false),
      };
    case "ready":
      return { kind: "info", title: "Ответ проверен", message: texts.ready, actions: follow(false) };
    case "warning":
      return {
        kind: "warning",
        title: "Ответ проверен — есть предупреждения",
        message: "Просмотрите предупреждения перед импортом.",
        ...(!isApplicable && {
          nextStep: "Снимите выбор с точных дубликатов или подтвердите их и проверьте ответ ещё раз.",
        }),
        actions: follow(!isApplicable),
      };
    case "unmapped":
      return {
        kind: "warning",
        title: "Нужно выбрать места для карточек",
        message: "Выберите рабочее пространство и место для каждой включённой карточки.",
        nextStep: CHECK_DECISIONS,
        actions: follow(true),
      };
    case "stale":
      return {
        kind: "warning",
        title: "Результат нужно обновить",
        ...(error
          ? {
              message: "Quillet остановился, потому что данные или срок проверки изменились.",
              nextStep: `Нажмите «${leadLabel}», чтобы получить актуальный результат.`,
            }
          : texts.stale(leadLabel)),
        actions: follow(true),
      };
    case "applying":
      return {
        kind: "loading",
        title: texts.applying,
        message: "Не закрывайте экран и не запускайте импорт повторно.",
      };
    default:
      return describeFailure(texts, facts);
  }
}

function describeFailure(texts: StatusTexts, facts: StatusFacts): StatusPanel {
  const { status, error, hasPreview } = facts;
  return {
    ...getErrorPresentation(error ?? { uiState: status }, {
      status,
      inputTitle: hasPreview ? "Есть ошибки в проверенном ответе" : "Ответ не удалось проверить",
      inputMessage: texts.unchanged,
      inputNextStep: hasPreview ? texts.repair : "Проверьте содержимое поля с ответом и повторите проверку.",
    }),
    // A file or an address that can't be read: nothing is wrong with the answer.
    ...(status === "error" &&
      error?.message &&
      !error.uiState && {
        title: "Ответ не удалось проверить",
        nextStep: "Ответ в поле сохранён. Повторите действие или вставьте ответ вручную.",
      }),
    ...(error?.code === REQUEST_LOST && {
      kind: "warning",
      title: "Сначала подготовьте запрос ещё раз",
      message: `Quillet больше не знает, о каких карточках говорит ответ: связь с запросом закончилась. ${texts.unchanged}`,
      nextStep:
        "Подготовьте запрос с теми же карточками и вернитесь сюда: ответ останется в поле. Новые карточки можно проверить и так.",
    }),
    ...(error?.code === "COORDINATED_MUTATION_NO_CHANGES" && {
      title: "Импортировать нечего",
      message: "В выбранных местах уже стоит то же самое. Ничего не изменено.",
      nextStep: "Выберите другие места или начните новый импорт.",
    }),
    ...(isLostAnswer(facts) && {
      nextStep: "Посмотрите, появились ли изменения. Если их нет, начните новую проверку: ответ нейросети сохранён.",
    }),
    actions: createActions(facts),
  };
}

/** Nobody knows what became of the import: the data are sound, but they may be the old or the new ones. */
const isLostAnswer = ({ status, error }: StatusFacts) => status === "uncertain" && !error?.recoveryRequired;

function createActions(facts: StatusFacts): PanelAction[] {
  const { status, error, hasPreview, lead, openRecovery, startNewCheck, prepareRequest, focusAnswer } = facts;
  const startAnew = { label: "Начать новую проверку", onClick: startNewCheck };
  if (status === "uncertain") return [createOpenRecoveryAction(openRecovery), startAnew];
  if (error?.code === REQUEST_LOST) {
    return [{ label: "Подготовить запрос", primary: true, onClick: prepareRequest }];
  }
  const recovery = createRecoveryAction(error, openRecovery);
  if (recovery) return [recovery];
  if (["expired", "consumed", "failed"].includes(status)) return [{ ...startAnew, primary: true }];
  if (lead) return [{ ...lead, primary: true }];
  return status === "error" && !hasPreview ? [{ label: "Вернуться к ответу", onClick: focusAnswer }] : [];
}
