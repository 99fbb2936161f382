import { createButton, createIconButton, labelButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";

const BLOCK_ICON_PRESETS: readonly string[] = [
  ...["🌐", "📁", "📄", "⚡", "🧪", "🛠", "📊", "💳"],
  ...["🎨", "🧠", "🚀", "🐱", "🌙", "⭐", "🔗", "💻"],
  ...["🧩", "📦", "📝", "🔒", "☁️", "🖼", "🎮", "📚"],
];

export interface IconPickerOptions {
  className: "panel-raised block-icon-picker" | "panel-overlay workspace-icon-picker";
  title: string;
  currentIcon: string;
  /** What the field for the user's own text begins with, when that is something else. */
  typedIcon?: string;
  /** Accessible label of the button that takes the user's own text. */
  ownIconLabel: string;
  /** Gets the text as it was entered: it may be empty. */
  choose(icon: string): void;
  close(): void;
}

/** Offers the ready icons, and a field for any other emoji. */
export function createIconPicker(options: IconPickerOptions): HTMLElement {
  const { className, title, currentIcon, ownIconLabel, choose, close } = options;
  const ownIcon = element("input", {
    class: "input",
    value: currentIcon,
    placeholder: "Свой эмодзи",
    "aria-label": "Свой эмодзи",
  });
  ownIcon.value = options.typedIcon ?? currentIcon;
  ownIcon.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    choose(ownIcon.value);
  });
  const closeButton = createIconButton("×", "Закрыть выбор иконки", "push-end");
  closeButton.addEventListener("click", close);
  const chooseOwn = createIconButton("✓", ownIconLabel);
  chooseOwn.addEventListener("click", () => choose(ownIcon.value));

  const picker = element(
    "section",
    { class: `panel ${className}`, "aria-label": title },
    element(
      "div",
      { class: "form-heading" },
      element("h3", { class: "form-title" }, title),
      element("p", { class: "form-subtitle" }, "Выбери готовую иконку или введи свой эмодзи."),
      closeButton,
    ),
    element(
      "div",
      { class: "icon-picker-grid" },
      ...BLOCK_ICON_PRESETS.map((preset) => createChoice(preset, preset === currentIcon, choose)),
    ),
    element("div", { class: "icon-picker-own" }, ownIcon, chooseOwn),
  );
  picker.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    close();
  });
  return picker;
}

function createChoice(preset: string, isCurrent: boolean, choose: (icon: string) => void): HTMLElement {
  const button = createButton("icon-choice", emoji(preset));
  labelButton(button, `Выбрать иконку ${preset}`);
  button.title = `Выбрать ${preset}`;
  button.classList.toggle("active", isCurrent);
  if (isCurrent) button.setAttribute("aria-current", "true");
  button.addEventListener("click", () => choose(preset));
  return button;
}
