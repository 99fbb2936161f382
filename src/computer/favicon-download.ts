import http from "node:http";
import https from "node:https";
import { isIP } from "node:net";
import buildSettings from "../../model/build-settings.json" with { type: "json" };
import { isSimpleSvg } from "./svg-icon.ts";

const MAX_ICON_BYTES = 1024 * 1024;
const REQUEST_TIMEOUT_MS = 7000;
const MAX_REDIRECTS = 3;
export const USER_AGENT = "Tamsel Quillet favicon cache";

export type FaviconSource = "direct" | "base-direct" | "google" | "base-google";

export interface DownloadedIcon {
  image: Buffer;
  contentType: string;
}

/** Tries the site itself, its base domain and the public lookup service, and takes the first icon; null without one. */
export async function downloadFavicon(url: URL): Promise<(DownloadedIcon & { source: FaviconSource }) | null> {
  for (const { source, address } of getFaviconCandidates(url)) {
    try {
      return { ...(await requestBuffer(address)), source };
    } catch {
      // The next candidate may have one.
    }
  }
  return null;
}

export function getFaviconCandidates(url: URL): { source: FaviconSource; address: string }[] {
  const host = url.hostname.toLowerCase();
  const base = getBaseDomain(host);
  const lookup = (domain: string) =>
    `https://${buildSettings.faviconServiceHost}/s2/favicons?domain=${encodeURIComponent(domain)}&sz=64`;
  const candidates: { source: FaviconSource; address: string }[] = [
    { source: "direct", address: `${url.origin}/favicon.ico` },
    { source: "base-direct", address: `${url.protocol}//${base}/favicon.ico` },
    { source: "google", address: lookup(host) },
    { source: "base-google", address: lookup(base) },
  ];
  return base === host ? candidates.filter(({ source }) => !source.startsWith("base-")) : candidates;
}

/** The last two labels of the host. An IP address is its own base: its last two numbers would be a stranger's. */
function getBaseDomain(host: string): string {
  if (host.startsWith("[") || isIP(host)) return host;
  return host.split(".").filter(Boolean).slice(-2).join(".") || host;
}

/** Downloads one icon. Its redirects share the deadline, and so does a site that answers byte by byte. */
export function requestBuffer(
  address: string,
  deadline = AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  redirectsLeft = MAX_REDIRECTS,
): Promise<DownloadedIcon> {
  return new Promise((resolve, reject) => {
    if (!URL.canParse(address)) throw new Error("Некорректный URL favicon");
    const url = new URL(address);
    if (url.protocol !== "http:" && url.protocol !== "https:") throw new Error("Неподдерживаемый протокол favicon");
    const client = url.protocol === "https:" ? https : http;
    const headers = { "User-Agent": USER_AGENT, Accept: "image/*,*/*;q=0.8" };
    const request = client.get(url, { headers, signal: deadline }, (response) => {
      const status = response.statusCode ?? 0;
      const { location } = response.headers;
      if (status >= 300 && status < 400 && location && redirectsLeft > 0) {
        request.destroy();
        const next = URL.canParse(location, url) ? new URL(location, url).href : "";
        resolve(requestBuffer(next, deadline, redirectsLeft - 1));
        return;
      }
      if (status < 200 || status >= 300) {
        fail(`Favicon вернул статус ${status}`);
        return;
      }
      const chunks: Buffer[] = [];
      let size = 0;
      response.on("error", reject);
      response.on("data", (chunk: Buffer) => {
        size += chunk.length;
        chunks.push(chunk);
        if (size > MAX_ICON_BYTES) fail("Favicon слишком большой");
      });
      response.on("end", () => {
        const image = Buffer.concat(chunks);
        const contentType = (response.headers["content-type"] ?? "").split(";")[0]?.trim() ?? "";
        if (isIcon(image, contentType)) resolve({ image, contentType: contentType || "image/x-icon" });
        else reject(new Error(`Favicon вернул не изображение: ${contentType || "unknown"}`));
      });
    });
    request.on("error", (error) => reject(deadline.aborted ? new Error("Таймаут загрузки favicon") : error));
    // A site that changes the protocol ends the request without an answer and without an error.
    request.on("close", () => reject(new Error("Favicon не получен")));
    const fail = (message: string) => {
      reject(new Error(message));
      request.destroy();
    };
  });
}

function isIcon(image: Buffer, contentType: string): boolean {
  return image.length > 0 && (isImageType(contentType) || looksLikeImage(image)) && isSafeToDraw(image, contentType);
}

/** Browsers draw a picture as SVG for its type alone. */
export function isSafeToDraw(image: Buffer, contentType: string): boolean {
  return !/svg/i.test(contentType) || isSimpleSvg(image);
}

export function isImageType(contentType: string): boolean {
  return /^image\/|vnd\.microsoft\.icon|x-icon/i.test(contentType);
}

function looksLikeImage(bytes: Buffer): boolean {
  if (bytes.length < 4) return false;
  const start = bytes.toString("latin1", 0, 4);
  if (start === "\x89PNG" || start.startsWith("\xff\xd8") || start.startsWith("GIF") || start === "\0\0\x01\0")
    return true;
  return /^\s*<(?:svg|\?xml)/i.test(bytes.toString("utf8", 0, 16));
}
