/*
 * Describes the tours of the recovery screens, from the state of the data through the choice of a
 * copy and the comparison to the result. Each screen has its own screenId and so its own
 * remembered status; finishing one tour marks no other as seen. When a different screen is
 * announced, the controller closes the running tour as "navigation" without storing anything, so a
 * tour left halfway is still due. Steps for details are optional, such as diagnostics, changes,
 * warnings and technical codes, while those that carry the main course are required and close the
 * tour if their target is lost.
 */
import type { TourDraft } from "../registry.ts";
import { at } from "./anchor.ts";

/**
 * The "recovery.center" and "recovery.mandatory" tours point at the same three anchors with
 * different texts, so a change to one of these markers affects both. In "recovery.preview" only
 * indexes 3 and 4 are optional: if "warnings" vanishes at 4, the search goes on from 5,
 * "validity", but if "validity" itself vanishes, the tour closes as "target-missing" and stays
 * due. "recovery.source" has no optional step. These ids lack the "ai-bridge." prefix, so Escape
 * is handled by the tour: a replay closes at once, and a first run asks whether to skip.
 */
export const recoveryTours: readonly TourDraft[] = [
  {
    screenId: "recovery.center",
    version: 4,
    steps: [
      {
        id: "purpose",
        target: at("recovery-state-summary"),
        placement: "bottom",
        title: "Сначала — состояние данных",
        text: "Здесь видно, что произошло, изменились ли данные и какое действие сейчас безопасно.",
      },
      {
        id: "process",
        target: at("recovery-wizard-progress"),
        placement: "bottom",
        title: "Пять последовательных шагов",
        text: "От проверки состояния до подтверждённого результата. До отдельного подтверждения ничего не меняется.",
      },
      {
        id: "diagnostics",
        target: at("recovery-diagnostics"),
        placement: "top",
        optional: true,
        title: "Подробности проверки — по запросу",
        text: "Каждая проверка сначала простыми словами называет итог. Техническое сообщение раскрывается внутри её карточки.",
      },
    ],
  },
  {
    screenId: "recovery.mandatory",
    version: 4,
    steps: [
      {
        id: "mandatory",
        target: at("recovery-state-summary"),
        placement: "bottom",
        title: "Quillet защищает данные",
        text: "Здесь сказано, почему обычная работа остановлена и что можно сделать. Остановка защищает данные и ничего не удаляет.",
      },
      {
        id: "process",
        target: at("recovery-wizard-progress"),
        placement: "bottom",
        title: "Следуйте шагам по порядку",
        text: "Не запускайте восстановление дважды и не меняйте файлы вручную. Следующий шаг откроется только после безопасной проверки.",
      },
      {
        id: "diagnostics",
        target: at("recovery-diagnostics"),
        placement: "top",
        optional: true,
        title: "Подробности проверки",
        text: "Каждая карточка сначала простыми словами называет итог. Технический ответ раскрывается отдельно и не заменяет рекомендованное действие.",
      },
    ],
  },
  {
    screenId: "recovery.source",
    version: 2,
    steps: [
      {
        id: "source-step",
        target: at("recovery-source-step"),
        placement: "bottom",
        title: "Выберите сохранённое состояние",
        text: "Открыть копию безопасно: данные не изменятся, Quillet только подготовит сравнение с текущим состоянием.",
      },
      {
        id: "catalog",
        target: at("recovery-catalog"),
        placement: "top",
        title: "Доступные резервные копии",
        text: "Начните с подходящей недавней копии, которая готова к восстановлению. Недоступные копии применить нельзя.",
      },
      {
        id: "sources",
        target: at("recovery-source-list"),
        placement: "right",
        title: "Сначала откройте проверку",
        text: "Кнопка проверки только сравнивает будущие изменения. Само восстановление идёт позже, с отдельным подтверждением.",
      },
    ],
  },
  {
    screenId: "recovery.preview",
    version: 4,
    steps: [
      {
        id: "source",
        target: at("recovery-preview-source"),
        placement: "bottom",
        title: "Проверьте выбранную копию",
        text: "Убедитесь, что дата и причина копии — от того состояния, к которому вы хотите вернуться.",
      },
      {
        id: "safety",
        target: at("recovery-preview-safety"),
        placement: "top",
        title: "Данные ещё не изменены",
        text: "Здесь — сводка изменений и безопасный следующий шаг. Удаления всегда отмечены ещё до подтверждения.",
      },
      {
        id: "comparison",
        target: at("recovery-preview-comparison"),
        placement: "top",
        title: "Сейчас и после восстановления",
        text: "Слева — сколько пространств, проектов и задач сейчас, справа — сколько их станет.",
      },
      {
        id: "changes",
        target: at("recovery-preview-changes"),
        placement: "top",
        optional: true,
        title: "Что именно изменится",
        text: "Что добавится, изменится и будет удалено. Текущие данные пока остаются прежними.",
      },
      {
        id: "warnings",
        target: at("recovery-preview-warnings"),
        placement: "top",
        optional: true,
        title: "Важные предупреждения",
        text: "Пока нельзя подтвердить, что результат безопасен, восстановление остаётся закрытым.",
      },
      {
        id: "validity",
        target: at("recovery-preview-token"),
        placement: "top",
        title: "Проверка действует ограниченное время",
        text: "Если её срок истёк или данные изменились, перед подтверждением понадобится новая проверка.",
      },
      {
        id: "confirmation",
        target: at("recovery-preview-actions"),
        placement: "top",
        title: "Восстановление запускается отдельно",
        text: "Перед любым изменением вас спросят ещё раз. Начатое восстановление не повторяйте, пока не появится результат.",
      },
    ],
  },
  {
    screenId: "recovery.result",
    version: 1,
    steps: [
      {
        id: "result",
        target: at("recovery-result-summary"),
        placement: "bottom",
        title: "Сначала проверьте итог",
        text: "Здесь сказано, изменились ли данные, подтверждён ли результат и можно ли работать дальше.",
      },
      {
        id: "technical",
        target: at("recovery-result-technical"),
        placement: "top",
        optional: true,
        title: "Коды доступны по запросу",
        text: "Номера операции и защитной копии убраны сюда. Для обычного решения они не нужны.",
      },
      {
        id: "next-step",
        target: at("recovery-result-actions"),
        placement: "top",
        title: "Используйте только предложенное действие",
        text: "После подтверждённого успеха вернитесь на Dashboard. Если итог неизвестен, проверьте состояние, но не восстанавливайте второй раз.",
      },
    ],
  },
];
