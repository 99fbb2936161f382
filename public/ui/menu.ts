import { openKeyLayer } from "./key-layers.ts";
import { watchTurnAway } from "./turn-away.ts";

/**
 * Lets a disclosure whose content is a list of buttons work as a menu: arrow keys walk through it, Escape leads back to
 * its summary, and it closes as soon as the user turns to something else.
 */
export function turnIntoMenu(details: HTMLDetailsElement): void {
  let stopWatching = () => {};
  // A "toggle" event comes so late that the first key after the opening would miss it.
  const watcher = new MutationObserver(() => {
    stopWatching();
    if (details.open) stopWatching = watchOpenMenu(details);
  });
  watcher.observe(details, { attributeFilter: ["open"] });
}

function watchOpenMenu(details: HTMLDetailsElement): () => void {
  const stopWatching = watchTurnAway([details], () => {
    details.open = false;
  });
  const closeKeyLayer = openKeyLayer((event) => details.contains(document.activeElement) && handleKey(event, details));
  return () => {
    stopWatching();
    closeKeyLayer();
  };
}

function handleKey(event: KeyboardEvent, details: HTMLDetailsElement): boolean {
  if (event.key === "Escape") {
    details.open = false;
    details.querySelector("summary")?.focus();
  } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
    const options = [...details.querySelectorAll<HTMLButtonElement>("button:enabled")];
    const current = options.indexOf(document.activeElement as HTMLButtonElement);
    const next = event.key === "ArrowDown" ? current + 1 : Math.max(current - 1, 0);
    options[Math.min(next, options.length - 1)]?.focus();
  } else {
    return false;
  }
  event.preventDefault();
  return true;
}
