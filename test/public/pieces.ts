import fs from "node:fs";
import type { TestContext } from "node:test";
import { build } from "esbuild";
import type { BrowserContextOptions } from "playwright-core";
import { openPage } from "./browser.ts";

declare global {
  /** The pieces of `public/ui`, inside the page. */
  var ui: typeof import("./pieces-in-page.ts");
}

/** Opens the page's markup with its styles and pieces alone: nothing starts, no server is asked. */
export async function openPieces(test: TestContext, options: BrowserContextOptions = {}) {
  const [script, styles] = await Promise.all([bundle("test/public/pieces-in-page.ts"), bundle("public/styles.css")]);
  const opened = await openPage(test, "about:blank", options);
  const markup = fs.readFileSync("public/index.html", "utf8").replace(/<(script|link) .*>/g, "");
  await opened.page.setContent(markup);
  await opened.page.evaluate(() => document.getElementById("runtimeScreen")?.remove()); // covers all until the start is over
  await opened.page.addStyleTag({ content: styles });
  await opened.page.addScriptTag({ content: script });
  return opened;
}

async function bundle(file: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [file],
    bundle: true,
    write: false,
    globalName: "ui",
    loader: { ".woff2": "empty" },
  });
  return outputFiles[0]?.text ?? "";
}
