import type {
  CardDiff,
  CardMapping,
  CardsImportIssue,
  LinkDecision,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { element } from "../../ui/element.ts";

/** The links of a proposed card, each to be taken or left. */
export function createProposedLinks(
  links: ProposedLink[],
  { linkDecisions }: CardMapping,
  diff: CardDiff | null,
  errors: CardsImportIssue[],
  onDecision: () => void,
): HTMLElement | null {
  if (links.length === 0) return null;
  return element(
    "section",
    {},
    element("p", { class: "field-label" }, "Веб-ссылки в карточке"),
    element(
      "ul",
      {},
      ...links.map((link, index) => {
        const decision = linkDecisions[index];
        if (!decision) return null;
        const placed = decision.included ? findPlaced(link, diff) : null;
        return createLink(link, index + 1, decision, placed, isRepeated(link, decision, errors), onDecision);
      }),
    ),
  );
}

function createLink(
  link: ProposedLink,
  position: number,
  decision: LinkDecision,
  placed: PlacedLink | null,
  isRepeated: boolean,
  onDecision: () => void,
): HTMLElement {
  const included = createCheckbox(
    `${position}. ${link.title || link.clientKey || ""}`,
    decision.included,
    (isTicked) => {
      decision.included = isTicked;
      onDecision();
    },
    { disabled: link.rejected },
  );
  const address = link.rejected ? "небезопасный URL исключён" : (placed?.address ?? link.url);
  const fate = placed && describeFate(placed);
  return element(
    "li",
    { class: link.rejected ? "proposed-link loss" : "proposed-link" },
    included,
    element("span", { class: "pick-meta", title: address }, address),
    fate && element("span", { class: "pick-meta" }, fate),
    isRepeated &&
      createCheckbox(
        "Подтверждаю повторяющийся URL",
        decision.duplicateAcknowledged,
        (isTicked) => {
          decision.duplicateAcknowledged = isTicked;
          onDecision();
        },
        { className: "consent" },
      ),
  );
}

type PlacedLink = CardDiff["addedLinks"][number] | CardDiff["preservedLinks"][number];

/** The link as it will stand on the card: one of the user's own has its whole address again. */
function findPlaced({ clientKey }: ProposedLink, diff: CardDiff | null): PlacedLink | null {
  const placed = [...(diff?.addedLinks ?? []), ...(diff?.preservedLinks ?? [])];
  return placed.find((link) => link.clientKey === clientKey) ?? null;
}

/** Where a link of the user comes from, and what it was called. */
function describeFate(link: PlacedLink): string {
  const { movedFrom, previousTitle } = { movedFrom: null, previousTitle: null, ...link };
  if (movedFrom) return `переедет из карточки «${movedFrom}»`;
  return previousTitle ? `сейчас называется «${previousTitle}»` : "";
}

/** Within the proposal, or with a link that the chosen card has already. */
function isRepeated(link: ProposedLink, decision: LinkDecision, errors: CardsImportIssue[]): boolean {
  if (link.duplicateWithinProposal || decision.duplicateAcknowledged) return true;
  return errors.some(
    ({ code, field }) => code === "AI_CARDS_IMPORT_URL_DUPLICATE_ACK_REQUIRED" && field === link.clientKey,
  );
}
