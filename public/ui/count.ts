const plurals = new Intl.PluralRules("ru");

export interface Noun {
  one: string;
  few: string;
  many: string;
}

/** "1 ссылка", "3 ссылки", "11 ссылок": the count, and the noun in the form that it takes. */
export function formatCount(count: number, { one, few, many }: Noun): string {
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = { one, few };
  return `${count} ${forms[plurals.select(count)] ?? many}`;
}
