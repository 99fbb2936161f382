/*
 * Shows a select's options as a listbox of buttons and hands the picked index to the caller's
 * `choose`; the select itself is only read here. Opening draws the items, moves the listbox to the
 * end of the body, highlights one item and places the list, and then starts listening to pointer,
 * window and keys. Keys and pointer both go through `highlight`, which keeps the current index for
 * the next step. `end` stops the listening and returns the listbox to its wrapper.
 */
import { element } from "./element.ts";
import { showIcon } from "./icons.ts";
import { openKeyLayer } from "./key-layers.ts";
import { watchTurnAway } from "./turn-away.ts";

const WINDOW_MARGIN = 10;
const TRIGGER_GAP = 6;
/** With less room than this below, the list opens to where there is more. */
const COMFORTABLE_HEIGHT = 190;

/**
 * `listbox` is borrowed: it sits in the body while the list is open and goes back into `wrapper`
 * at the end.
 */
interface ListOptions {
  select: HTMLSelectElement;
  wrapper: HTMLElement;
  trigger: HTMLElement;
  listbox: HTMLElement;
  /** Which option is highlighted at first. */
  highlighted: "start" | "end" | "selected";
  choose(index: number): void;
  close(options?: { focusTrigger?: boolean }): void;
}

export interface DropdownList {
  /** Shows the options anew, as they are now. */
  refresh(): void;
  end(): void;
}

/** Shows the options of a choice list over the page, beside its trigger, and lets the user walk through them. */
export function openList(options: ListOptions): DropdownList {
  const { select, wrapper, trigger, listbox, choose, close } = options;
  // Index into `select.options`, or -1 while nothing is highlighted.
  let activeIndex = -1;

  function draw(): void {
    // Each option gets an item, even one that can't be chosen, so an item's position equals its
    // option's index; `highlight` relies on that.
    listbox.replaceChildren(...Array.from(select.options, (option, index) => createItem(option, index, listbox.id)));
  }

  function highlight(index: number, { scroll = true } = {}): void {
    // An index of -1, as from a pointer between items, leaves the present highlight where it was.
    if (!canChoose(select, index)) return;
    activeIndex = index;
    for (const item of listbox.children) item.classList.toggle("is-active", item === listbox.children[index]);
    const item = listbox.children[index] as HTMLElement;
    // The focus stays on the trigger, so this attribute is what tells assistive technology which
    // item is current.
    trigger.setAttribute("aria-activedescendant", item.id);
    if (scroll) item.scrollIntoView({ block: "nearest" });
  }

  function highlightFirst(wanted: ListOptions["highlighted"]): void {
    const choosable = findChoosable(select);
    // When the selected option can't be chosen, the first choosable one stands in; with none at
    // all, nothing is highlighted.
    const selected = canChoose(select, select.selectedIndex) ? select.selectedIndex : choosable[0];
    const index = { start: choosable[0], end: choosable.at(-1), selected }[wanted];
    if (index !== undefined) highlight(index, { scroll: false });
  }

  function place(): void {
    if (wrapper.isConnected) placeBeside(trigger, listbox);
    else close();
  }

  // Each step picks from the choosable indexes, so disabled options are skipped. With [0, 2, 3]
  // and 2 active, ArrowDown gives 3 and then stays there. With nothing active, `indexOf` gives -1
  // and ArrowDown lands on the first. An empty list gives undefined.
  const steps: Readonly<Record<string, (choosable: number[]) => number | undefined>> = {
    ArrowDown: (choosable) => choosable[Math.min(choosable.indexOf(activeIndex) + 1, choosable.length - 1)],
    ArrowUp: (choosable) => choosable[Math.max(choosable.indexOf(activeIndex) - 1, 0)],
    Home: (choosable) => choosable[0],
    End: (choosable) => choosable.at(-1),
  };
  function handleKey(event: KeyboardEvent): boolean {
    const step = steps[event.key];
    // Tab closes the list but still returns false below, so the browser moves the focus on as
    // usual.
    if (event.key === "Tab") close();
    if (step) highlight(step(findChoosable(select)) ?? -1);
    else if (event.key === "Escape") close({ focusTrigger: true });
    else if (event.key !== "Enter" && event.key !== " ") return false;
    else if (!event.repeat && canChoose(select, activeIndex)) choose(activeIndex);
    event.preventDefault();
    return true;
  }

  draw();
  listbox.hidden = false;
  listbox.classList.add("is-open");
  document.body.append(listbox);
  highlightFirst(options.highlighted);
  place();
  // Scrolling waits until `place` has set the height, since only then is it known which items are
  // out of view.
  listbox.children[activeIndex]?.scrollIntoView({ block: "nearest" });
  const stopListening = listen({ wrapper, listbox, place, close, highlight, choose });
  const closeKeyLayer = openKeyLayer(handleKey);

  return {
    refresh() {
      // Drawing replaces all items and loses the highlight with them, so it is set again, starting
      // from the selected option.
      draw();
      highlightFirst("selected");
      place();
    },
    end() {
      closeKeyLayer();
      stopListening();
      listbox.hidden = true;
      listbox.classList.remove("is-open");
      // Drops the inline size and position that `placeBeside` wrote.
      listbox.removeAttribute("style");
      wrapper.append(listbox);
    },
  };
}

function createItem(option: HTMLOptionElement, index: number, listId: string): HTMLElement {
  const check = element("span", { class: "tasks-dropdown-option-check", "aria-hidden": true });
  showIcon(check, "✓");
  // `highlight` points the trigger at this id, and `indexAt` reads the index back from the data
  // attribute.
  const item = element(
    "button",
    {
      type: "button",
      class: "tasks-dropdown-option",
      id: `${listId}-option-${index}`,
      role: "option",
      "data-dropdown-option-index": index,
      "aria-selected": option.selected,
      "aria-disabled": option.disabled,
    },
    element("span", { class: "tasks-dropdown-option-label", title: option.text }, option.text),
    check,
  );
  item.tabIndex = -1;
  item.disabled = option.disabled;
  return item;
}

function canChoose(select: HTMLSelectElement, index: number): boolean {
  // An index outside the list, such as -1, finds no option and counts as not choosable.
  const option = select.options[index];
  return option !== undefined && !option.disabled && !option.hidden;
}

function findChoosable(select: HTMLSelectElement): number[] {
  return Array.from(select.options, (_, index) => index).filter((index) => canChoose(select, index));
}

/** Below the trigger, or above it where there is more room; always inside the window. */
function placeBeside(trigger: HTMLElement, listbox: HTMLElement): void {
  const { top, bottom, left, width } = trigger.getBoundingClientRect();
  const spaceBelow = window.innerHeight - bottom - WINDOW_MARGIN;
  const spaceAbove = top - WINDOW_MARGIN;
  // In a window 800 high with the trigger from 650 to 690, there is 100 below and 640 above, so
  // the list opens upwards, with its height capped at 300.
  const isAbove = spaceBelow < COMFORTABLE_HEIGHT && spaceAbove > spaceBelow;
  const maxWidth = Math.max(140, window.innerWidth - 2 * WINDOW_MARGIN);
  // At least 168 wide, or as wide as a wider trigger, but never beyond `maxWidth`. In a window 400
  // wide, a trigger 100 wide at left 300 gets a list of 168, moved left to 222.
  const listWidth = Math.min(Math.max(width, 168), maxWidth);
  const maxHeight = (isAbove ? spaceAbove : spaceBelow) - TRIGGER_GAP;
  listbox.dataset.placement = isAbove ? "top" : "bottom";
  Object.assign(listbox.style, {
    width: `${listWidth}px`,
    maxWidth: `${maxWidth}px`,
    maxHeight: `${Math.min(Math.max(maxHeight, 120), 300)}px`,
    left: `${Math.max(Math.min(left, window.innerWidth - WINDOW_MARGIN - listWidth), WINDOW_MARGIN)}px`,
    top: isAbove ? "auto" : `${bottom + TRIGGER_GAP}px`,
    bottom: isAbove ? `${window.innerHeight - top + TRIGGER_GAP}px` : "auto",
  });
}

interface Listeners extends Pick<ListOptions, "wrapper" | "listbox" | "choose" | "close"> {
  place(): void;
  highlight(index: number, options: { scroll: boolean }): void;
}

function listen({ wrapper, listbox, place, close, highlight, choose }: Listeners): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  // The event may start on the label or check inside an item, so the item around it is looked up;
  // outside of items this gives -1.
  const indexAt = ({ target }: Event) =>
    Number((target as Element).closest<HTMLElement>("[data-dropdown-option-index]")?.dataset.dropdownOptionIndex ?? -1);
  listbox.addEventListener("pointermove", (event) => highlight(indexAt(event), { scroll: false }), { signal });
  listbox.addEventListener("mousedown", (event) => event.preventDefault(), { signal }); // the focus stays on the trigger
  listbox.addEventListener("click", (event) => indexAt(event) >= 0 && choose(indexAt(event)), { signal });
  const stopWatching = watchTurnAway([wrapper, listbox], close);
  window.addEventListener("resize", place, { signal });
  // Scroll events of inner containers don't bubble, so capture is needed to follow the trigger
  // when one of them scrolls.
  window.addEventListener("scroll", place, { capture: true, signal });
  // A redraw that takes the dropdown away must not leave its list behind: a choice made there would reach nobody.
  const observer = new MutationObserver(() => !wrapper.isConnected && close());
  // The wrapper may go along with any ancestor, hence the whole subtree is watched.
  observer.observe(document.body, { childList: true, subtree: true });
  return () => {
    listeners.abort();
    stopWatching();
    observer.disconnect();
  };
}
