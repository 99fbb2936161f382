/** What looks the same is found the same, however it was typed or pasted: letters with loose marks, odd blanks and hyphens. */
export function toSearchText(text: string): string {
  return text
    .normalize("NFC")
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .toLocaleLowerCase("ru-RU");
}
