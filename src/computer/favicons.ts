import { createHash } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { Router } from "express";
import { getWebAddress } from "../../model/link-text.ts";
import { writeTextAtomic } from "../storage/atomic-json.ts";
import { DATA_FOLDER } from "../storage/paths.ts";
import { downloadFavicon, type FaviconSource, isImageType, isSafeToDraw, USER_AGENT } from "./favicon-download.ts";
import { createIconCache, fileNamePart, sendIcon } from "./icon-cache.ts";

export const CACHE_DIR = path.join(DATA_FOLDER, "favicons");

interface FaviconEntry {
  file: string;
  contentType: string;
  updatedAt: string;
  source: FaviconSource;
}

export interface CachedFavicon {
  host: string;
  filePath: string;
  contentType: string;
  cached: boolean;
}

const cache = createIconCache<FaviconEntry>(CACHE_DIR);
/** One host is fetched once, however many ask for it meanwhile. */
const downloads = new Map<string, Promise<CachedFavicon | null>>();

export const faviconRouter = Router();

faviconRouter.get("/", async (request, response) => {
  try {
    // A site can redirect the download of its icon to this very address, which would then ask a site again, and so on.
    const isDownload = request.get("user-agent") === USER_AGENT;
    const icon = isDownload ? null : await getCachedFavicon(request.query.url);
    if (icon) sendIcon(response, icon.filePath, icon.contentType);
    else response.status(404).json({ error: "Favicon не найден" });
  } catch (error) {
    console.error("Не удалось получить favicon:", error);
    response.status(500).json({ error: "Не удалось получить favicon" });
  }
});

faviconRouter.post("/refresh", async (request, response) => {
  try {
    response.json({ status: "ok", ...(await refreshFaviconCache(request.body?.urls)) });
  } catch (error) {
    console.error("Не удалось обновить favicon cache:", error);
    response.status(500).json({ error: "Не удалось обновить favicon cache" });
  }
});

/** The site's icon from the cache, or else from the web; null when the address has none. */
async function getCachedFavicon(value: unknown, { forceRefresh = false } = {}): Promise<CachedFavicon | null> {
  const url = getWebAddress(value);
  if (!url) return null;
  const host = url.hostname.toLowerCase();
  const entry = cache.find(host);
  if (entry && !forceRefresh) {
    const { contentType = "image/x-icon" } = entry;
    const filePath = cache.fileFor(entry.file);
    const isUsable = isImageType(contentType) && fs.existsSync(filePath);
    // The entry may be older than the check of what is stored, or come with a folder from elsewhere.
    if (isUsable && isSafeToDraw(fs.readFileSync(filePath), contentType)) {
      return { host, filePath, contentType, cached: true };
    }
    cache.replace(host, null);
  }
  let download = downloads.get(host);
  if (!download) {
    download = storeFavicon(host, url).finally(() => downloads.delete(host));
    downloads.set(host, download);
  }
  return download;
}

export async function refreshFaviconCache(urlValues: unknown) {
  const addresses = new Map<string, string>();
  for (const value of Array.isArray(urlValues) ? urlValues : []) {
    const url = typeof value === "string" ? getWebAddress(value) : null;
    if (url) addresses.set(url.hostname.toLowerCase(), url.href);
  }
  const failures: string[] = [];
  for (const address of addresses.values()) {
    const icon = await getCachedFavicon(address, { forceRefresh: true }).catch(() => null);
    if (!icon) failures.push(address);
  }
  return {
    requested: addresses.size,
    refreshed: addresses.size - failures.length,
    failed: failures.length,
    failures,
  };
}

async function storeFavicon(host: string, url: URL): Promise<CachedFavicon | null> {
  const icon = await downloadFavicon(url);
  if (!icon) return null;
  const file = getCachedFileName(host, icon.contentType);
  const filePath = cache.fileFor(file);
  writeTextAtomic(filePath, icon.image, { lasting: false });
  const { contentType, source } = icon;
  cache.replace(host, { file, contentType, updatedAt: new Date().toISOString(), source });
  return { host, filePath, contentType, cached: false };
}

function getCachedFileName(host: string, contentType: string): string {
  const name = fileNamePart(host.replace(/^www\./, ""), 52) || "site";
  return `${name}-${createHash("sha1").update(host).digest("hex").slice(0, 12)}${getExtension(contentType)}`;
}

function getExtension(contentType: string): string {
  const type = contentType.toLowerCase();
  const known = ["svg", "png", "jpeg", "jpg", "webp", "gif"].find((name) => type.includes(name));
  return known ? `.${known.replace("jpeg", "jpg")}` : ".ico";
}
