import type { ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";

/** Completes with the result, or with nothing when the browser refuses or ends. One that doesn't listen never answers. */
export type BrowserCall = (method: string, params?: object, sessionId?: string) => Promise<unknown>;

interface Message {
  /** Of the call that this answers. */
  id?: number;
  result?: unknown;
  method?: string;
  params?: unknown;
}

/** Speaks with a browser that was started with `--remote-debugging-pipe`, over its file descriptors 3 and 4. */
export function openBrowserPipe(browser: ChildProcess, hear: (event: string, params: unknown) => void): BrowserCall {
  const input = browser.stdio[3] as Writable;
  const output = browser.stdio[4] as Readable;
  const answers = new Map<number, (result: unknown) => void>();
  let lastId = 0;
  let received = "";

  for (const stream of [input, output]) stream.on("error", () => {}); // its end says enough
  output.once("close", () => {
    for (const answer of answers.values()) answer(undefined);
  });
  output.setEncoding("utf8").on("data", (text: string) => {
    const messages = (received + text).split("\0");
    received = messages.pop() ?? "";
    for (const message of messages) receive(JSON.parse(message));
  });
  return async (method, params = {}, sessionId) => {
    if (output.destroyed) return undefined;
    lastId += 1;
    input.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
    return new Promise((resolve) => answers.set(lastId, resolve));
  };

  function receive({ id, result, method, params }: Message): void {
    if (method) hear(method, params);
    if (id === undefined) return;
    answers.get(id)?.(result);
    answers.delete(id);
  }
}
