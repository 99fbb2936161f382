import type { TaskStoreState } from "./store/store.ts";

/** What ends sooner is never shown as waiting. */
const WAIT_MS = 300;

/**
 * Gives what tells, asked at every state, whether a load or a save takes so long that the user should see it. `onLong` is
 * called when one begins to.
 */
export function watchLongWait(onLong: () => void): (state: TaskStoreState) => boolean {
  let timer = 0;
  let isLong = false;
  return ({ mutation, phase }) => {
    const isUnderWay = mutation.pending || phase === "loading";
    if (isUnderWay && timer !== 0) return isLong;
    clearTimeout(timer);
    isLong = false;
    timer = isUnderWay ? window.setTimeout(showWaiting, WAIT_MS) : 0;
    return false;
  };

  function showWaiting(): void {
    isLong = true;
    onLong();
  }
}
