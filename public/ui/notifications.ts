import { getErrorMessage } from "./api-error.ts";
import { createIconButton } from "./buttons.ts";
import { element } from "./element.ts";
import { fadeOut } from "./fade-out.ts";

export interface Notification {
  type?: "info" | "success" | "warning" | "error";
  title?: string;
  message?: string;
  /** Milliseconds until it goes; 0 keeps it until it is closed. */
  duration?: number;
}

const SIGNS = {
  info: { glyph: "i", drawing: null, tone: null },
  success: { glyph: "✓", drawing: "check", tone: "green" },
  warning: { glyph: "!", drawing: null, tone: "amber" },
  error: { glyph: "×", drawing: "close", tone: "red" },
};

/** Tells the user something at the edge of the window. Returns what closes it. */
export function showNotification(notification: Notification): () => void {
  const { type = "info", title, message, duration = 3800 } = notification;
  const sign = SIGNS[type] ?? SIGNS.info;
  const closeButton = createIconButton("×", "Закрыть уведомление");
  const shown = element(
    "div",
    {
      class: "panel panel-overlay notification is-hidden",
      role: type === "error" ? "alert" : "status",
      "data-tone": sign.tone,
    },
    element("span", { class: "notification-icon", "aria-hidden": true, "data-icon": sign.drawing }, sign.glyph),
    element(
      "div",
      {},
      title && element("p", { class: "notification-title" }, title),
      message && element("p", { class: "notification-message" }, message),
    ),
    closeButton,
  );
  notificationStack().append(shown);
  requestAnimationFrame(() => shown.classList.remove("is-hidden"));

  const close = () => void fadeOut(shown);
  if (duration > 0) setTimeout(close, duration);
  closeButton.addEventListener("click", close);
  return close;
}

export function showErrorNotification(
  error: unknown,
  fallback: string,
  title = "Не удалось выполнить действие",
): () => void {
  return showNotification({ type: "error", title, message: getErrorMessage(error, fallback), duration: 5600 });
}

/** One live region for all, made with the first of them. */
function notificationStack(): HTMLElement {
  const existing = document.getElementById("tqNotificationStack");
  if (existing) return existing;
  const stack = element("div", { id: "tqNotificationStack", "aria-live": "polite", "aria-relevant": "additions" });
  document.body.append(stack);
  return stack;
}
