/** A search finds small letters and capitals alike. */
export const toSearchText = (text: string): string => text.toLocaleLowerCase("ru-RU");
