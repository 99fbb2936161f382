import type { LinkRecord } from "../../../model/dashboard.ts";
import { element } from "../../ui/element.ts";
import { showIcon } from "../../ui/icons.ts";
import { hasIcon, loadIcon } from "./icon-loader.ts";
import { findLinkType } from "./link-types.ts";

/** Goes with every site's icon address, so that icons fetched anew are seen. */
export let faviconCacheBust = "";

export function renewSiteIcons(): void {
  faviconCacheBust = String(Date.now());
}

type Target = Pick<LinkRecord, "type" | "value">;

/** The site's or the program's own icon where there is one, else a sign or a badge for the kind of link. */
export function createLinkIconElement(link: Target): HTMLElement {
  const type = findLinkType(link.type);
  if (!type?.picture) return createSubstituteIcon(link);
  const address = type.picture(link.value, faviconCacheBust);
  return address ? createImage(address, () => createSubstituteIcon(link)) : createSign(type.icon);
}

/** What needs no picture to be fetched. */
export function createSubstituteIcon({ type, value }: Target): HTMLElement {
  const { icon = "🔗", badge } = findLinkType(type) ?? {};
  if (!badge) return createSign(icon);
  const title = badge.kind === "file" ? "Тип файла" : null;
  return element("span", { class: `link-button-icon link-button-${badge.kind}-badge`, title }, badge.text(value));
}

function createSign(icon: string): HTMLElement {
  const sign = element("span", { class: "link-button-icon", "aria-hidden": true });
  showIcon(sign, icon);
  return sign;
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
