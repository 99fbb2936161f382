import type { ChildProcess } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { openBrowserPipe } from "./browser-pipe.ts";
import type { WindowEvents } from "./runtime.ts";

/** A browser that is still starting answers within this time; one that is forbidden to listen never does. */
const PATIENCE_MS = 10_000;

export interface BrowserPage {
  /** Shows and focuses the window. False when it is gone, or the browser doesn't listen. */
  bringUp(): Promise<boolean>;
  /** Completes when the page has closed or can't be reached. False when its user keeps it for something unsaved. */
  close(): Promise<boolean>;
  /** Whether the browser has listened. */
  isConnected(): boolean;
}

interface Target {
  targetId: string;
  type: string;
}

/** A document that the browser is about to fetch. The frame of a whole page is named like its target. */
interface PausedRequest {
  requestId: string;
  frameId: string;
  request: { url: string; urlFragment?: string };
}

/** Runs in the page. A window that opened only to be closed again would flash, so links say where they lead. */
const OPEN_OUTSIDE = `{
  const findOutside = (address) => {
    const { origin, protocol, href } = new URL(address, location);
    return /^https?:$/.test(protocol) && origin !== location.origin ? href : null;
  };
  const openWindow = window.open;
  window.open = (address, ...rest) => {
    const outside = findOutside(address);
    return outside ? openOutside(outside) ?? null : openWindow(address, ...rest);
  };
  const follow = (event) => {
    const link = event.button < 2 && !event.defaultPrevented && event.target.closest?.("a[href]");
    const outside = link && !link.isContentEditable && findOutside(link.href);
    if (!outside) return;
    event.preventDefault();
    openOutside(outside);
  };
  addEventListener("click", follow);
  addEventListener("auxclick", follow);
}`;

/**
 * Keeps a browser that was started with `--remote-debugging-pipe` to one window and its page: any other address is handed
 * over before the browser has sent anything to it, and the window opened for it closes again.
 */
export function keepToPage(
  browser: ChildProcess,
  { navigating, openingWindow }: Pick<WindowEvents, "navigating" | "openingWindow">,
): BrowserPage {
  const call = openBrowserPipe(browser, hear);
  let connected = false;
  let page: string | undefined;
  let session: Promise<unknown> | undefined;
  let noticeWindow = () => {};
  let endClosing = (_hasClosed: boolean) => {};
  const hasWindow = new Promise<void>((resolve) => {
    noticeWindow = resolve;
  });

  void call("Target.setDiscoverTargets", { discover: true });
  void call("Fetch.enable", { patterns: [{ resourceType: "Document" }] }).then((answer) => {
    // A browser that has ended answers nothing.
    connected = answer !== undefined;
  });
  return { bringUp, close, isConnected: () => connected };

  async function bringUp(): Promise<boolean> {
    await Promise.race([hasWindow, pause(PATIENCE_MS, undefined, { ref: false })]);
    if (page && (await call("Target.activateTarget", { targetId: page }))) return true;
    page = undefined;
    return false;
  }

  async function close(): Promise<boolean> {
    // Where the question would stand unseen behind other windows, nobody could answer it.
    if (!connected || !(await bringUp())) return true;
    const hasClosed = new Promise<boolean>((resolve) => {
      endClosing = resolve;
    });
    void callPage("Page.close");
    return hasClosed;
  }

  async function spareWindows(): Promise<void> {
    for (const domain of ["Page", "Runtime"]) await callPage(`${domain}.enable`);
    await callPage("Runtime.addBinding", { name: "openOutside" });
    await callPage("Page.addScriptToEvaluateOnNewDocument", { source: OPEN_OUTSIDE, runImmediately: true });
  }

  function decide({ requestId, frameId, request }: PausedRequest): void {
    const address = request.url + (request.urlFragment ?? "");
    if (frameId === page && navigating(address)) {
      void call("Fetch.continueRequest", { requestId });
      return;
    }
    if (frameId !== page) {
      openingWindow(address);
      void call("Target.closeTarget", { targetId: frameId });
    }
    void call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  }

  async function callPage(method: string, params?: object): Promise<unknown> {
    session ??= call("Target.attachToTarget", { targetId: page, flatten: true });
    return call(method, params, ((await session) as { sessionId: string } | undefined)?.sessionId);
  }

  function hear(event: string, params: unknown): void {
    if (event === "Fetch.requestPaused") decide(params as PausedRequest);
    if (event === "Runtime.bindingCalled") openingWindow((params as { payload: string }).payload);
    if (event === "Target.targetCreated") noticeTarget((params as { targetInfo: Target }).targetInfo);
    if (event === "Target.targetDestroyed" && (params as Target).targetId === page) leave();
    // The browser itself asks nothing else.
    if (event === "Page.javascriptDialogClosed" && !(params as { result: boolean }).result) endClosing(false);
  }

  /** On macOS a browser outlives its last window, elsewhere one of its own pages may still be open. */
  function leave(): void {
    endClosing(true);
    void call("Browser.close");
  }

  /** The window is the first to open. */
  function noticeTarget({ targetId, type }: Target): void {
    if (page || type !== "page") return;
    page = targetId;
    session = undefined;
    void spareWindows();
    noticeWindow();
  }
}
