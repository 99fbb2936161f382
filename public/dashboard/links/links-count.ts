const plurals = new Intl.PluralRules("ru");
const NOUNS: Partial<Record<Intl.LDMLPluralRule, string>> = { one: "ссылка", few: "ссылки" };

/** "3 ссылки": the count, and the noun in the form that it takes. */
export function getLinksCountText(count: number): string {
  return `${count} ${NOUNS[plurals.select(count)] ?? "ссылок"}`;
}
