import { SELECTION_LIMITS } from "../../../model/ai-bridge/context.ts";
import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { emoji, icon } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { CatalogItem, Group } from "./groups.ts";
import { describeItem } from "./item-texts.ts";
import type { Selection } from "./selection.ts";

/** Makes of a change to the selection what a control does when it is used. */
export type Change = (apply: () => void) => () => void;

interface Row {
  element: HTMLElement;
  box: HTMLInputElement;
}

/** One kind of things to choose from. Each row is made once, so that nothing moves under the pointer. */
export function createGroupView(group: Group, selection: Selection, change: Change) {
  const rows = new WeakMap<CatalogItem, Row>();
  let listed: CatalogItem[] | null = null;
  const count = element("span", { class: "group-count" });
  const list = element("div", { class: "group-list" });
  const empty = element("p", { class: "empty-state" }, "Здесь пока нечего выбирать.");

  function createRow(item: CatalogItem): Row {
    const { icon: sign, title, meta } = describeItem(group.key, item);
    const box = element("input", { type: "checkbox", class: "checkbox" });
    box.addEventListener(
      "change",
      change(() => selection.tick(group, item, box.checked)),
    );
    return {
      box,
      element: element(
        "label",
        { class: "pick" },
        box,
        element("span", { title: sign ? `${sign} ${title}` : title }, sign && emoji(sign), sign && " ", title),
        element("span", { class: "pick-meta", title: meta }, meta),
      ),
    };
  }

  function showRow(item: CatalogItem): HTMLElement {
    const row = rows.get(item) ?? createRow(item);
    rows.set(item, row);
    const isOffered = selection.canTick(group, item);
    row.box.checked = selection.isTicked(group, item);
    row.box.disabled = !isOffered;
    row.element.classList.toggle("is-unavailable", !isOffered);
    return row.element;
  }

  const tickAll = createTool("Выбрать всё доступное");
  tickAll.addEventListener(
    "click",
    change(() => selection.tickAll(group)),
  );
  const clear = createTool("Очистить");
  clear.addEventListener(
    "click",
    change(() => selection.clear(group)),
  );

  return {
    element: element(
      "details",
      { class: "group" },
      element("summary", {}, icon("⌄"), ` ${group.title} `, count),
      element("div", { class: "group-tools" }, tickAll, clear),
      list,
    ),
    update(): void {
      const items = selection.listItems(group);
      const shown = items.map(showRow);
      const ticked = selection.countIn(group);
      const limit = SELECTION_LIMITS[group.list];
      count.replaceChildren(
        ticked > 0 ? element("b", {}, String(ticked)) : "0",
        ` / ${items.length}`,
        ticked > limit ? ` · не больше ${limit}` : "",
      );
      count.classList.toggle("is-too-much", ticked > limit);
      if (items === listed) return;
      listed = items;
      placeChildren(list, shown.length > 0 ? shown : [empty]);
    },
  };
}

const createTool = (label: string) => createButton("button button-small button-quiet", label);
