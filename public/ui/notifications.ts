import { getErrorMessage } from "./api-error.ts";
import { createIconButton } from "./buttons.ts";
import { element } from "./element.ts";
import { fadeOut } from "./fade-out.ts";
import { showIcon } from "./icons.ts";

export interface Notification {
  type?: "info" | "success" | "warning" | "error";
  title?: string;
  message?: string;
  /** Milliseconds until it goes; 0 keeps it until it is closed. */
  duration?: number;
}

export interface ToastOptions {
  tone?: Notification["type"];
  /** A short glyph. */
  icon?: string;
  duration?: number;
}

const SIGNS = {
  info: { glyph: "i", tone: null },
  success: { glyph: "✓", tone: "green" },
  warning: { glyph: "!", tone: "amber" },
  error: { glyph: "×", tone: "red" },
};
const TOAST_LIMIT = 4;

/** Tells the user something at the edge of the window. Returns what closes it. */
export function showNotification({ duration = 3800, ...notification }: Notification): () => void {
  return showIn(findStack("tqNotificationStack"), { ...notification, duration });
}

export function showErrorNotification(
  error: unknown,
  fallback: string,
  title = "Не удалось выполнить действие",
): () => void {
  return showNotification({ type: "error", title, message: getErrorMessage(error, fallback), duration: 5600 });
}

/** Says in the lower corner how a command has ended. There are four at most: a newer one takes the oldest one's place. */
export function notify(message: string, { tone = "info", icon = "✓", duration }: ToastOptions = {}): void {
  const stack = findStack("tasksToastRegion");
  showIn(stack, { type: tone, message, icon, duration: duration || 3600 });
  while (stack.children.length > TOAST_LIMIT) stack.firstElementChild?.remove();
}

function showIn(stack: HTMLElement, notification: Notification & { icon?: string; duration: number }): () => void {
  const { type = "info", title, message, duration } = notification;
  const sign = SIGNS[type] ?? SIGNS.info;
  const closeButton = createIconButton("×", "Закрыть уведомление");
  const shown = element(
    "div",
    {
      class: "panel panel-overlay notification is-hidden",
      role: type === "error" ? "alert" : "status",
      "data-tone": sign.tone,
    },
    createIcon(notification.icon ?? sign.glyph),
    element(
      "div",
      {},
      title && element("p", { class: "notification-title" }, title),
      message && element("p", { class: "notification-message" }, message),
    ),
    closeButton,
  );
  stack.append(shown);
  requestAnimationFrame(() => shown.classList.remove("is-hidden"));

  /** Whoever has come here by keyboard goes back to where they were, also when it goes by itself. */
  let focusedBefore: EventTarget | null = null;
  closeButton.addEventListener("focus", ({ relatedTarget }) => {
    focusedBefore = relatedTarget;
  });
  const close = () => {
    if (document.activeElement === closeButton) (focusedBefore as HTMLElement | null)?.focus({ preventScroll: true });
    void fadeOut(shown);
  };
  if (duration > 0) setTimeout(close, duration);
  closeButton.addEventListener("click", close);
  closeButton.addEventListener("mousedown", (event) => event.preventDefault()); // the user types on where they were
  return close;
}

function createIcon(glyph: string): HTMLElement {
  const made = element("span", { class: "notification-icon", "aria-hidden": true }, glyph);
  // The drawings of these two have a circle of their own.
  if (glyph !== "!" && glyph !== "i") showIcon(made, glyph);
  return made;
}

/** One live region for each corner, made with the first notice there. */
function findStack(id: "tqNotificationStack" | "tasksToastRegion"): HTMLElement {
  const existing = document.getElementById(id);
  if (existing) return existing;
  const stack = element("div", {
    class: "notification-stack",
    id,
    "aria-live": "polite",
    "aria-relevant": "additions",
  });
  document.body.append(stack);
  return stack;
}
