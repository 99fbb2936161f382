import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { demand, findCard, findLink } from "../document.ts";
import { rememberSeen, type Seen } from "../editing/changed-elsewhere.ts";
import { closeEditor, closeOrContinue, openEditor } from "../editing/editors.ts";
import { createLinkKey, getLinkKey, setLinkKey } from "../link-keys.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { createLinkFormPanel } from "./link-form.ts";
import { requestScrollToBlockBottom, requestScrollToLink } from "./link-scroll.ts";

/** Opens the form for a new link at the end of the card's list. */
export function openAddLinkForm(cardId: string): void {
  const linkKey = createLinkKey();
  const { element, firstField } = createLinkFormPanel({
    mode: "add",
    initialLink: { label: "", type: "url", value: "" },
    async onSave(link) {
      await saveAndRender("Ссылка добавлена", (draft) => putLink(draft, cardId, setLinkKey({ ...link }, linkKey)));
      closeEditor(element);
      requestScrollToLink(linkKey);
      render();
    },
    onCancel() {
      if (findCard(cardId)?.links.length === 0) element.dataset.successor = "Добавить первую ссылку";
      closeEditor(element);
      requestScrollToBlockBottom(cardId);
      render();
    },
  });
  element.dataset.linkKey = linkKey;
  requestScrollToBlockBottom(cardId);
  openEditor({ kind: "newLink", ownerId: cardId, element }, firstField);
}

/** An earlier try may have been stored although its answer was lost, and be here by now. */
function putLink(draft: DashboardConfig, cardId: string, link: LinkRecord): void {
  const earlier = findLink(getLinkKey(link), draft);
  if (earlier) earlier.card.links[earlier.index] = link;
  else demand(findCard(cardId, draft)).links.push(link);
}

/** Opens the form under a link's row, or closes it when it stands there already. */
export function toggleEditLinkForm(linkKey: string): void {
  const link = findLink(linkKey)?.link;
  requestScrollToLink(linkKey);
  if (link && !closeOrContinue("link", linkKey)) openEditLinkForm(linkKey, link);
}

function openEditLinkForm(linkKey: string, link: LinkRecord): void {
  const seen = rememberSeen(link, ({ label, value }, before) =>
    value === before.value ? label : `${label}: ${value}`,
  );
  const close = () => {
    closeEditor(element);
    requestScrollToLink(linkKey);
    render();
  };
  const { element, firstField } = createLinkFormPanel({
    mode: "edit",
    initialLink: link,
    async onSave(edited) {
      await replaceLink(linkKey, seen, edited);
      close();
    },
    onCancel: close,
  });
  openEditor({ kind: "link", ownerId: linkKey, element }, firstField);
}

function replaceLink(linkKey: string, seen: Seen<LinkRecord>, edited: LinkRecord): Promise<void> {
  return saveAndRender("Ссылка сохранена", (draft) => {
    const { card, index, link } = demand(findLink(linkKey, draft));
    seen.check(link, edited);
    card.links[index] = setLinkKey({ ...edited }, linkKey);
  });
}
