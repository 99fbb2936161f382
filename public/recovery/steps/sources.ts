/** The second step: the copies, and which of them to look at. Opening one changes nothing. */

import { type Child, element } from "../../ui/element.ts";
import { createStatusPanel } from "../../ui/status-panel.ts";
import { createActionButton } from "../actions.ts";
import { createActions, createPlaceholder, createStepHeading, createTechnicalMessage } from "../panels.ts";
import { filterAndGroupSources, type SourceEntry } from "../source-list.ts";
import { findNewestSource, hasCapability, isRestoreRunning, type RecoveryState } from "../state.ts";
import { createSourceRow } from "./source-row.ts";

/** The filters stay while the list below them follows: they come from the one who draws. */
export function createSourceStep(state: RecoveryState, filters: HTMLElement): HTMLElement {
  // An obstacle replaces the filters, the list and the paging together, so no outdated copy can be
  // opened while the list is loading or blocked. The heading with the way back stays in either
  // case.
  const obstacle = createObstacle(state);
  return element(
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
    element(
      "section",
      { class: "stack", "data-onboarding-id": "recovery-catalog", "aria-busy": state.loading },
      ...(obstacle ? [obstacle] : createCatalog(state, filters)),
    ),
  );
}

function createCatalog(state: RecoveryState, filters: HTMLElement): Child[] {
  // Before a catalog has arrived this is an empty array, which leaves out the filters and gives an
  // empty list.
  const sources = state.catalog?.sources ?? [];
  const entries = filterAndGroupSources(sources, state.filters);
  const newest = findNewestSource(state);
  // The filters depend on the unfiltered sources: they must stay when nothing matches, or they
  // couldn't be changed back. The hint compares objects by identity, so both helpers have to hand
  // out the same source objects. It looks through all entries and not just the visible ones, so a
  // newest copy beyond the limit doesn't count as hidden. With no entries it is left out, since
  // the empty list has its own button.
  return [
    sources.length > 0 && filters,
    // Only changes of tasks leave whole copies. Who works on the dashboard alone has new ones of the settings.
    entries.length > 0 && newest && !entries.some(({ source }) => source === newest) && createNewerHint(),
    createList(state, entries),
    createPaging(entries.length, state.visibleLimit),
  ];
}

const createNewerHint = (): HTMLElement =>
  createActions(
    null,
    element("p", { class: "section-text" }, "Есть копии новее, но фильтры их скрывают."),
    createActionButton("show-all-sources", "Показать все копии"),
  );

/** What stands in place of the list while it can't be shown. */
function createObstacle(state: RecoveryState): HTMLElement | null {
  // Loading is tested first, so a retry hides the error of the attempt before it.
  if (state.loading) {
    return createStatusPanel({
      kind: "loading",
      headingTag: "h3",
      title: "Обновляем список резервных копий",
      message: "Идёт только безопасное чтение. Текущие данные не изменяются.",
    });
  }
  // Comes before the error, because loading the list again is no use while the catalog isn't
  // permitted.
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
  // Null means that the list can be shown, and createSourceStep then builds the catalog.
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
      createTechnicalMessage(message),
    ],
  });
}

function createList(state: RecoveryState, entries: SourceEntry[]): HTMLElement {
  const counts = state.catalog?.counts;
  // Worked out once for all rows: opening a copy needs the preview capability, and no comparison
  // or restore may be under way. The rows stay readable meanwhile, with only their buttons
  // disabled.
  const canSelect = hasCapability(state, "recoveryPreview") && !state.previewLoading && !isRestoreRunning(state);
  // The limit applies after filtering and grouping, so it counts rows and not copies. A group of
  // duplicates joined into one entry takes up one place.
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
  // No copies at all and no match are told apart by the total of the catalog. Only the second case
  // offers a button, since showing all copies would reveal nothing in the first.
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
  // The total is the number of entries after filtering, which can be lower than the total in the
  // list heading. For 57 entries and a limit of 20, the button offers 37 more and the text says 20
  // of 57. For 8 entries rest is −12: no button appears, and Math.min makes the text 8 of 8.
  const rest = total - limit;
  return createActions(
    null,
    rest > 0 &&
      createActionButton("show-more", `Показать ещё (${rest})`, { attributes: { "aria-label": "Показать ещё" } }),
    element("p", { class: "field-hint", "aria-live": "polite" }, `Показано ${Math.min(total, limit)} из ${total}`),
  );
}
