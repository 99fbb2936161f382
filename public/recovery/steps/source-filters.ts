/*
 * Builds the filter controls once and hands back their element together with update, which writes
 * a SourceFilters into them. No listener is attached here: data-recovery-filter on each control
 * carries the name of its filter. The choices start without options and the boxes unticked, so
 * update has to run before the controls show the real filters.
 */
import { createCheckbox } from "../../ui/checkbox.ts";
import { createChoice } from "../../ui/choice.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { createActionButton } from "../actions.ts";
import type { SourceFilters, SourceState } from "../source-list.ts";

const TYPES = [
  ["unified", "Полные копии"],
  ["protected", "Защитные копии настроек"],
  ["legacy", "Старые копии настроек"],
  ["all", "Все копии"],
] as const;

const STATES: readonly (readonly [value: SourceState | "all", label: string])[] = [
  ["ready", "Можно проверить"],
  ["legacy", "Нужно подготовить"],
  ["invalid", "Повреждённые"],
  ["unsupported", "Формат не поддерживается"],
  ["all", "Любое состояние"],
];

/**
 * Each name is both a key of SourceFilters and the value of data-recovery-filter; update reads
 * filters[name] through it, so the spelling must match on both sides.
 */
const BOXES = [
  ["protectedOnly", "Только дополнительно защищённые"],
  ["duplicatesOnly", "Только повторяющиеся копии"],
  ["collapseDuplicates", "Объединять полностью одинаковые копии"],
] as const;

/** Each control names the filter that it sets: the center hears every change on its screen. */
export function createSourceFilters() {
  const search = element("input", {
    class: "input",
    type: "search",
    placeholder: "Дата или причина создания…",
    autocomplete: "off",
    spellcheck: "false",
    "data-recovery-filter": "search",
  });
  const type = createChoice("recovery", { "data-recovery-filter": "type" });
  const status = createChoice("recovery", { "data-recovery-filter": "status" });
  const boxes = BOXES.map(([name, label]) => {
    const row = createCheckbox(label, false);
    // The attribute belongs on the input inside the row, since that is the element that changes.
    // The cast relies on createCheckbox putting an input there.
    const box = row.querySelector("input") as HTMLInputElement;
    setAttributes(box, { "data-recovery-filter": name });
    return { name, row, box };
  });

  return {
    element: element(
      "section",
      { class: "source-filters", "data-onboarding-id": "recovery-filters" },
      element(
        "div",
        { class: "filters" },
        createField("Найти копию", search),
        createField("Тип", type.element),
        createField("Состояние", status.element),
        createActionButton("reset-filters", "Вернуть рекомендуемые"),
      ),
      createDisclosure("Дополнительные фильтры", ...boxes.map(({ row }) => row)),
    ),

    update(filters: SourceFilters): void {
      // Written only when it differs, because assigning a value can move the cursor of someone who
      // is typing.
      if (search.value !== filters.search) search.value = filters.search;
      type.show(TYPES, filters.type);
      status.show(STATES, filters.status);
      for (const { name, box } of boxes) box.checked = filters[name];
    },
  };
}
