import assert from "node:assert/strict";
import fs from "node:fs";
import http from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { after, before, test } from "node:test";
import express from "express";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-computer-"));
process.env.TAMSEL_QUILLET_DATA_DIR = folder;
const { openRouter } = await import("../../../src/computer/open-link.ts");
const { dialogRouter } = await import("../../../src/computer/path-picker.ts");
const { faviconRouter, refreshFaviconCache } = await import("../../../src/computer/favicons.ts");
const { getFaviconCandidates, requestBuffer } = await import("../../../src/computer/favicon-download.ts");
const { appIconRouter, getCachedAppIcon } = await import("../../../src/computer/app-icons.ts");

const app = express().use(express.json());
app
  .use("/open", openRouter)
  .use("/dialog", dialogRouter)
  .use("/favicon", faviconRouter)
  .use("/app-icon", appIconRouter);
const servers: http.Server[] = [];
let address = "";

async function listen(handler: http.RequestListener): Promise<string> {
  const server = http.createServer(handler).listen(0, "127.0.0.1");
  servers.push(server);
  await new Promise((resolve) => server.once("listening", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

before(async () => {
  address = await listen(app);
});

after(() => {
  for (const server of servers) server.close().closeAllConnections();
  fs.rmSync(folder, { recursive: true, force: true });
});

async function post(route: string, body: object) {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(`${address}${route}`, { method: "POST", headers, body: JSON.stringify(body) });
  return { status: response.status, body: await response.json() };
}

function storeLinks(...links: { type: string; value: string }[]): void {
  const card = (index: number) => ({
    id: `card_${String(index).repeat(32)}`,
    links: index === 1 ? links.map((link) => ({ label: "a", ...link })) : [],
  });
  const config = { workspaces: [{ id: "main", title: "Main", blocks: [card(1), card(2), card(3)] }] };
  fs.writeFileSync(path.join(folder, "config.json"), JSON.stringify(config));
}

test("only what stands in the dashboard opens", async (context) => {
  const marker = path.join(folder, "opened");
  // An answer that waited for its end would tell of a failure.
  const stays = `"${process.execPath}" -e "setTimeout(() => process.exit(1), 60000)"`;
  storeLinks(
    { type: "command", value: `echo 1 > "${marker}"` },
    { type: "command", value: "exit 3" },
    { type: "command", value: stays },
    { type: "file", value: "/no/such/file" },
  );
  const cases: [object, number, string | undefined][] = [
    [{ type: "url", value: "https://a.example" }, 400, "Этот тип ссылки нельзя открыть через локальный сервер."],
    [{ type: "file" }, 400, "Путь или команда не указаны."],
    [{ type: "file", value: '"' }, 400, "Не передан type или value"],
    [{ type: "folder", value: "/no/such/file" }, 400, "Этой ссылки нет в config.json"],
    [{ type: "command", value: `echo 2 > "${marker}"` }, 400, "Этой ссылки нет в config.json"],
    [{ type: "command", value: "exit 3" }, 400, "Не удалось выполнить команду"],
    [{ type: " command ", value: ` echo 1 > "${marker}" ` }, 200, undefined],
  ];
  context.mock.timers.enable({ apis: ["setTimeout"] }); // however long a busy computer takes for a command
  for (const [body, status, error] of cases) {
    const answer = await post("/open", body);
    assert.deepEqual([answer.status, answer.body.error], [status, error], JSON.stringify(body));
  }
  assert.equal(fs.readFileSync(marker, "utf8").trim(), "1");

  context.mock.timers.reset();
  assert.deepEqual(await post("/open", { type: "command", value: stays }), { status: 200, body: { status: "ok" } });
});

test("a command runs as in the user's own terminal, whatever started the program", {
  skip: process.platform === "win32",
}, async (context) => {
  const tool = path.join(folder, "My tools", "tool");
  fs.mkdirSync(path.dirname(tool));
  fs.writeFileSync(tool, '(env; echo "in $(pwd)") > "$0.env"', { mode: 0o755 });
  storeLinks({ type: "command", value: `"${tool}"` });
  const own = process.env;
  context.after(() => {
    process.env = own;
  });
  const PATH = "/p/node_modules/.bin:/n/node-gyp-bin:/usr/bin:/bin";
  process.env = {
    PATH,
    HOME: "/me",
    NPM_CONFIG_REGISTRY: "own",
    npm_lifecycle_event: "start",
    NODE: "node",
    PSModulePath: "C:\\7",
  };
  assert.equal((await post("/open", { type: "command", value: `"${tool}"` })).status, 200);
  const environment = fs.readFileSync(`${tool}.env`, "utf8");
  assert.match(environment, /^PATH=\/usr\/bin:\/bin$/m);
  assert.match(environment, /^HOME=\/me$/m);
  assert.match(environment, /^NPM_CONFIG_REGISTRY=own$/m);
  assert.ok(environment.endsWith(`\nin ${fs.realpathSync(os.homedir())}\n`));
  assert.doesNotMatch(environment, /^(?:npm_|NODE|PSModulePath)/m);
});

test("the path picker takes the three local types", async () => {
  assert.equal((await post("/dialog/select", { type: "url" })).body.code, "UNSUPPORTED_DIALOG_TYPE");
  if (process.platform === "win32") return;
  const { code, error } = (await post("/dialog/select", { type: " folder " })).body;
  assert.equal(code, "DIALOG_SELECT_FAILED");
  assert.match(error, /powershell/);
});

test("a site's icon is fetched once and can't run scripts", async () => {
  let requests = 0;
  const site = await listen((request, response) => {
    requests += 1;
    if (request.url === "/favicon.ico") response.writeHead(302, { Location: "/icon" }).end();
    else response.setHeader("Content-Type", "text/html,x-icon; charset=utf-8").end("<script></script>");
  });
  const ask = () => fetch(`${address}/favicon?url=${encodeURIComponent(`${site}/page`)}&v=1`);
  const answers = [...(await Promise.all([ask(), ask(), ask()])), await ask()];
  for (const answer of answers) {
    assert.equal(answer.headers.get("content-type"), "text/html,x-icon");
    assert.match(answer.headers.get("content-security-policy") ?? "", /^sandbox; default-src 'none'/);
    assert.equal(await answer.text(), "<script></script>");
  }
  assert.equal(requests, 2);
  assert.deepEqual(await refreshFaviconCache([site, `${site}/other`, 5, "ftp://a.example"]), {
    requested: 1,
    refreshed: 1,
    failed: 0,
    failures: [],
  });
  assert.equal(requests, 4);
  assert.equal((await fetch(`${address}/favicon?url=ftp://a.example`)).status, 404);
});

test("a copied cache reaches no file outside, and a site's redirect not this program", async () => {
  let requests = 0;
  const site = await listen((_request, response) => {
    requests += 1;
    if (requests <= 3) response.setHeader("Content-Type", "image/png").end("png");
    else response.writeHead(302, { Location: `${address}/favicon?url=${site}` }).end();
  });
  const config = path.join(folder, "config.json");
  storeLinks();
  const stored = fs.readFileSync(config, "utf8");
  const cache = path.join(folder, "favicons");
  const index = { "127.0.0.1": { file: "../config.json", contentType: "image/png" } };
  fs.writeFileSync(path.join(cache, "index.json"), JSON.stringify(index));
  const ask = async () => (await fetch(`${address}/favicon?url=${site}`)).text();
  assert.equal(await ask(), "png");
  for (const file of fs.readdirSync(cache).map((name) => path.join(cache, name))) {
    fs.rmSync(file);
    fs.linkSync(config, file);
  }
  assert.equal(await ask(), "png");
  assert.equal(fs.readFileSync(config, "utf8"), stored);

  const project = path.join(folder, "project");
  fs.renameSync(cache, project);
  fs.writeFileSync(path.join(project, "index.json"), "my own");
  fs.symlinkSync(project, cache, "junction");
  assert.equal(await ask(), "png");
  assert.equal(fs.readFileSync(path.join(project, "index.json"), "utf8"), "my own");

  await assert.rejects(requestBuffer(site), /404/);
  assert.equal(requests, 4);
});

test("an icon that would keep the download busy is refused", async () => {
  const answers: [answer: string, refusal: RegExp][] = [
    ["200 OK\r\nContent-Length: 9\r\n\r\n<svg>", /Таймаут/],
    ["101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: a\r\n\r\n", /fetch failed/],
    ["200 OK\r\nContent-Type: image/svg+xml\r\nContent-Length: 5\r\n\r\n<set>", /не изображение/],
  ];
  for (const [answer, refusal] of answers) {
    const site = await listen((request) => request.socket.write(`HTTP/1.1 ${answer}`));
    const deadline = AbortSignal.timeout(refusal.source === "Таймаут" ? 100 : 60_000);
    await assert.rejects(requestBuffer(site, deadline), refusal);
  }
});

test("icons are looked for at the site, its base domain and the lookup service", () => {
  const places = (url: string) =>
    getFaviconCandidates(new URL(url)).map(({ source, address }) => `${source} ${new URL(address).host}`);
  assert.deepEqual(places("https://shop.sample.co.uk:8443/a"), [
    "direct shop.sample.co.uk:8443",
    "base-direct co.uk",
    "google www.google.com",
    "base-google www.google.com",
  ]);
  assert.deepEqual(places("http://192.168.1.10/"), ["direct 192.168.1.10", "google www.google.com"]);
});

test("a program's icon is taken out once, and again when the program changes", async () => {
  const program = path.join(folder, "Мой editor.exe");
  fs.writeFileSync(program, "");
  storeLinks({ type: "command", value: `"${program}" a.txt` }, { type: "file", value: program });
  const ask = async (value: string) => (await fetch(`${address}/app-icon?value=${encodeURIComponent(value)}`)).json();
  assert.deepEqual(await ask(" "), { error: "Не передано значение command-ссылки" });
  assert.deepEqual(await ask(program), { error: "Command-ссылка не найдена в config.json" });

  let extracted = 0;
  const getIcon = () =>
    getCachedAppIcon(`"${program}" a.txt`, async (_source, target) => {
      extracted += 1;
      fs.writeFileSync(target, "png");
    });
  const icon = await getIcon();
  assert.equal(icon?.cached, false);
  assert.equal((await getIcon())?.cached, true);
  fs.utimesSync(program, new Date(0), new Date(0));
  const own = path.join(folder, "own.png");
  fs.writeFileSync(own, "my own");
  fs.rmSync(icon.filePath);
  fs.linkSync(own, icon.filePath);
  assert.match((await getIcon())?.filePath ?? "", /editor-[0-9a-f]{12}\.png$/);
  assert.equal(fs.readFileSync(own, "utf8"), "my own");
  assert.equal(extracted, 2);
  assert.equal(await getCachedAppIcon("notepad"), null);
});
