/** The two kinds of answer that an assistant is asked for. */

import type { AiBridgeDomain } from "./vocabulary.ts";

export interface ImportContract {
  domain: AiBridgeDomain;
  name: string;
  version: number;
}

/** A contract as documents name it that already tell their domain. */
export type TargetContract = Omit<ImportContract, "domain">;

export const CONTRACTS: Readonly<Record<AiBridgeDomain, Readonly<ImportContract>>> = Object.freeze({
  tasks: Object.freeze({ domain: "tasks", name: "tamsel.tasks.import", version: 1 }),
  cards: Object.freeze({ domain: "cards", name: "tamsel.cards.import", version: 1 }),
});

/** The caller's own copy; null for anything that is no domain. */
export function getContract(domain: AiBridgeDomain): ImportContract;
export function getContract(domain: unknown): ImportContract | null;
export function getContract(domain: unknown): ImportContract | null {
  return domain === "tasks" || domain === "cards" ? { ...CONTRACTS[domain] } : null;
}
