import fs from "node:fs";
import type { TestContext } from "node:test";
import { build } from "esbuild";
import type { BrowserContextOptions } from "playwright-core";
import { openPage } from "./browser.ts";

const PIECES = ["buttons", "confirm-dialog", "dialog", "header-kit", "key-layers", "menu", "modal", "notifications"];

type Pieces = typeof import("../../public/ui/buttons.ts") &
  typeof import("../../public/ui/confirm-dialog.ts") &
  typeof import("../../public/ui/dialog.ts") &
  typeof import("../../public/ui/header-kit.ts") &
  typeof import("../../public/ui/key-layers.ts") &
  typeof import("../../public/ui/menu.ts") &
  typeof import("../../public/ui/modal.ts") &
  typeof import("../../public/ui/notifications.ts");

declare global {
  /** The pieces of `public/ui`, inside the page. */
  var ui: Pieces;
}

/** Opens the page's markup with its styles and pieces alone: nothing starts, no server is asked. */
export async function openPieces(test: TestContext, options: BrowserContextOptions = {}) {
  const [script, styles] = await Promise.all([
    bundle(PIECES.map((name) => `export * from "./public/ui/${name}.ts";`).join("\n"), "ts"),
    bundle('@import "./public/styles.css";', "css"),
  ]);
  const opened = await openPage(test, "about:blank", options);
  const markup = fs.readFileSync("public/index.html", "utf8").replace(/<(script|link) .*>/g, "");
  await opened.page.setContent(markup);
  await opened.page.addStyleTag({ content: styles });
  await opened.page.addScriptTag({ content: script });
  return opened;
}

async function bundle(contents: string, loader: "ts" | "css"): Promise<string> {
  const { outputFiles } = await build({
    stdin: { contents, loader, resolveDir: process.cwd() },
    bundle: true,
    write: false,
    globalName: "ui",
    external: ["*.woff2"],
  });
  return outputFiles[0]?.text ?? "";
}
