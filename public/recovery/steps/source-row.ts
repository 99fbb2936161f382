/*
 * Draws one copy of the list as a row with its name, badges, counts, technical details and one
 * button. getSourceStateKey reduces the source to one of four states, and PRESENTATIONS gives the
 * badge, tone, explanation and button text for that state. The row attaches no listener; the
 * button carries the id of the copy in data-source-id.
 */
import { formatDateTime } from "../../ui/date-time.ts";
import { element } from "../../ui/element.ts";
import { createMetrics } from "../../ui/facts.ts";
import { createActionButton } from "../actions.ts";
import { createBadge, createTechnicalDetails, type Tone } from "../panels.ts";
import { getSourceStateKey, type SourceEntry, type SourceState } from "../source-list.ts";
import { formatReason, formatSourceType } from "../texts.ts";

const CHECK = "Проверить будущие изменения";

/**
 * The Record type requires an entry for each SourceState, so a new state can't be added without
 * its texts. States "ready" and "legacy" share the same action, while the other two promise only
 * an explanation.
 */
const PRESENTATIONS: Readonly<Record<SourceState, { badge: string; tone: Tone; message: string; action: string }>> = {
  ready: {
    badge: "Можно проверить",
    tone: "success",
    message: "Открытие копии ничего не изменит. Следующий шаг покажет точный будущий результат.",
    action: CHECK,
  },
  legacy: {
    badge: "Нужно подготовить",
    tone: "warning",
    message: "Копия содержит только настройки. Quillet отдельно проверит, как сохранить текущие задачи.",
    action: CHECK,
  },
  invalid: {
    badge: "Использовать нельзя",
    tone: "danger",
    message: "Копия не прошла проверку. Восстановление из неё останется заблокированным.",
    action: "Почему копия недоступна",
  },
  unsupported: {
    badge: "Формат не поддерживается",
    tone: "warning",
    message: "Копию можно открыть для диагностики, но восстановление из неё недоступно.",
    action: "Посмотреть ограничение",
  },
};

interface RowOptions {
  isSelected: boolean;
  /**
   * Applies to the whole list and not to this copy: it disables the button, whatever state the
   * copy is in.
   */
  canSelect: boolean;
}

/** One copy. A damaged one can be opened too: that explains what is wrong with it. */
export function createSourceRow(entry: SourceEntry, { isSelected, canSelect }: RowOptions): HTMLElement {
  const { source } = entry;
  const state = getSourceStateKey(source);
  const { badge, tone, message, action } = PRESENTATIONS[state];
  // Taken out because the heading and the button's aria-label both use them. Many rows have the
  // same button text, and only the reason and the time tell them apart for a screen reader.
  const reason = formatReason(source.reason);
  const createdAt = formatDateTime(source.createdAt);
  return element(
    "article",
    { class: "row source", "data-selected": isSelected, "data-row": source.id },
    element(
      "div",
      { class: "row-main" },
      element(
        "h4",
        { class: "row-title" },
        element("span", {}, reason),
        createBadge(badge, tone),
        source.protected && createBadge("Дополнительно защищена", "warning"),
        createDuplicateBadge(entry),
      ),
      element(
        "div",
        { class: "source-facts" },
        element("p", {}, `${createdAt} · ${formatSourceType(source.sourceType)}`),
        createMetrics([
          ["Рабочие пространства:", source.metrics?.config.workspaceCount],
          ["Проекты:", source.metrics?.config.projectCount],
          ["Задачи:", source.metrics?.tasks?.taskCount],
        ]),
      ),
      state !== "ready" && element("p", { class: "field-hint" }, message),
      createTechnicalDetails(
        [
          ["Тип источника", source.sourceType],
          ["Идентификатор", source.id],
          ["Внутренняя причина создания", source.reason],
          ["Код проверки", source.status.code],
          ["Результат проверки", source.status.message],
        ],
        "Технические сведения о копии",
      ),
    ),
    createActionButton("select-source", action, {
      primary: source.status.validity === "valid" && isSelected,
      disabled: !canSelect,
      // The heading of the step says the same of all copies that are ready.
      attributes: { "data-source-id": source.id, title: message, "aria-label": `${action}: ${reason}, ${createdAt}` },
    }),
  );
}

function createDuplicateBadge({ source, exactDuplicateCount }: SourceEntry): HTMLElement | null {
  // Exact duplicates win over similar settings, so one badge at most is shown. With 3 exact copies
  // in a group of 5, the badge says 3 and the group isn't mentioned.
  if (exactDuplicateCount > 1) return createBadge(`Одинаковых копий: ${exactDuplicateCount}`);
  // The count has to be above 1, since a group of one has nothing to be compared with. A source
  // without a group counts as 0 and gets no badge.
  const alike = source.duplicateGroup?.count ?? 0;
  return alike > 1 ? createBadge(`Похожих настроек: ${alike}`) : null;
}
