import { element } from "./element.ts";

/** The drawing of icons.css that stands in for a glyph. */
const DRAWINGS: Readonly<Record<string, string>> = {
  "+": "plus",
  "＋": "plus",
  "×": "close",
  "✓": "check",
  "✎": "edit",
  "↻": "refresh",
  "◌": "refresh",
  "✦": "spark",
  "☾": "moon",
  "☀": "sun",
  "▦": "tiles",
  "☰": "rows",
  "📦": "archive",
  "?": "help",
  "←": "back",
  "⌄": "down",
  "↑": "up",
  "↓": "lower",
  "⇄": "swap",
  "📝": "note",
  "🗑": "trash",
  "♲": "trash",
  "↩": "restore",
  "⋯": "more",
  "⠿": "grip",
  "↕": "updown",
  "✋": "palm",
  "✊": "fist",
  "⚙": "gear",
  "🌐": "globe",
  "📁": "folder",
  "📄": "file",
  "⚡": "bolt",
  "🔗": "link",
  "↗": "out",
  "⌕": "search",
  "◷": "clock",
  "●": "clock",
  "▶": "start",
  "◆": "release",
  "!": "alert",
  i: "info",
  "📭": "inbox",
  "⌂": "home",
  "⧉": "copy",
};

/** One of the program's own signs, to stand beside a text that says the same. */
export function icon(glyph: string): HTMLSpanElement {
  const made = element("span", { "aria-hidden": true });
  showIcon(made, glyph);
  return made;
}

/** The same on a round plate, which takes the tone around it. */
export function roundIcon(glyph: string): HTMLSpanElement {
  const made = icon(glyph);
  made.className = "round-icon";
  return made;
}

/** Puts a sign into an element: the glyph stays as its text, the drawing is what one sees. */
export function showIcon(target: HTMLElement, glyph: string): void {
  target.textContent = glyph;
  const drawing = DRAWINGS[glyph];
  if (drawing) target.dataset.icon = drawing;
  else delete target.dataset.icon;
}

/** An emoji that the user chose. It is never replaced by a drawing. */
export function emoji(text: string): HTMLSpanElement {
  return element("span", { class: "emoji" }, text);
}
