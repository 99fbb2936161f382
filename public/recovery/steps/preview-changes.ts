/*
 * Draws the middle of the comparison step from one RecoveryPreview: whole counts before and after,
 * then what would be added, removed and changed, by name. getEntityDeltas yields pairs of title
 * and delta, createDelta turns each pair into groups, and createGroup cuts each group to
 * SHOWN_ITEMS rows. All rows end in createRow, which settles the fallback name and leaves out
 * absent facts. Nothing is remembered between calls, so another preview needs new elements.
 */
import type { ChangedItem, RecoveryPreview } from "../../../model/recovery.ts";
import { type Attributes, type Child, element } from "../../ui/element.ts";
import { type AnyDelta, type AnyItem, getEntityDeltas } from "../change-summary.ts";
import { createBadge, createPlaceholder, type Tone } from "../panels.ts";
import { formatChangedField } from "../texts.ts";

/** Entries of each list that are shown; the numbers above them are always whole. */
const SHOWN_ITEMS = 12;

/** The numbers as they are and as they would be. */
export function createComparison({ currentState, target }: RecoveryPreview): HTMLElement {
  // Metrics of the present state can be absent, and so can target.tasks, while target.config is
  // read without a guard. An absent number reaches the row as undefined and is drawn as "—". A
  // real 0 stays 0, since ?? replaces only null and undefined.
  const config = currentState.config.metrics;
  const rows: [label: string, current: number | undefined, target: number | undefined][] = [
    ["Рабочие пространства", config?.workspaceCount, target.config.workspaceCount],
    ["Проекты", config?.projectCount, target.config.projectCount],
    ["Задачи", currentState.tasks.metrics?.taskCount, target.tasks?.taskCount],
    ["Рабочие пространства в архиве", config?.archivedWorkspaceCount, target.config.archivedWorkspaceCount],
  ];
  return element(
    "section",
    { class: "stack-tight" },
    element("h3", { class: "list-title" }, "Сейчас → после восстановления"),
    element(
      "dl",
      { class: "panel comparison", "data-onboarding-id": "recovery-preview-comparison" },
      ...rows.map(([label, before, after]) =>
        element(
          "div",
          {},
          element("dt", {}, label),
          element("dd", {}, `${before ?? "—"} → `, element("b", {}, String(after ?? "—"))),
        ),
      ),
    ),
  );
}

/** What a restore would add, remove and change, by name. */
export function createChanges(preview: RecoveryPreview): HTMLElement {
  const lists = getEntityDeltas(preview).map(([title, delta]) => createDelta(title, delta));
  const settings = preview.changes.tasks?.settings;
  // Becomes undefined or false when the settings stay the same. The placeholder below tests the
  // same value, so it appears only when there is neither a delta nor a settings block.
  const changedSettings = settings?.changed && createSettingsChange(settings.changedFields);
  return element(
    "div",
    { class: "panel", "data-onboarding-id": "recovery-preview-changes" },
    ...lists,
    changedSettings,
    lists.length === 0 &&
      !changedSettings &&
      createPlaceholder("✓", "Подробных изменений нет", "В доступных пользовательских данных различий не найдено."),
  );
}

function createSettingsChange(changedFields: string[]): HTMLElement {
  return element(
    "section",
    { class: "change" },
    element("h3", { class: "change-title" }, "Настройки задач"),
    element("p", {}, `Изменятся: ${changedFields.map(formatChangedField).join(", ")}`),
  );
}

function createDelta(title: string, delta: AnyDelta): HTMLElement {
  // The badges use these counts, while the groups count the items they were given. With addedCount
  // 500 and 100 items listed, the badge says +500 and the group heading says 100.
  const { addedCount, removedCount, changedCount, truncated } = delta;
  // The arrows around createItem matter: createGroup hands its callback to map, which passes the
  // index second, and that would land in the type parameter. Dropping the null groups lets
  // groups.length === 0 stand for "nothing to list".
  const groups = [
    createGroup("Будут добавлены", "green", delta.addedItems, (item) => createItem(item, "added")),
    createGroup("Будут удалены", "red", delta.removedItems, (item) => createItem(item, "removed")),
    createGroup("Будут изменены", "amber", delta.changedItems, createChangedItem),
  ].filter((group) => group !== null);
  return element(
    "section",
    { class: "change" },
    element(
      "header",
      {},
      element("h3", { class: "change-title" }, title),
      element(
        "p",
        { class: "change-counts" },
        createCount("+", addedCount, "success"),
        createCount("−", removedCount, "danger"),
        createCount("~", changedCount, "warning"),
      ),
    ),
    element(
      "div",
      { class: "change-groups" },
      ...groups,
      groups.length === 0 && element("p", { class: "field-hint" }, "Изменений нет."),
      truncated &&
        element(
          "p",
          { class: "field-hint" },
          "Большой список изменений сокращён. Итоговые счётчики отображены полностью.",
        ),
    ),
  );
}

/** Only what changes has a colour. */
const createCount = (sign: string, count: number, tone: Tone) =>
  createBadge(`${sign}${count}`, count > 0 ? tone : "neutral");

function createGroup<Item>(
  label: string,
  tone: string,
  items: Item[],
  createRow: (item: Item) => HTMLElement,
): HTMLElement | null {
  if (items.length === 0) return null;
  // With 15 items, 12 are drawn and the last line says 3 more; with 12 or fewer, rest is zero or
  // negative and no such line appears.
  const rest = items.length - SHOWN_ITEMS;
  return element(
    "section",
    { class: "change-group", "data-tone": tone },
    element("h4", {}, `${label} (${items.length})`),
    element(
      "ul",
      {},
      ...items.slice(0, SHOWN_ITEMS).map(createRow),
      rest > 0 && element("li", {}, element("span", {}, `Ещё ${rest}…`)),
    ),
  );
}

function createItem(
  { title, key, cardTitle, workspaceTitle, statusLabel }: AnyItem,
  type: "added" | "removed",
): HTMLElement {
  // An empty title counts as missing, hence || and not ??. When the key has to serve as the name,
  // it is taken out of the facts so that it isn't shown twice.
  const name = title || key;
  const facts = [key === name ? null : key, cardTitle, workspaceTitle, statusLabel];
  return createRow(name, { "data-delta-type": type }, ...facts);
}

function createChangedItem({ title, changedFields, before, after }: ChangedItem<AnyItem>): HTMLElement {
  // Holds only when both titles are non-empty and differ. Otherwise the value is falsy and
  // createRow makes no line of it.
  const isRenamed = before.title && after.title && before.title !== after.title;
  return createRow(
    after.title || before.title || title,
    {},
    changedFields.map(formatChangedField).join(", "),
    isRenamed && `${before.title} → ${after.title}`,
  );
}

/**
 * Falsy facts pass through without a span, so callers can list optional facts without filtering
 * them first. The name is also set as the title attribute, which shows it on hover.
 */
function createRow(name: string | undefined, attributes: Attributes, ...facts: Child[]): HTMLElement {
  const title = name || "Элемент без названия";
  return element(
    "li",
    attributes,
    element("b", { title }, title),
    ...facts.map((fact) => fact && element("span", {}, fact)),
  );
}
