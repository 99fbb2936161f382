const plurals = new Intl.PluralRules("ru");

/** Each by the form that follows 1. */
const NOUNS = {
  байт: { few: "байта", many: "байт" },
  задача: { few: "задачи", many: "задач" },
  задачу: { few: "задачи", many: "задач" },
  карточка: { few: "карточки", many: "карточек" },
  проект: { few: "проекта", many: "проектов" },
  "рабочее пространство": { few: "рабочих пространства", many: "рабочих пространств" },
  символ: { few: "символа", many: "символов" },
  ссылка: { few: "ссылки", many: "ссылок" },
  токен: { few: "токена", many: "токенов" },
};

/** "1 ссылка", "3 ссылки", "11 ссылок": the count, and the noun in the form that it takes. */
export function formatCount(count: number, noun: keyof typeof NOUNS): string {
  const forms: Partial<Record<Intl.LDMLPluralRule, string>> = { one: noun, ...NOUNS[noun] };
  return `${count} ${forms[plurals.select(count)] ?? NOUNS[noun].many}`;
}
