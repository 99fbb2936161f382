import type { LinkRecord } from "../../../model/dashboard.ts";
import { getWebAddress } from "../../../model/link-text.ts";
import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { showStatus } from "../../ui/status-line.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { openLocalLink } from "../requests.ts";
import { createLinkIconElement } from "./link-icon.ts";
import { findLinkType, getLinkSecondaryText, LINK_TYPES } from "./link-types.ts";

/** A link as a button that opens it. */
export function createLinkButton(link: LinkRecord): HTMLButtonElement {
  const secondaryText = getLinkSecondaryText(link);
  const button = createButton(
    "link-button",
    createLinkIconElement(link),
    element("span", { class: "link-button-text", title: `${link.label}\n${link.value}`.trim() }, link.label),
    secondaryText !== "" && element("span", { class: "link-button-secondary" }, secondaryText),
  );
  button.title = link.value || link.label;
  button.addEventListener("click", (event) => {
    if (event.detail > 1) return; // a double click opens it once
    if (link.type === "url") openWebLink(link);
    else void whileBusy(button, () => openOnComputer(link, button));
  });
  return button;
}

/** The stored value may be anything, such as a script: only a web address leaves the page, and it gets no hold on ours. */
function openWebLink(link: LinkRecord): void {
  const address = getWebAddress(link.value);
  if (address) {
    window.open(address, "_blank", "noopener");
    return;
  }
  showNotification({
    type: "error",
    title: `Не удалось открыть: ${link.label}`,
    message: LINK_TYPES.url.failure,
  });
}

async function openOnComputer(link: LinkRecord, button: HTMLButtonElement): Promise<void> {
  const failure = findLinkType(link.type)?.failure ?? "Не удалось открыть ссылку.";
  button.classList.add("link-button-opening");
  showStatus(`Открываю: ${link.label}`, "loading", 0);
  try {
    await openLocalLink(link, failure);
    showStatus(`Открыто: ${link.label}`, "success", 1400);
  } catch (error) {
    console.error(error);
    showStatus("Не удалось открыть", "error", 3200);
    showErrorNotification(error, failure, `Не удалось открыть: ${link.label}`);
  } finally {
    button.classList.remove("link-button-opening");
  }
}
