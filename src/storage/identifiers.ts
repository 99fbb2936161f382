import { randomUUID } from "node:crypto";

/** A new identifier that nobody else has: the prefix says of what. */
export function createIdentifier(prefix: string): string {
  return `${prefix}_${randomUUID().replaceAll("-", "")}`;
}
