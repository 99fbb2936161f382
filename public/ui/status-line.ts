export type StatusType = "info" | "success" | "warning" | "error" | "loading";

const STATUS_BASE_TEXT = "локальная панель · v1.1.1";

let resetTimer = 0;
let isAtRest = true;
let findTrouble: () => string | null = () => null;

/** Lets the line return after each message to what is still wrong, instead of to its usual words. */
export function watchTrouble(find: () => string | null): void {
  findTrouble = find;
}

/** Says on the header's status line what the program is doing. With a duration of 0 it stays until the next message. */
export function showStatus(text: string, type: StatusType = "info", duration = 2200): void {
  const line = document.querySelector(".status");
  if (!line) return;
  clearTimeout(resetTimer);
  isAtRest = false;
  show(line, text, type);
  if (duration > 0) resetTimer = window.setTimeout(() => rest(line), duration);
}

/** What was wrong may be over. A message that stands there at the moment keeps its time. */
export function updateTrouble(): void {
  const line = document.querySelector(".status");
  if (line && isAtRest) rest(line);
}

function rest(line: Element): void {
  isAtRest = true;
  const trouble = findTrouble();
  show(line, trouble ?? STATUS_BASE_TEXT, trouble ? "error" : "info");
}

function show(line: Element, text: string, type: StatusType): void {
  line.className = `status status-${type}`;
  line.setAttribute("title", text); // it may be longer than the line
  // The usual words are no news: nobody has to hear them after each message.
  line.setAttribute("aria-live", text === STATUS_BASE_TEXT ? "off" : "polite");
  line.textContent = text;
}
