// Makes dist/, which runs without node_modules:
//
//   server.js               the local server
//   desktop/start-….js      the desktop process on each of its runtimes
//   public/                 the page
//
// The files lie there as the sources do. So the server tells from `import.meta.url` whether it runs alone, and the
// application folder is the nearest one upwards with a package.json, from the sources as from dist/.
import fs from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { areInstalled } from "./dependencies.mjs";

if (!areInstalled) process.exit(1);
const { build, stop } = await import("esbuild");

const root = fileURLToPath(new URL("..", import.meta.url));
const dist = path.join(root, "dist");

/** @satisfies {import("esbuild").BuildOptions} */
const shared = {
  absWorkingDir: root,
  outbase: ".",
  outdir: "dist",
  bundle: true,
  write: false,
  logLevel: "warning",
};

/** @satisfies {import("esbuild").BuildOptions} */
const pageScript = { ...shared, minify: true, charset: "utf8", sourcemap: "linked" };

const bundles = await Promise.all([
  build({
    ...shared,
    entryPoints: ["server.ts", "desktop/start-plain.ts", "desktop/start-electron.ts", "desktop/second-start.ts"],
    platform: "node",
    target: "node20",
    format: "esm",
    external: ["electron"],
    plugins: [{ name: "server-apart", setup: keepServerApart }],
    // Bundled CommonJS packages load Node's own modules through `require`, which ES modules lack.
    banner: {
      js: 'import { createRequire as requireFrom } from "node:module"; const require = requireFrom(import.meta.url);',
    },
  }),
  build({
    ...pageScript,
    entryPoints: ["public/main.ts", "public/styles.css"],
    format: "esm",
    splitting: true,
    chunkNames: "public/[name]-[hash]",
    loader: { ".woff2": "file" },
    assetNames: "public/fonts/[name]",
    plugins: [{ name: "emoji-font", setup: renameEmojiFont }],
  }),
  // The head runs this one before the first paint, so it is no module.
  build({ ...pageScript, entryPoints: ["public/theme.ts"], format: "iife" }),
]).catch(() => process.exit(1)); // esbuild has said what is wrong
await stop();

const files = new Map(bundles.flatMap(({ outputFiles }) => outputFiles.map(({ path, contents }) => [path, contents])));
for (const file of filesIn(path.join(root, "public"))) {
  if (!/\.(ts|css)$/.test(file)) files.set(path.join(dist, path.relative(root, file)), fs.readFileSync(file));
}
replaceFiles(dist, files);

/**
 * The desktop process loads the server once its data folder is set, and from a file of its own.
 * @param {import("esbuild").PluginBuild} build
 */
function keepServerApart(build) {
  build.onResolve({ filter: /^\.\.\/server\.ts$/ }, () => ({ path: "../server.js", external: true }));
}

/**
 * The emoji come under a name of their own, or they would hide the system's font of the same name.
 * @param {import("esbuild").PluginBuild} build
 */
function renameEmojiFont(build) {
  build.onLoad({ filter: /noto-color-emoji.index\.css$/ }, ({ path }) => ({
    contents: fs.readFileSync(path, "utf8").replaceAll("'Noto Color Emoji'", "'Shipped Emoji'"),
    loader: "css",
  }));
}

/**
 * Touches only what changed, because the program may be running from this folder.
 * @param {string} folder
 * @param {Map<string, Uint8Array>} files
 */
function replaceFiles(folder, files) {
  for (const [file, contents] of files) {
    if (fs.existsSync(file) && fs.readFileSync(file).equals(contents)) continue;
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, contents);
  }
  for (const file of filesIn(folder)) {
    if (!files.has(file)) fs.rmSync(file, { force: true });
  }
}

/** @param {string} folder */
function filesIn(folder) {
  return fs
    .readdirSync(folder, { recursive: true, encoding: "utf8" })
    .map((name) => path.join(folder, name))
    .filter((file) => fs.statSync(file, { throwIfNoEntry: false })?.isFile());
}
