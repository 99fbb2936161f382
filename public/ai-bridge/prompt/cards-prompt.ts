import type { CardsPromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { CardsContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { formatCount } from "../../ui/count.ts";
import { type CardsFormSettings, createCardsForm } from "./cards-form.ts";
import type { PromptKind } from "./composer.ts";
import { forgetPromptContext, storePromptContext } from "./prompt-context.ts";

export const CARDS_PROMPT: PromptKind<CardsContextPreview, CardsFormSettings, CardsPromptResult> = {
  domain: "cards",
  tourName: "ai-bridge-cards-prompt",
  title: "Какие карточки и ссылки нужны?",
  text: "Опишите желаемый результат. Quillet исключит локальные пути и подготовит текст для выбранной нейросети.",
  promise: "Quillet только подготовит текст. Карточки, ссылки и задачи не изменятся.",
  loadingTitle: "Готовим запрос для карточек",
  resultTexts: {
    fileName: "tamsel-cards-links-prompt-v1.txt",
    promptRows: 22,
    schemaCopyFailure: "Не удалось скопировать автоматически. Текст выделен — скопируйте его вручную.",
    summarize: ({ selectedWorkspaces, selectedCards, includedLinkCount }) =>
      [
        formatCount(selectedWorkspaces.length, "рабочее пространство"),
        formatCount(selectedCards.length, "карточка"),
        formatCount(includedLinkCount, "ссылка"),
      ].join(" · "),
    technicalFacts: ({ omittedUnsafeValueCount, promptContextExpiresAt }) => [
      `Исключено небезопасных значений: ${omittedUnsafeValueCount}`,
      `Подготовленные данные действуют до ${promptContextExpiresAt || "конца сессии"}`,
    ],
  },
  createForm: createCardsForm,
  generate: (api, request, options) => api.createCardsPrompt(request, options),
  onGenerated: storePromptContext,
  onReset: forgetPromptContext,
};
