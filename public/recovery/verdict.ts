/** What the center says of the data as they are now. */

import { ownMember } from "../../model/json.ts";
import type { RecoveryOverview } from "../../model/recovery.ts";
import type { Tone } from "./panels.ts";
import {
  hasCapability,
  hasRecoverySources,
  isInRecovery,
  isOutcomeUnknown,
  isRestoreRunning,
  type RecoveryState,
} from "./state.ts";

export interface DataStateTexts {
  tone: Tone;
  icon: string;
  title: string;
  message: string;
  /** Whether the data have changed. */
  dataState: string;
  nextStep: string;
  /** For somebody who is to restart the program or to look into its folder, and never had to before. */
  help?: string;
}

/** The first that applies counts. */
export function getRecoveryStatePresentation(state: RecoveryState): DataStateTexts {
  if (isRestoreRunning(state)) return RUNNING;
  if (isInRecovery(state)) return describeRecovery(state);
  if (state.overview && hasProblem(state.overview))
    return isSoundAgain(state) ? { ...PROBLEM, nextStep: RESTART, help: HELP } : PROBLEM;
  const isWithoutCatalog = state.catalogError || !hasCapability(state, "recoveryCatalog");
  const verdict = isWithoutCatalog ? WITHOUT_CATALOG : { ...HEALTHY, nextStep: getHealthyNextStep(state) };
  return state.hasApplied ? { ...verdict, dataState: "Эта проверка ничего не изменила." } : verdict;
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

const RESTART =
  "Сейчас файлы данных читаются. Перезапустите Quillet: при запуске он проверит их заново, и копия может не понадобиться.";

/** Of the installed program. */
const DATA_FOLDER = "%APPDATA%\\Tamsel Quillet\\quillet-data";

const HELP = `Закройте окно Quillet. Если его значок остаётся рядом с часами, выберите в меню значка «Выход». Папка с данными установленной программы — «${DATA_FOLDER}».`;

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
  dataState: "Recovery Center ничего не изменил.",
} as const;

/** That there are no copies is said only when the list of them has been read and is empty. */
function getHealthyNextStep(state: RecoveryState): string {
  if (hasRecoverySources(state)) return "Если нужно вернуться к прежнему состоянию, выберите резервную копию.";
  const isEmpty = state.catalog?.sources.length === 0;
  return `${isEmpty ? "Подходящих резервных копий пока нет. " : ""}Можно безопасно вернуться в Quillet.`;
}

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
    message,
    dataState: "Данные не удалены. Обычная работа временно приостановлена для их защиты.",
    nextStep: getRecoveryNextStep(state),
    help: isCopyAdvised(state) ? undefined : HELP,
  };
}

/** What only the user can put right, by the code of what stopped normal work. */
const REMEDIES: Readonly<Record<string, string>> = {
  ENOSPC: "На диске не хватило места. Освободите его и перезапустите Quillet: при запуске он проверит данные заново.",
  FILESYSTEM_UNAVAILABLE:
    "Проверьте, что диск с данными подключён и что Quillet может изменять файлы в папке с ними. Затем перезапустите Quillet: он проверит данные заново.",
  TEXT_NOT_UTF8:
    "Файл данных сохранён не в кодировке UTF-8. Закройте Quillet, сохраните файл в UTF-8 и запустите Quillet снова: всё вернётся.",
  TASKS_SCHEMA_UNSUPPORTED:
    "Похоже, задачи сохранила более новая версия Quillet. Обновите программу: в резервных копиях задачи старее.",
  // A start has just tried it.
  TRANSACTION_RECOVERY_FAILED:
    "Перезапуск здесь не поможет. Закройте Quillet, перенесите папку «transactions» из папки с данными в другое место и запустите его снова: он откроет данные как есть или предложит копии.",
};

function findRemedy({ runtime }: RecoveryState): string | undefined {
  const codes = runtime?.blockingIssues.flatMap(({ code, sourceCode }) => [sourceCode ?? "", code]) ?? [];
  return codes.map((code) => ownMember(REMEDIES, code)).find(Boolean);
}

function getRecoveryNextStep(state: RecoveryState): string {
  const remedy = findRemedy(state);
  if (remedy) return remedy;
  if (!hasCapability(state, "recoveryApply")) {
    return "Перезапустите Quillet: при запуске он проверит данные заново. Не изменяйте файлы вручную и не запускайте восстановление повторно.";
  }
  if (isSoundAgain(state)) return RESTART;
  if (isDamageForGood(state)) return startAfresh(state);
  return hasRecoverySources(state)
    ? "Перейдите к резервным копиям и выберите подходящее сохранённое состояние."
    : "Повторите безопасную проверку состояния. Не изменяйте файлы вручную и не запускайте восстановление повторно.";
}

/** Whether an older copy is the best way on, and not only a possible one. */
export function isCopyAdvised(state: RecoveryState): boolean {
  const isPossible = hasCapability(state, "recoveryApply");
  return isPossible && !findRemedy(state) && !isSoundAgain(state) && !isDamageForGood(state);
}

/** While anything else is left, a start takes the missing files for lost and stays closed. */
function startAfresh({ overview }: RecoveryState): string {
  const remainder =
    overview?.currentState.config.status === "ready"
      ? "всё, кроме «config.json»: рабочие пространства останутся, а задачи начнутся заново."
      : "всё, что в ней есть: Quillet начнёт с пустого рабочего пространства.";
  return `Копий, из которых можно восстановить данные, нет. Закройте Quillet и верните «config.json» и «tasks.json» из своей копии папки с данными. Если её нет, перенесите из папки с данными в другое место ${remainder}`;
}

/** What the files hold is damaged, and no copy can replace it: damaged tasks need one that has some. */
function isDamageForGood({ runtime, catalog, overview }: RecoveryState): boolean {
  const isDamaged = ["config_invalid", "tasks_invalid", "semantic_pair_invalid"].includes(runtime?.primaryState ?? "");
  if (!isDamaged || !catalog || !overview) return false;
  const needsTasks = overview.currentState.tasks.status === "invalid";
  return !catalog.sources.some(
    ({ status, composition }) => status.validity === "valid" && (composition.tasks || !needsTasks),
  );
}

/**
 * Whatever stopped normal work has passed: a drive is back, or somebody has put the file right. Only a start checks that,
 * and an older copy would cost the newest data.
 */
function isSoundAgain(state: RecoveryState): boolean {
  const { overview, loading } = state;
  if (!overview || loading || hasDamage(overview)) return false;
  return isInRecovery(state) || areTasksBlocked(overview);
}

const hasProblem = (overview: RecoveryOverview) => hasDamage(overview) || areTasksBlocked(overview);

const areTasksBlocked = ({ currentState }: RecoveryOverview) => currentState.runtimeTaskStorage.status === "blocked";

function hasDamage({ currentState: { config, tasks }, transactions }: RecoveryOverview): boolean {
  const isInvalid = config.status === "invalid" || tasks.status === "invalid";
  return isInvalid || transactions.invalid > 0 || transactions.pending > 0;
}

export interface StatusBadge {
  text: string;
  tone: Tone;
  isWorking?: boolean;
}

/** The same verdict in two words, for the header. */
export function getStatusBadge(state: RecoveryState): StatusBadge {
  if (state.applying || isRestoreRunning(state)) {
    return { text: "Восстановление выполняется", tone: state.mandatory ? "danger" : "warning", isWorking: true };
  }
  if (state.loading) return { text: "Проверяем данные", tone: state.mandatory ? "danger" : "warning" };
  if (isInRecovery(state)) return { text: "Работа приостановлена", tone: "danger" };
  if (state.loadError || !state.overview || isOutcomeUnknown(state)) return { text: "Нет результата", tone: "neutral" };
  if (hasProblem(state.overview)) return { text: "Есть проблема", tone: "danger" };
  return { text: "Данные в порядке", tone: "success" };
}
