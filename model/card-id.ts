/** The identifier by which tasks refer to a project card. */

export const CARD_ID_PATTERN = /^card_[0-9a-f]{32}$/;

export function isValidCardId(value: unknown): value is string {
  return typeof value === "string" && CARD_ID_PATTERN.test(value);
}
