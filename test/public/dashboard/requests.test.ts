import assert from "node:assert/strict";
import { once } from "node:events";
import http from "node:http";
import type { AddressInfo } from "node:net";
import test, { type TestContext } from "node:test";
import { joinNeighbours, type Neighbours } from "../../../public/dashboard/neighbours.ts";
import { type DashboardApiError, requestDashboardJson } from "../../../public/dashboard/requests.ts";
import { createClient } from "../../../public/requests.ts";

const gate = { mode: "recovery", primaryState: "config_invalid", gateVersion: 7 };
const json = "application/json; charset=utf-8";

const failures: { what: string; status: number; type: string; body: string; error: Partial<DashboardApiError> }[] = [
  {
    what: "the gate's filter",
    status: 503,
    type: json,
    body: JSON.stringify({
      ok: false,
      error: { code: "RECOVERY_GATE_BLOCKED", message: "Закрыто", ...gate, retryable: false },
    }),
    error: { message: "Закрыто", code: "RECOVERY_GATE_BLOCKED", status: 503, ...gate, retryable: false },
  },
  {
    what: "the gate, asked by a service",
    status: 503,
    type: json,
    body: JSON.stringify({ error: "Закрыто", code: "RECOVERY_GATE_BLOCKED", details: gate }),
    error: { message: "Закрыто", code: "RECOVERY_GATE_BLOCKED", ...gate, retryable: null, details: gate },
  },
  {
    what: "an empty answer",
    status: 500,
    type: json,
    body: "",
    error: { message: "Не удалось", code: "DASHBOARD_API_REQUEST_FAILED", status: 500, details: null },
  },
  { what: "plain text", status: 404, type: "text/plain", body: " Нет такого \n", error: { message: "Нет такого" } },
  { what: "a page", status: 413, type: "text/html", body: "<pre>Too large</pre>", error: { message: "Не удалось" } },
  {
    what: "a page instead of data",
    status: 200,
    type: "text/html",
    body: "<p>",
    error: { code: "DASHBOARD_API_RESPONSE_INVALID", status: 200 },
  },
];

for (const { what, status, type, body, error } of failures) {
  test(`a failed request says the same in one form: ${what}`, async (context) => {
    const reported: unknown[] = [];
    joinNeighbours({ client: createClient({ reportRefusal: (error) => reported.push(error) }) } as Neighbours);
    const url = await answerWith(context, status, type, body);
    const failure: unknown = await requestDashboardJson(url, {}, "Не удалось").catch((reason) => reason);
    assert.deepEqual(pick(failure, Object.keys(error)), error);
    assert.deepEqual(reported, status === 200 ? [] : [failure]);
  });
}

test("a server that is gone is told apart from one that refuses", async (context) => {
  const url = await answerWith(context, 200, json, "{}");
  assert.deepEqual(await requestDashboardJson(url), { body: {}, etag: null });
  const error = { code: "DASHBOARD_API_NETWORK_ERROR", status: 0, message: /Quillet не отвечает/ };
  await assert.rejects(requestDashboardJson("http://127.0.0.1:1/", {}, "Не удалось"), error);
});

async function answerWith(context: TestContext, status: number, type: string, body: string): Promise<string> {
  const server = http.createServer((_, response) => response.writeHead(status, { "Content-Type": type }).end(body));
  context.after(() => server.close());
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

function pick(value: unknown, names: string[]): object {
  return Object.fromEntries(names.map((name) => [name, (value as Record<string, unknown>)[name]]));
}
