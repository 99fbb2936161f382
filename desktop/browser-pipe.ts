import type { ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import type { WindowEvents } from "./runtime.ts";

/** A browser that is still starting answers within this time; one that is forbidden to listen never does. */
const PATIENCE_MS = 10_000;

export interface BrowserPipe {
  /** Shows and focuses the window. False when it is gone, or the browser doesn't listen. */
  bringUp(): Promise<boolean>;
  /** Completes when the page has closed, which may ask its user first. False when the browser doesn't listen. */
  closePage(): Promise<boolean>;
  isConnected(): boolean;
}

interface Message {
  id?: number;
  result?: unknown;
  method?: string;
  params?: unknown;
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

/**
 * Keeps a browser that was started with `--remote-debugging-pipe` to one window and its page: any other address is handed
 * over before the browser has sent anything to it, and the window opened for it closes again.
 */
export function keepToPage(
  browser: ChildProcess,
  { navigating, openingWindow }: Pick<WindowEvents, "navigating" | "openingWindow">,
): BrowserPipe {
  const input = browser.stdio[3] as Writable;
  const output = browser.stdio[4] as Readable;
  const answers = new Map<number, (result: unknown) => void>();
  let lastId = 0;
  let received = "";
  let connected = false;
  let page: string | undefined;
  let noticeWindow = () => {};
  let noticeClosing = () => {};
  const hasWindow = new Promise<void>((resolve) => {
    noticeWindow = resolve;
  });

  // A browser that has ended, or handed its page to a running one, leaves a broken pipe. Its exit says enough.
  for (const stream of [input, output]) stream.on("error", () => {});
  output.setEncoding("utf8").on("data", (text: string) => {
    const messages = (received + text).split("\0");
    received = messages.pop() ?? "";
    for (const message of messages) receive(JSON.parse(message));
  });
  void call("Target.setDiscoverTargets", { discover: true });
  void call("Fetch.enable", { patterns: [{ resourceType: "Document" }] }).then(() => {
    connected = true;
  });
  return { bringUp, closePage, isConnected: () => connected };

  async function bringUp(): Promise<boolean> {
    await Promise.race([hasWindow, pause(PATIENCE_MS, undefined, { ref: false })]);
    if (page && (await call("Target.activateTarget", { targetId: page }))) return true;
    page = undefined;
    return false;
  }

  async function closePage(): Promise<boolean> {
    // Where the question would stand unseen behind other windows, nobody could answer it.
    if (!connected || !(await bringUp())) return false;
    const closed = new Promise<void>((resolve) => {
      noticeClosing = resolve;
    });
    const session = (await call("Target.attachToTarget", { targetId: page, flatten: true })) as { sessionId: string };
    void call("Page.close", {}, session.sessionId);
    await closed;
    return true;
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

  /** The result; undefined when the browser refuses. */
  function call(method: string, params: object = {}, sessionId?: string): Promise<unknown> {
    lastId += 1;
    input.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
    return new Promise((resolve) => answers.set(lastId, resolve));
  }

  function receive({ id, result, method, params }: Message): void {
    if (method === "Fetch.requestPaused") decide(params as PausedRequest);
    if (method === "Target.targetCreated") noticePage((params as { targetInfo: Target }).targetInfo);
    if (method === "Target.targetDestroyed" && (params as Target).targetId === page) noticeClosing();
    if (id === undefined) return;
    answers.get(id)?.(result);
    answers.delete(id);
  }

  /** The window is the first to open. */
  function noticePage({ targetId, type }: Target): void {
    if (type !== "page") return;
    page ??= targetId;
    noticeWindow();
  }
}
