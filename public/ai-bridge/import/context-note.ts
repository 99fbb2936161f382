import { formatDateTime } from "../../ui/date-time.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { readPromptContext } from "../prompt/prompt-context.ts";

const EXPIRED =
  "Связь с подготовленным запросом устарела. Для изменения существующих карточек подготовьте запрос заново.";

/** Says whether Quillet still knows which cards an answer speaks of. */
export function createContextNote() {
  const text = element("p", { class: "field-hint" });
  const note = createDisclosure("Связь с подготовленным запросом", text);

  function showExpired(): void {
    text.textContent = EXPIRED;
    note.open = true;
  }

  return {
    element: note,
    showExpired,

    /** Gives the token that the answer is to be checked with, or null. */
    refresh(): string | null {
      const context = readPromptContext();
      if (context === "expired") showExpired();
      else if (context) {
        text.textContent = `Quillet распознает ссылки на выбранные ранее карточки до ${formatDateTime(context.expiresAt)}.`;
        return context.token;
      } else if (text.textContent !== EXPIRED) {
        text.textContent =
          "Связь с подготовленным запросом не найдена. Можно импортировать только новые предложенные карточки.";
      }
      return null;
    },
  };
}
