import { type Child, element } from "./element.ts";

export interface DialogParts {
  /** The look of this kind of dialog, beside "dialog". */
  className: string;
  role?: "dialog" | "alertdialog";
  icon?: HTMLElement;
  eyebrow?: string;
  title: Child[];
  text?: string;
  details?: string;
  /** What else stands in the header, which doesn't scroll. */
  heading?: Child[];
  closeButton?: HTMLButtonElement;
  /** What stands between header and footer. */
  content?: Child[];
  footer: Child[];
}

let dialogCount = 0;

/** The frame of every dialog, named by its title and described by the text below. `openModal` shows it. */
export function createDialog(parts: DialogParts): HTMLElement {
  dialogCount += 1;
  const titleId = `dialogTitle${dialogCount}`;
  const descriptionId = `dialogDescription${dialogCount}`;
  const description = [line("dialog-text", parts.text), line("dialog-details", parts.details)].filter(Boolean);
  return element(
    "section",
    {
      class: `panel panel-overlay dialog ${parts.className}`,
      role: parts.role ?? "dialog",
      "aria-modal": true,
      "aria-labelledby": titleId,
      "aria-describedby": description.length > 0 ? descriptionId : null,
    },
    element(
      "div",
      { class: "dialog-header" },
      parts.icon,
      element(
        "div",
        { class: "dialog-heading" },
        line("eyebrow", parts.eyebrow),
        element("h2", { class: "dialog-title", id: titleId }, ...parts.title),
        description.length > 0 && element("div", { id: descriptionId }, ...description),
        ...(parts.heading ?? []),
      ),
      parts.closeButton,
    ),
    ...(parts.content ?? []),
    element("div", { class: "dialog-footer" }, ...parts.footer),
  );
}

function line(className: string, text: string | undefined): HTMLElement | null {
  return text ? element("p", { class: className }, text) : null;
}
