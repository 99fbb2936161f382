/** Tells the other windows that something may have been saved. */
export const otherWindows = new BroadcastChannel("tamselQuillet.saved");
