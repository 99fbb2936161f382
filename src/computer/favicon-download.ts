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
export async function requestBuffer(
  address: string,
  deadline = AbortSignal.timeout(REQUEST_TIMEOUT_MS),
): Promise<DownloadedIcon> {
  try {
    const response = await request(address, deadline, MAX_REDIRECTS);
    const image = await readImage(response);
    const contentType = (response.headers.get("content-type") ?? "").split(";")[0]?.trim() ?? "";
    if (isIcon(image, contentType)) return { image, contentType: contentType || "image/x-icon" };
    throw new Error(`Favicon вернул не изображение: ${contentType || "unknown"}`);
  } catch (error) {
    throw deadline.aborted ? new Error("Таймаут загрузки favicon") : error;
  }
}

async function request(address: string, deadline: AbortSignal, redirectsLeft: number): Promise<Response> {
  if (!URL.canParse(address)) throw new Error("Некорректный URL favicon");
  if (!/^https?:/i.test(address)) throw new Error("Неподдерживаемый протокол favicon");
  const headers = { "User-Agent": USER_AGENT, Accept: "image/*,*/*;q=0.8" };
  const response = await fetch(address, { headers, redirect: "manual", signal: deadline });
  if (response.ok) return response;
  await response.body?.cancel();
  const location = response.headers.get("location");
  if (response.status < 300 || response.status >= 400 || !location || redirectsLeft === 0) {
    throw new Error(`Favicon вернул статус ${response.status}`);
  }
  const next = URL.canParse(location, address) ? new URL(location, address).href : "";
  return request(next, deadline, redirectsLeft - 1);
}

async function readImage({ body }: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > MAX_ICON_BYTES) throw new Error("Favicon слишком большой");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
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
