export type StatusType = "info" | "success" | "warning" | "error" | "loading";

const STATUS_BASE_TEXT = "локальная панель · v1.1.1";

let resetTimer = 0;

/** Says on the header's status line what the program is doing. With a duration of 0 it stays until the next message. */
export function showStatus(text: string, type: StatusType = "info", duration = 2200): void {
  const line = document.querySelector(".status");
  if (!line) return;
  clearTimeout(resetTimer);
  show(line, text, type);
  if (duration > 0) resetTimer = window.setTimeout(() => show(line, STATUS_BASE_TEXT, "info"), duration);
}

function show(line: Element, text: string, type: StatusType): void {
  line.className = `status status-${type}`;
  line.textContent = text;
}
