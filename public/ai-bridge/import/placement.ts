import type {
  CardAcknowledgements,
  CardDiff,
  CardMapping,
  CardMappingView,
  CardProposalView,
  CardSlotSummary,
  CardsImportIssue,
  TargetCatalog,
} from "../../../model/ai-bridge/cards-import.ts";
import { createCheckbox, createTickBox } from "../../ui/checkbox.ts";
import { type Choice, createChoice } from "../../ui/choice.ts";
import { formatCount } from "../../ui/count.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { emoji, icon } from "../../ui/icons.ts";
import { createFindings } from "./preview-view.ts";
import { createProposedLinks } from "./proposed-links.ts";

const KINDS = new Map([
  ["collection", "коллекция"],
  ["project", "проект"],
  ["empty", "пустая карточка"],
]);
const OPERATIONS = new Map([
  ["propose_new_card", "новая карточка"],
  ["update_existing_card", "обновление карточки"],
  ["add_links_to_existing_card", "добавление ссылок"],
  ["propose_empty_card", "пустая карточка"],
]);
const SLOTS = ["1", "2", "3"].map((slot) => [slot, `Место ${slot}`] as const);

/** What the user can agree to, and what the server says as long as that is missing. */
const CONSENTS: readonly (readonly [keyof CardAcknowledgements, string, string])[] = [
  [
    "referenceTargetMismatch",
    "Выбранное место может отличаться от предложенного нейросетью",
    "AI_CARDS_IMPORT_REFERENCE_TARGET_MISMATCH_ACK_REQUIRED",
  ],
  ["destructiveReplace", "Подтверждаю замену содержимого выбранного места", "AI_CARDS_IMPORT_DESTRUCTIVE_ACK_REQUIRED"],
  ["kindChange", "Подтверждаю изменение типа карточки «коллекция/проект»", "AI_CARDS_IMPORT_KIND_CHANGE_ACK_REQUIRED"],
  ["projectStatusChange", "Подтверждаю изменение статуса проекта", "AI_CARDS_IMPORT_PROJECT_STATUS_ACK_REQUIRED"],
];

export interface ShownProposal {
  proposal: CardProposalView;
  /** The server's view of its row: what a placement would do, once one was checked. */
  view: CardMapping & Partial<CardMappingView>;
  errors: CardsImportIssue[];
  warnings: CardsImportIssue[];
}

/** One proposed card: whether it is imported, where it goes, and what that replaces. */
export function createPlacement(
  { proposal, view, errors, warnings }: ShownProposal,
  mapping: CardMapping,
  workspaces: TargetCatalog["workspaces"],
  onDecision: () => void,
): HTMLElement {
  const { title, sign } = describeFace(proposal);
  const purpose = describePurpose(proposal);
  const included = createTickBox("Импортировать эту карточку", mapping.included, (isTicked) => {
    mapping.included = isTicked;
    onDecision();
  });
  const exchange = createExchange(view);
  const conflicts = createFindings("cards", "Конфликты предложения", errors, "red");
  /** Whoever gives a card its place wants it imported. What was said of another place, by either side, is void. */
  const move = (target: CardMapping["target"]) => {
    mapping.included = true;
    included.checked = true;
    mapping.target = target;
    for (const box of more.querySelectorAll<HTMLInputElement>(".consent input:checked")) box.click();
    exchange?.remove();
    conflicts?.remove();
    onDecision();
  };

  const more = element(
    "details",
    { class: "placement-more" },
    element("summary", { class: "icon-button", title: "Подробнее", "aria-label": "Подробнее" }, icon("⌄")),
    element(
      "div",
      { class: "item-body placement-body" },
      createProposedLinks(proposal.links, mapping, errors, onDecision),
      element(
        "div",
        { class: "bridge-part" },
        conflicts,
        createFindings("cards", "Предупреждения предложения", warnings, "amber"),
        createConsents(mapping, errors, onDecision),
      ),
    ),
  );
  const isInDoubt = proposal.links.some((link) => link.rejected || link.isPartial || link.omittedEnd !== "");
  more.open = errors.length > 0 || isInDoubt;

  return element(
    "article",
    {
      class: "item placement",
      "aria-label": title,
      "data-row": mapping.clientKey,
      "data-ai-cards-import-proposal": mapping.clientKey,
    },
    element(
      "div",
      { class: "row" },
      included,
      createTile(sign),
      element(
        "div",
        { class: "row-main" },
        element("h4", { class: "row-title", title }, title),
        element("p", { class: "pick-meta", title: purpose }, purpose),
      ),
      ...createTarget(mapping, workspaces, move),
    ),
    exchange,
    more,
  );
}

/** Links are added to a card whose title and icon stay as they are, whatever the answer says of them. */
function describeFace({ title, icon: sign, intendedOperation, reference: { card } }: CardProposalView) {
  if (card && intendedOperation === "add_links_to_existing_card") return { title: card.title, sign: card.icon };
  return { title: toText(title) || "Пустая карточка", sign: toText(sign) };
}

/** What is to happen, and first to which card of the user: a narrow window cuts the end. */
function describePurpose({ intendedOperation, cardType, reference: { card } }: CardProposalView): string {
  const operation = nameOf(OPERATIONS, intendedOperation, "операция не указана");
  const purpose = `${operation} · ${nameOf(KINDS, cardType, "не указан")}`;
  return card ? `«${card.title}» · ${purpose}` : purpose;
}

function createTarget(
  mapping: CardMapping,
  workspaces: TargetCatalog["workspaces"],
  move: (target: CardMapping["target"]) => void,
): HTMLElement[] {
  const workspace = createChoice("ai-bridge", { "aria-label": "Рабочее пространство" });
  const slot = createChoice("ai-bridge", { "aria-label": "Место на главном экране" });
  const options = workspaces.map((entry) => {
    const name = `${entry.icon || ""} ${entry.title}`.trim();
    return [entry.workspaceId, entry.current ? `${name} · текущий` : name] as const;
  });
  const show = () => {
    workspace.show([["", "Выберите пространство"], ...options], mapping.target?.workspaceId ?? "");
    slot.show(SLOTS, String(mapping.target?.slot ?? 1), !mapping.target);
  };
  const listen = ({ select }: Choice, choose: (value: string) => CardMapping["target"]) =>
    select.addEventListener("change", () => {
      move(choose(select.value));
      show();
    });
  listen(workspace, (workspaceId) => (workspaceId ? { workspaceId, slot: mapping.target?.slot ?? 1 } : null));
  listen(slot, (value) => mapping.target && { ...mapping.target, slot: Number(value) });
  show();
  return [workspace.element, slot.element];
}

/** What stands there now, and what will. Nobody has to open a card to learn what it replaces. */
function createExchange({
  currentCard,
  proposedCard,
  diff,
  cardIdStrategy,
  inheritedTasks = [],
}: Partial<CardMappingView>) {
  if (!currentCard || !proposedCard) return null;
  const isLoss = diff?.destructive ? "loss" : null;
  return element(
    "div",
    { class: "exchange" },
    element(
      "p",
      {},
      element("b", {}, "Сейчас в выбранном месте"),
      element("span", { class: isLoss }, ...describeCard(currentCard)),
    ),
    icon("←"),
    element("p", {}, element("b", {}, "После импорта"), element("span", {}, ...describeCard(proposedCard))),
    element(
      "p",
      { class: "exchange-note" },
      diff && element("span", {}, countLinks(diff, currentCard, proposedCard)),
      diff && diff.removedLinks.length > 0 && element("span", { class: "loss" }, nameLosses(diff)),
      diff && diff.renamedLinks.length > 0 && element("span", {}, nameRenamed(diff)),
      diff?.noteRemoved && element("span", { class: "loss" }, "Заметка этой карточки будет удалена."),
      inheritedTasks.length > 0 &&
        element(
          "span",
          { class: "loss" },
          `Задачи проекта «${currentCard.title}» перейдут к «${proposedCard.title}»: ${inheritedTasks.length}.`,
        ),
      cardIdStrategy && element("span", {}, "Quillet сохранит внутреннюю связь выбранного места."),
    ),
  );
}

function describeCard({ icon: sign, title, kind, linkCount }: CardSlotSummary): (Node | string)[] {
  return [emoji(sign || "□"), ` ${title} · ${nameOf(KINDS, kind, "не указан")} · ${formatCount(linkCount, "ссылка")}`];
}

/**
 * The server lists only web links among those that stay; files and folders stay as well, and what was never shown. A link
 * that comes in addition to the same one is new too.
 */
function countLinks(
  { addedLinks }: CardDiff,
  { linkCount: countBefore }: CardSlotSummary,
  { linkCount }: CardSlotSummary,
): string {
  const keptCount = Math.min(countBefore, linkCount - addedLinks.length);
  return `Изменения ссылок: +${linkCount - keptCount}, −${countBefore - keptCount}, сохранено ${keptCount}.`;
}

/** No assistant can hand back folders and files, so a card that is replaced loses them even where nobody meant that. */
function nameLosses({ removedLinks }: CardDiff): string {
  return `Будут удалены: ${removedLinks.map(({ title }) => `«${title}»`).join(", ")}.`;
}

function nameRenamed({ renamedLinks }: CardDiff): string {
  return `Будут переименованы: ${renamedLinks.map(({ from, to }) => `«${from}» → «${to}»`).join(", ")}.`;
}

function createConsents(mapping: CardMapping, errors: CardsImportIssue[], onDecision: () => void): HTMLElement {
  const { acknowledgements } = mapping;
  const rows = CONSENTS.map(([name, label, code]) => {
    const decide = (isTicked: boolean) => {
      acknowledgements[name] = isTicked;
      onDecision();
    };
    const row = createCheckbox(label, acknowledgements[name], decide, { className: "consent" });
    if (errors.some((error) => error.code === code)) row.querySelector("input")?.setAttribute("aria-invalid", "true");
    return row;
  });
  const consents = createDisclosure(
    "Подтверждения для этой карточки",
    element("div", { class: "choices choices-stacked" }, ...rows),
  );
  consents.open = rows.some((row) => row.querySelector("[aria-invalid]"));
  return consents;
}

function createTile(sign: string): HTMLElement {
  const tile = emoji(sign || "□");
  tile.classList.add("tile");
  tile.classList.toggle("tile-empty", !sign);
  return tile;
}

/** A faulty answer may hold anything where a text should be. */
const toText = (value: unknown) => (typeof value === "string" ? value.trim() : "");

function nameOf(names: Map<string, string>, value: unknown, missing: string): string {
  const text = toText(value);
  return names.get(text) ?? (text || missing);
}
