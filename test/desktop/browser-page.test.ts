import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import http, { type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { type BrowserPage, keepToPage } from "../../desktop/browser-page.ts";
import { findBrowser } from "../../desktop/installed-browser.ts";

const skip = process.platform === "win32" && "ends the browser's whole process group";

async function serve(context: TestContext, answer: RequestListener): Promise<string> {
  const server = http.createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  context.after(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

function startBrowser(context: TestContext, address: string): ChildProcess {
  const profile = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-window-"));
  const options = ["--headless", "--no-sandbox", "--disable-popup-blocking", "--remote-debugging-pipe"];
  const browser = spawn(
    findBrowser() ?? assert.fail("no browser"),
    [...options, `--user-data-dir=${profile}`, `--app=${address}`],
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], detached: true },
  );
  context.after(async () => {
    // With its group, or its other processes would go on writing.
    process.kill(-(browser.pid ?? 0), "SIGKILL");
    await once(browser, "exit");
    fs.rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  return browser;
}

test("however the page opens an address, the browser sends nothing there and keeps to its window", {
  skip,
}, async (context) => {
  const sent: string[] = [];
  const outside = await serve(context, ({ url = "" }, response) => {
    sent.push(url);
    response.end();
  });
  let browserPage: BrowserPage | undefined;
  const own = await serve(context, async (_request, response) => {
    while (!browserPage?.isConnected()) await pause(10);
    response.setHeader("Content-Type", "text/html").end(`
      <a href="${outside}/link#part" target="_blank" rel="noopener noreferrer"></a>
      <form action="${outside}/form" target="_blank"></form>
      <script type="module">
        const link = document.querySelector("a");
        link.click();
        link.dispatchEvent(new MouseEvent("click", { ctrlKey: true }));
        open("${outside}/opened", "_blank", "noopener");
        document.querySelector("form").submit();
        const second = open("/second", "_blank");
        while (!second.closed) await new Promise((resolve) => setTimeout(resolve, 10));
        location.href = "${outside}/left";
      </script>`);
  });
  const opened: string[] = [];
  await new Promise<void>((left) => {
    browserPage = keepToPage(startBrowser(context, own), {
      navigating(address) {
        if (address.startsWith(own)) return true;
        assert.equal(address, `${outside}/left`);
        left();
        return false;
      },
      openingWindow: (address) => opened.push(address),
    });
  });
  const expected = ["/link#part", "/link#part", "/opened", "/form?"].map((address) => outside + address);
  assert.deepEqual(opened.sort(), [...expected, `${own}/second`].sort());
  assert.equal(await browserPage?.bringUp(), true, "the page is still there");
  assert.equal(await browserPage?.close(), true);
  assert.equal(await browserPage?.bringUp(), false);
  assert.deepEqual(sent, []);
});
