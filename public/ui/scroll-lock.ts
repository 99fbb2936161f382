let locks = 0;

/** Keeps the page from scrolling. Returns what ends it. */
export function lockScrolling(): () => void {
  const root = document.documentElement;
  root.classList.add("is-scroll-locked");
  locks += 1;
  let isLocked = true;
  return () => {
    if (!isLocked) return;
    isLocked = false;
    locks -= 1;
    if (locks === 0) root.classList.remove("is-scroll-locked");
  };
}
