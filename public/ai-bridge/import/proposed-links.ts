import type {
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
        return createLink(link, index + 1, decision, isRepeated(link, decision, errors), onDecision);
      }),
    ),
  );
}

function createLink(
  link: ProposedLink,
  position: number,
  decision: LinkDecision,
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
  const address = link.rejected ? "небезопасный URL исключён" : link.url;
  return element(
    "li",
    { class: link.rejected ? "proposed-link loss" : "proposed-link" },
    included,
    element("span", { class: "pick-meta", title: address }, address),
    createDoubt(link),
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

/** Why the link may open something else than its title says. */
function createDoubt({ omittedEnd, isPartial }: ProposedLink): HTMLElement | null {
  if (!omittedEnd && !isPartial) return null;
  const doubt = omittedEnd
    ? `Может открыться другая страница: отброшено ${omittedEnd}`
    : "Может открыться другая страница: адрес неполный";
  return element("span", { class: "pick-meta", "data-tone": "amber", title: doubt }, doubt);
}

/** Within the proposal, or with a link that the chosen card has already. */
function isRepeated(link: ProposedLink, decision: LinkDecision, errors: CardsImportIssue[]): boolean {
  if (link.duplicateWithinProposal || decision.duplicateAcknowledged) return true;
  return errors.some(
    ({ code, field }) => code === "AI_CARDS_IMPORT_URL_DUPLICATE_ACK_REQUIRED" && field === link.clientKey,
  );
}
