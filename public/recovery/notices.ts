/** What is said after a restore that was not confirmed: whether the data changed, and what is safe to do next. */

import { ownMember } from "../../model/json.ts";
import type { TasksApiError } from "../tasks/api-error.ts";
import { addCause } from "./texts.ts";

export interface Notice {
  tone: "warning" | "danger" | "neutral";
  /** A short word for the case. */
  outcome: "not-started" | "safely-stopped" | "uncertain" | "checking" | "uncertain-checked";
  title: string;
  message: string;
  dataState: string;
  nextStep: string;
  details: string | null;
  /** What its one button does. None of them restores anything. */
  action: "retry-preview" | "reload-authoritative" | "wizard-status" | null;
}

const STALE_PREVIEW: Notice = {
  tone: "warning",
  outcome: "not-started",
  title: "Сравнение устарело — восстановление не началось",
  message:
    "После подготовки сравнения исходные данные или выбранная копия изменились. Старое сравнение больше нельзя использовать.",
  dataState: "Эта попытка не изменила данные.",
  nextStep: "Безопасно подготовить новое сравнение. Это не запускает восстановление.",
  details: null,
  action: "retry-preview",
};

const REFUSED: Notice = {
  ...STALE_PREVIEW,
  title: "Восстановление не началось",
  message: "Другая операция ещё не закончена, или состояние Quillet успело измениться.",
  nextStep:
    "Подготовьте новое сравнение. Если отказ повторится, перезапустите Quillet: при запуске он закончит прерванную операцию.",
};

const UNCONFIRMED: Notice = {
  tone: "danger",
  outcome: "uncertain",
  title: "Итог восстановления не подтверждён",
  message: "Quillet не может безопасно утверждать, завершилась ли замена данных.",
  dataState: "Данные могли измениться. Это не является сообщением об успешном восстановлении.",
  nextStep: "Не запускайте восстановление повторно. Разрешено только перечитать актуальное состояние и диагностику.",
  details: null,
  action: "reload-authoritative",
};

const UNPROTECTED: Notice = {
  tone: "danger",
  outcome: "safely-stopped",
  title: "Восстановление безопасно остановлено",
  message: "Quillet не смог создать обязательную защитную копию и поэтому не начал замену данных.",
  dataState: "Текущие данные не изменены этой попыткой.",
  nextStep:
    "Устраните причину, перезапустите Quillet, затем подготовьте новое сравнение. Само восстановление автоматически не повторится.",
  details: null,
  action: "retry-preview",
};

const ROLLED_BACK: Notice = {
  tone: "warning",
  outcome: "safely-stopped",
  title: "Восстановление отменено — прежние данные на месте",
  message: "Quillet не смог заменить данные выбранной копией и вернул всё, как было.",
  dataState: "Текущие данные не изменены этой попыткой.",
  nextStep: "Устраните причину, если она известна, и подготовьте новое сравнение.",
  details: null,
  action: "retry-preview",
};

export const UNKNOWN: Notice = {
  tone: "danger",
  outcome: "uncertain",
  title: "Итог операции неизвестен",
  message: "Quillet не получил подтверждённый результат восстановления.",
  dataState: "Нельзя безопасно утверждать, что данные остались без изменений.",
  nextStep: "Не повторяйте восстановление. Сначала только перечитайте актуальное состояние и диагностику.",
  details: null,
  action: "reload-authoritative",
};

const BY_CODE: Readonly<Record<string, Notice>> = {
  RECOVERY_PREVIEW_STALE: STALE_PREVIEW,
  RECOVERY_STATE_CHANGED: REFUSED,
  RECOVERY_OPERATION_CONFLICT: REFUSED,
  RECOVERY_TRANSACTION_CONFLICT: REFUSED,
  RECOVERY_AUTHORITATIVE_RETRY_FAILED: UNCONFIRMED,
  RECOVERY_ROLLBACK_INCOMPLETE: UNCONFIRMED,
  RECOVERY_PROTECTED_SNAPSHOT_FAILED: UNPROTECTED,
  RECOVERY_DIAGNOSTIC_BUNDLE_FAILED: UNPROTECTED,
};

/** For a restore that the server refused or did not answer. */
export function createOperationNotice({ code, message, details }: TasksApiError): Notice {
  const { reasons, protectionError, protectionCode, commitState, operationError, operationCode } = (details ??
    {}) as Record<string, unknown>;
  const notice = commitState === "rolled_back" ? ROLLED_BACK : (ownMember(BY_CODE, code) ?? UNKNOWN);
  if (notice !== STALE_PREVIEW) {
    const technical = [code, message, protectionError ?? operationError].filter(Boolean).join(" · ");
    return { ...notice, message: addCause(notice.message, [protectionCode, operationCode]), details: technical };
  }
  return { ...notice, details: Array.isArray(reasons) ? reasons.join(", ") : code };
}

/** Stands while the state is read again after an outcome that nobody knows. */
export const CHECKING: Notice = {
  tone: "neutral",
  outcome: "checking",
  title: "Проверяем актуальное состояние",
  message: "Повторное восстановление не запускается. Quillet только перечитывает данные и диагностику.",
  dataState: "Во время этой проверки новые изменения не записываются.",
  nextStep: "Дождитесь результата проверки.",
  details: null,
  action: null,
};

/** The state has been read, which tells nothing about the restore itself. */
export const toCheckedNotice = ({ tone, details }: Notice): Notice => ({
  tone,
  outcome: "uncertain-checked",
  title: "Актуальное состояние перечитано",
  message: "Quillet обновил авторитетную диагностику, не запуская восстановление повторно.",
  dataState:
    "Проверка не доказывает, была ли спорная операция применена. Ориентируйтесь только на текущее состояние Quillet.",
  nextStep:
    "Не повторяйте спорную операцию. Перейдите к экрану состояния данных и следуйте доступному безопасному действию.",
  details,
  action: "wizard-status",
});

export const toUncheckedNotice = (notice: Notice, failure: string): Notice => ({
  ...notice,
  title: "Не удалось перечитать актуальное состояние",
  message: "Quillet по-прежнему не может подтвердить итог восстановления.",
  dataState: "Данные могли измениться. Повтор восстановления запрещён.",
  nextStep: "Повторите только проверку состояния или перезапустите Quillet для обязательной проверки при запуске.",
  details: failure || notice.details,
});
