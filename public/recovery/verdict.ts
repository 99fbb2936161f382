/** What the center says of the data as they are now. */

import { ownMember } from "../../model/json.ts";
import type { Tone } from "./panels.ts";
import {
  hasCapability,
  hasDamage,
  hasProblem,
  hasRecoverySources,
  isApplying,
  isInRecovery,
  isRestoreRunning,
  type RecoveryState,
} from "./state.ts";
import { addCause } from "./texts.ts";

export interface DataStateTexts {
  tone: Tone;
  icon: string;
  title: string;
  message: string;
  /** Whether the data have changed. */
  dataState: string;
  nextStep: string;
}

/** The first that applies counts. */
export function getRecoveryStatePresentation(state: RecoveryState): DataStateTexts {
  if (isRestoreRunning(state)) return RUNNING;
  if (isInRecovery(state)) return describeRecovery(state);
  if (hasProblem(state)) return hasDamage(state) ? PROBLEM : { ...PROBLEM, nextStep: RESTART };
  if (state.catalogError || !hasCapability(state, "recoveryCatalog")) return WITHOUT_CATALOG;
  return {
    ...HEALTHY,
    nextStep: hasRecoverySources(state)
      ? "Если нужно вернуться к прежнему состоянию, выберите резервную копию."
      : "Подходящих резервных копий пока нет. Можно безопасно вернуться в Quillet.",
  };
}

const RUNNING: DataStateTexts = {
  tone: "warning",
  icon: "◷",
  title: "Восстановление уже выполняется",
  message: "Quillet обрабатывает выбранную копию. Не запускайте вторую проверку или восстановление.",
  dataState: "Данные могут изменяться прямо сейчас. Итог ещё не подтверждён.",
  nextStep: "Дождитесь завершения операции и обновления состояния экрана.",
};

const PROBLEM: DataStateTexts = {
  tone: "danger",
  icon: "!",
  title: "Обнаружено состояние, требующее внимания",
  message: "Одна из обязательных проверок данных не завершилась успешно.",
  dataState: "Quillet не подтверждает, что обычные изменения сейчас безопасны.",
  nextStep: "Обновите проверку и используйте только действия, доступные на этом экране.",
};

const WITHOUT_CATALOG: DataStateTexts = {
  tone: "warning",
  icon: "!",
  title: "Данные в порядке, но список копий недоступен",
  message: "Текущее состояние проверено, однако резервные копии загрузить не удалось.",
  dataState: "Текущие данные не изменялись.",
  nextStep: "Повторите проверку, чтобы загрузить список резервных копий.",
};

const HEALTHY = {
  tone: "success",
  icon: "✓",
  title: "Данные Quillet в порядке",
  message: "Обязательные проверки завершены. Обычная работа доступна.",
  dataState: "Эта проверка ничего не изменила.",
} as const;

const RECOVERY_ONLY = [
  "Состояние данных требует проверки",
  "Quillet не может безопасно открыть обычные экраны, пока проверка не будет завершена.",
] as const;

const RECOVERY_STATES: Readonly<Record<string, readonly [title: string, message: string]>> = {
  transaction_recovery_required: [
    "Обнаружена незавершённая операция",
    "Quillet не может подтвердить итог предыдущего изменения и временно остановил обычную работу.",
  ],
  config_invalid: [
    "Не удалось проверить настройки Quillet",
    "Файл с Workspace, проектами или ссылками не прошёл обязательную проверку.",
  ],
  tasks_invalid: ["Не удалось проверить задачи", "Сохранённые задачи не прошли обязательную проверку."],
  semantic_pair_invalid: [
    "Настройки и задачи не согласованы",
    "Каждый файл читается отдельно, но вместе они не образуют безопасное состояние.",
  ],
  task_store_blocked: [
    "Хранилище задач временно заблокировано",
    "Quillet остановил работу с задачами, потому что не смог подтвердить их актуальное состояние.",
  ],
  write_queue_unavailable: [
    "Система записи данных недоступна",
    "Quillet не может безопасно записывать изменения и поэтому оставляет обычные экраны закрытыми.",
  ],
  filesystem_unavailable: [
    "Нет безопасного доступа к файлам данных",
    "Quillet не может проверить или прочитать рабочие файлы в текущем состоянии.",
  ],
  protection_unavailable: [
    "Защитная копия сейчас недоступна",
    "Quillet не начнёт восстановление, пока не сможет защитить текущее состояние.",
  ],
  authoritative_reload_failed: [
    "Записанные данные нужно перепроверить",
    "Изменение могло завершиться, но Quillet не смог подтвердить итоговое состояние.",
  ],
};

function describeRecovery(state: RecoveryState): DataStateTexts {
  const [title, message] = ownMember(RECOVERY_STATES, state.runtime?.primaryState ?? "") ?? RECOVERY_ONLY;
  return {
    tone: "danger",
    icon: "!",
    title,
    message: addCause(message, state.runtime?.blockingIssues.map(({ sourceCode }) => sourceCode) ?? []),
    dataState: "Данные не удалены. Обычная работа временно приостановлена для их защиты.",
    nextStep: getRecoveryNextStep(state),
  };
}

/** The tray keeps the program running when its window is closed. */
const RESTART =
  "Перезапустите Quillet (в меню его значка рядом с часами — «Выход»): при запуске он проверит данные заново. Не изменяйте файлы вручную и не запускайте восстановление повторно.";

function getRecoveryNextStep(state: RecoveryState): string {
  // A start has just failed to finish the operation, and would again.
  if (state.runtime?.blockingIssues.some(({ code }) => code === "TRANSACTION_RECOVERY_FAILED")) {
    return "Закройте Quillet (в меню его значка рядом с часами — «Выход»), перенесите папку «transactions» из папки с данными (%APPDATA%\\Tamsel Quillet\\quillet-data) в другое место и запустите его снова: он проверит данные и при необходимости предложит копии.";
  }
  if (state.catalogError) {
    return "Повторите безопасную проверку состояния. Не изменяйте файлы вручную и не запускайте восстановление повторно.";
  }
  if (!hasDamage(state) || !hasCapability(state, "recoveryApply")) return RESTART;
  return hasRecoverySources(state)
    ? "Перейдите к резервным копиям и выберите подходящее сохранённое состояние."
    : "Подходящих резервных копий нет. Верните файлы данных из своей копии и перезапустите Quillet.";
}

export interface StatusBadge {
  text: string;
  tone: Tone;
  isWorking?: boolean;
}

/** The same verdict in two words, for the header. */
export function getStatusBadge(state: RecoveryState): StatusBadge {
  const tone = state.mandatory ? "danger" : "warning";
  if (isApplying(state) || isRestoreRunning(state))
    return { text: "Восстановление выполняется", tone, isWorking: true };
  if (state.loading) return { text: "Проверяем данные", tone };
  if (isInRecovery(state)) return { text: "Работа приостановлена", tone: "danger" };
  if (state.loadError || !state.overview) return { text: "Нет результата", tone: "neutral" };
  return hasProblem(state) ? { text: "Есть проблема", tone: "danger" } : { text: "Данные в порядке", tone: "success" };
}
