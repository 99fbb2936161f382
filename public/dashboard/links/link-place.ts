/** Where a link stands: the position of its card in the workspace, and its own in the card. */
export interface LinkPlace {
  blockIndex: number;
  linkIndex: number;
}

/** The place of the link whose row holds the control. Ask when it is used: rows move without being drawn anew. */
export function getLinkPlace(control: HTMLElement): LinkPlace {
  const { blockIndex, linkIndex } = control.closest<HTMLElement>(".link-item")?.dataset ?? {};
  return { blockIndex: Number(blockIndex), linkIndex: Number(linkIndex) };
}

/** The link's name among what is open for editing: a place, not a link, so it goes with no link that moves. */
export function getLinkEditKey(blockIndex: number, linkIndex: number): string {
  return `${blockIndex}:${linkIndex}`;
}
