import { once } from "node:events";
import http from "node:http";
import type { AddressInfo } from "node:net";
import type { TestContext } from "node:test";

export interface Call {
  method?: string;
  /** Sent exactly as given. */
  path: string;
  headers?: http.OutgoingHttpHeaders;
  body?: string;
  /** Leaves the request without its end, as a caller does that is still sending. */
  unfinished?: boolean;
}

export interface Answer {
  status: number;
  headers: http.IncomingHttpHeaders;
  text: string;
}

/** Serves an application on a free port until the test ends, and sends requests that no browser would. */
export async function serve(context: TestContext, app: http.RequestListener) {
  const server = http.createServer(app).listen(0, "127.0.0.1");
  await once(server, "listening");
  context.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  return { port, send: (call: Call) => send(port, call) };
}

export function send(port: number, { method = "GET", path, headers, body, unfinished }: Call): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const request = http.request({ port, host: "127.0.0.1", method, path, headers, agent: false }, (response) => {
      let text = "";
      response.setEncoding("utf8").on("data", (part) => {
        text += part;
      });
      response.once("end", () => {
        request.destroy();
        resolve({ status: response.statusCode ?? 0, headers: response.headers, text });
      });
    });
    request.once("error", reject);
    if (body) request.write(body);
    if (!unfinished) request.end();
  });
}
