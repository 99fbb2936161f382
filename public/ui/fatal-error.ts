/*
 * Builds an alert panel with the error's message, a button for recovery and one that reloads the
 * page, and puts it first in the body. Each call removes the earlier panel before adding its own,
 * so repeated failures leave one panel.
 */
import { getErrorMessage } from "./api-error.ts";
import { createButton } from "./buttons.ts";
import { element } from "./element.ts";
import { roundIcon } from "./icons.ts";

/** Takes the place of the start panel when the page itself can't start. */
export function renderFatalError(error: unknown, openRecoveryCenter?: (opener: HTMLElement) => void): void {
  const openRecovery = createButton("button button-primary", "Открыть Recovery Center");
  // Without a callback the button still shows, but can't be pressed.
  openRecovery.disabled = openRecoveryCenter === undefined;
  // The button passes itself along as the opener.
  openRecovery.addEventListener("click", () => openRecoveryCenter?.(openRecovery));
  const reload = createButton("button", "Обновить страницу");
  reload.addEventListener("click", () => location.reload());

  const panel = element(
    "section",
    { class: "fatal-error", role: "alert", "data-tone": "red" },
    roundIcon("!"),
    element("h1", { class: "section-title" }, "Tamsel Quillet не запустился"),
    element(
      "p",
      { class: "section-text" },
      getErrorMessage(error, "Проверь, что локальный сервер запущен и config.json доступен."),
    ),
    element("p", { class: "field-hint" }, "Recovery Center доступен даже при повреждённых config или данных Task."),
    element("div", { class: "fatal-error-actions" }, openRecovery, reload),
  );
  clearFatalError();
  // Does nothing when the page has no such element; `clearFatalError` doesn't take the attribute
  // away again.
  document.getElementById("runtimeScreen")?.setAttribute("hidden", "");
  document.body.prepend(panel);
}

/** The page has started after all. */
export function clearFatalError(): void {
  document.querySelector(".fatal-error")?.remove();
}
