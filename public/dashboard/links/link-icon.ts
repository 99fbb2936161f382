import type { LinkRecord } from "../../../model/dashboard.ts";
import { getExecutablePathFromCommandValue, getWebAddress } from "../../../model/link-text.ts";
import { element } from "../../ui/element.ts";
import { showIcon } from "../../ui/icons.ts";
import { dashboard } from "../state.ts";
import { hasIcon, loadIcon } from "./icon-loader.ts";
import { getCommandAppBadgeText, getFileExtensionBadgeText } from "./link-display.ts";
import { getLinkTypeIcon } from "./link-types.ts";

/** The site's or the program's own icon where there is one, else a sign or a badge for the kind of link. */
export function createLinkIconElement(link: LinkRecord): HTMLElement {
  if (link.type === "file") return createBadge("file", getFileExtensionBadgeText(link.value));
  const favicon = getCachedFaviconUrl(link);
  if (favicon) return createImage(favicon, () => createTypeSign(link.type));
  const appIcon = getCachedAppIconUrl(link);
  if (appIcon) return createImage(appIcon, () => createBadge("app", getCommandAppBadgeText(link.value)));
  return createTypeSign(link.type);
}

export function createTypeSign(type: string): HTMLElement {
  const sign = element("span", { class: "link-button-icon", "aria-hidden": true });
  showIcon(sign, getLinkTypeIcon(type));
  return sign;
}

export function createBadge(kind: "file" | "app", text: string): HTMLElement {
  const title = kind === "file" ? "Тип файла" : null;
  return element("span", { class: `link-button-icon link-button-${kind}-badge`, title }, text);
}

/** Until the image is there, and when there is none, the substitute stands in its place. */
function createImage(address: string, createSubstitute: () => HTMLElement): HTMLElement {
  const isKnown = hasIcon(address);
  if (isKnown) return createImageBox(address);
  const substitute = createSubstitute();
  if (isKnown === undefined) {
    substitute.classList.add("link-button-icon-loading");
    void loadIcon(address).then((isThere) => {
      if (isThere) substitute.replaceWith(createImageBox(address));
      else substitute.classList.remove("link-button-icon-loading");
    });
  }
  return substitute;
}

function createImageBox(address: string): HTMLElement {
  const image = element("img", { src: address, alt: "" });
  return element("span", { class: "link-button-icon link-button-icon-image" }, image);
}

function getCachedFaviconUrl({ type, value }: LinkRecord): string | null {
  const address = type === "url" ? getWebAddress(value) : null;
  if (!address) return null;
  const query = new URLSearchParams({ url: address.href });
  if (dashboard.faviconCacheBust) query.set("v", dashboard.faviconCacheBust);
  return `/api/favicon?${query}`;
}

/** The server looks the link up by its whole value. */
function getCachedAppIconUrl({ type, value }: LinkRecord): string | null {
  if (type !== "command" || !getExecutablePathFromCommandValue(value)) return null;
  return `/api/app-icon?${new URLSearchParams({ value })}`;
}
