import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { checksumValue } from "../stable-json.ts";

/**
 * The links of a card by the names that requests give them. No assistant comes up with one by itself, it stays the same
 * when the card is sorted or gets other links, and it tells nothing of the address: nobody outside knows the card's id.
 */
export function nameLinks({ id, links }: CardRecord): Map<string, LinkRecord> {
  const named = new Map<string, LinkRecord>();
  for (const link of links) {
    const nameAt = (turn: number) => `own_${checksumValue([id, link.label, link.value, turn]).slice(0, 10)}`;
    let turn = 0;
    while (named.has(nameAt(turn))) turn += 1;
    named.set(nameAt(turn), link);
  }
  return named;
}
