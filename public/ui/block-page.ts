import { openKeyLayer } from "./key-layers.ts";
import { lockScrolling } from "./scroll-lock.ts";

/** Leaves nothing of the page to use but one element: no key, click or scroll reaches the rest. Returns what ends it. */
export function blockPageBehind(front: HTMLElement): () => void {
  const focused = document.activeElement as HTMLElement | null;
  const behind = [...document.body.children].filter(
    (element): element is HTMLElement => element instanceof HTMLElement && element !== front && !element.inert,
  );
  for (const element of behind) element.inert = true;
  const unlockScrolling = lockScrolling();
  const closeKeyLayer = openKeyLayer(() => false, { modal: true });
  return () => {
    for (const element of behind) element.inert = false;
    unlockScrolling();
    closeKeyLayer();
    if (document.activeElement === document.body) focused?.focus({ preventScroll: true });
  };
}
