import type { CardRecord, WorkspaceRecord } from "../../../model/dashboard.ts";
import { createButton, setPressed } from "../../ui/buttons.ts";
import { type Child, element } from "../../ui/element.ts";
import { emoji, icon } from "../../ui/icons.ts";
import { createCardSwapSummary } from "./card-summary.ts";

export interface SwapView {
  source: WorkspaceRecord;
  sourceCard: CardRecord;
  targets: WorkspaceRecord[];
  target: WorkspaceRecord | undefined;
  targetCard: CardRecord | undefined;
  chooseWorkspace(workspace: WorkspaceRecord): void;
  chooseCard(card: CardRecord): void;
}

/** The content of the swap dialog: the card, what it may change places with, and what comes of it. */
export function createSwapPanels(view: SwapView): HTMLElement[] {
  const { source, sourceCard } = view;
  return [
    createPanel(
      "Текущая карточка",
      [emoji(source.icon), ` ${source.title}`],
      createCardSwapSummary(sourceCard, "Перейдёт в выбранный workspace"),
    ),
    createPanel("Цель обмена", ["Архивные workspace скрыты."], renderWorkspaceButtons(view), renderTargetCards(view)),
    renderPreview(view),
  ];
}

function createPanel(title: string, note: Child[], ...content: Child[]): HTMLElement {
  return element(
    "section",
    { class: "swap-panel" },
    element(
      "div",
      { class: "swap-panel-heading" },
      element("h3", { class: "form-title" }, title),
      element("p", { class: "form-subtitle" }, ...note),
    ),
    ...content,
  );
}

function renderWorkspaceButtons({ targets, target, chooseWorkspace }: SwapView): HTMLElement {
  const buttons = targets.map((workspace) => {
    const title = element("span", { class: "workspace-button-title", title: workspace.title }, workspace.title);
    const button = createButton("workspace-button", emoji(workspace.icon), title);
    setPressed(button, workspace.id === target?.id);
    button.addEventListener("click", () => chooseWorkspace(workspace));
    return button;
  });
  return element("div", { class: "workspace-list", role: "group", "aria-label": "Выбор workspace" }, ...buttons);
}

function renderTargetCards({ target, targetCard, chooseCard }: SwapView): HTMLElement {
  const options = target?.blocks.map((card, blockIndex) => {
    // The mark is always there, so that the button's words stay the same; only the chosen one shows it.
    const button = createButton("swap-option", String(blockIndex + 1), createCardSwapSummary(card), icon("✓"));
    button.setAttribute("aria-pressed", String(card === targetCard));
    button.addEventListener("click", () => chooseCard(card));
    return button;
  });
  const hint = element("p", { class: "swap-hint" }, "Сначала выбери workspace.");
  return element("div", { class: "swap-options" }, ...(options ?? [hint]));
}

function renderPreview({ source, sourceCard, target, targetCard }: SwapView): HTMLElement {
  const sourceCaption = target ? `Перейдёт в «${target.title}»` : "Выбери целевой workspace";
  const panel = createPanel(
    "Предпросмотр",
    ["Название, иконка, статус и ссылки сохраняются."],
    element(
      "div",
      { class: `swap-preview-row ${targetCard ? "is-ready" : ""}`.trim() },
      createCardSwapSummary(sourceCard, sourceCaption),
      element("span", { class: "swap-arrow" }, icon("⇄")),
      targetCard
        ? createCardSwapSummary(targetCard, `Перейдёт в «${source.title}»`)
        : element("p", { class: "swap-hint" }, "Здесь появится выбранная карточка"),
    ),
  );
  panel.classList.add("swap-preview");
  return panel;
}
