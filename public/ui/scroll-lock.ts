let locks = 0;

/** Keeps the page from scrolling, and its content from moving into the place of the scroll bar. Returns what ends it. */
export function lockScrolling(): () => void {
  const root = document.documentElement;
  if (locks === 0) {
    root.classList.toggle("keeps-scrollbar-place", window.innerWidth > root.clientWidth);
    root.classList.add("is-scroll-locked");
  }
  locks += 1;
  let isLocked = true;
  return () => {
    if (!isLocked) return;
    isLocked = false;
    locks -= 1;
    if (locks === 0) root.classList.remove("is-scroll-locked", "keeps-scrollbar-place");
  };
}
