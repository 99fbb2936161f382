/** The second step: the copies, and which of them to look at. Opening one changes nothing. */

import { element } from "../../ui/element.ts";
import { placeChildren } from "../../ui/slots.ts";
import { createStatusPanel } from "../../ui/status-panel.ts";
import { createActionButton } from "../actions.ts";
import { createActions, createPlaceholder, createStepHeading, createTechnicalDetails } from "../panels.ts";
import { filterAndGroupSources, type SourceEntry } from "../source-list.ts";
import { hasCapability, isRestoreRunning, type RecoveryState } from "../state.ts";
import { createSourceFilters } from "./source-filters.ts";
import { createSourceRow } from "./source-row.ts";

/** The filters are made once: typing there goes on while the list below follows. */
export function createSourceStep(state: RecoveryState) {
  const filters = createSourceFilters();
  const catalog = element("section", { class: "stack", "data-onboarding-id": "recovery-catalog" });
  const step = element(
    "section",
    { class: "stack", "data-onboarding-id": "recovery-safe-process" },
    createStepHeading(
      2,
      {
        title: "Выберите резервную копию",
        message: "Открытие копии ничего не изменяет. Сначала Quillet покажет будущий результат.",
        anchor: "recovery-source-step",
      },
      "wizard-status",
      "К состоянию данных",
    ),
    catalog,
  );

  return {
    /** All that the step shows. */
    describe: (): unknown => {
      const { loading, catalogError, selectedSourceId, visibleLimit } = state;
      return [
        loading,
        catalogError?.message,
        selectedSourceId,
        visibleLimit,
        state.catalog,
        state.filters,
        describeLimits(state),
      ];
    },

    update(): HTMLElement {
      catalog.setAttribute("aria-busy", String(state.loading));
      const obstacle = createObstacle(state);
      if (obstacle) {
        placeChildren(catalog, [obstacle]);
        return step;
      }
      const entries = filterAndGroupSources(state.catalog?.sources ?? [], state.filters);
      filters.update(state.filters);
      placeChildren(catalog, [
        (state.catalog?.sources.length ?? 0) > 0 && filters.element,
        createList(state, entries),
        createPaging(entries.length, state.visibleLimit),
      ]);
      return step;
    },
  };
}

/** What stands in place of the list while it can't be shown. */
function createObstacle(state: RecoveryState): HTMLElement | null {
  if (state.loading) {
    return createStatusPanel({
      kind: "loading",
      headingTag: "h3",
      title: "Обновляем список резервных копий",
      message: "Идёт только безопасное чтение. Текущие данные не изменяются.",
    });
  }
  if (!hasCapability(state, "recoveryCatalog")) {
    return createStatusPanel({
      kind: "blocked",
      headingTag: "h3",
      eyebrow: "Резервные копии",
      title: "Список копий сейчас недоступен",
      message:
        "Quillet не разрешает открывать резервные копии в текущем состоянии. Данные не изменялись; вернитесь к шагу состояния и следуйте доступному действию.",
    });
  }
  if (!state.catalogError) return null;
  const message = state.catalogError.message || "Каталог восстановления загрузить не удалось.";
  return createStatusPanel({
    kind: "blocked",
    headingTag: "h3",
    eyebrow: "Резервные копии",
    title: "Не удалось загрузить резервные копии",
    message: "Текущие данные не изменялись. Можно безопасно повторить только загрузку списка.",
    content: [
      createActions(null, createActionButton("retry-catalog", "Загрузить список ещё раз", { primary: true })),
      createTechnicalDetails([], element("p", { class: "technical" }, message)),
    ],
  });
}

const describeLimits = (state: RecoveryState) => [
  hasCapability(state, "recoveryCatalog"),
  hasCapability(state, "recoveryPreview") && !state.applying && !state.previewLoading && !isRestoreRunning(state),
];

function createList(state: RecoveryState, entries: SourceEntry[]): HTMLElement {
  const counts = state.catalog?.counts;
  const [, canSelect = false] = describeLimits(state);
  const rows = entries
    .slice(0, state.visibleLimit)
    .map((entry) => createSourceRow(entry, { isSelected: entry.source.id === state.selectedSourceId, canSelect }));
  return element(
    "section",
    { class: "panel rows" },
    element(
      "header",
      { class: "list-heading" },
      element("p", { class: "eyebrow" }, "Шаг 2 · Без изменения данных"),
      element("h3", { class: "list-title" }, "Резервные копии"),
      element(
        "p",
        { class: "field-hint", "data-onboarding-id": "recovery-source-statuses" },
        counts && `Всего ${counts.total} · прошли проверку ${counts.valid} · недоступны ${counts.invalid}`,
      ),
    ),
    element(
      "div",
      { "data-onboarding-id": "recovery-source-list" },
      ...(rows.length > 0 ? rows : [createEmptyList(counts?.total === 0)]),
    ),
  );
}

function createEmptyList(hasNoSources: boolean): HTMLElement {
  if (hasNoSources) {
    const text = "Recovery Center ничего не изменил. Можно вернуться к состоянию данных.";
    return createPlaceholder("📦", "Резервных копий пока нет", text);
  }
  return createPlaceholder(
    "⌕",
    "По выбранным фильтрам копий нет",
    "Покажите все копии, включая старые и недоступные, или измените условия поиска.",
    createActionButton("show-all-sources", "Показать все копии"),
  );
}

function createPaging(total: number, limit: number): HTMLElement {
  const rest = total - limit;
  return createActions(
    null,
    rest > 0 &&
      createActionButton("show-more", `Показать ещё (${rest})`, { attributes: { "aria-label": "Показать ещё" } }),
    element("p", { class: "field-hint", "aria-live": "polite" }, `Показано ${Math.min(total, limit)} из ${total}`),
  );
}
