/** Versions, names and fixed lists that both sides of the AI bridge agree on. */

export const AI_BRIDGE_FOUNDATION_VERSION = 1;
export const AI_BRIDGE_CONTEXT_SCHEMA = "tamsel.ai.context";
export const AI_BRIDGE_CONTEXT_VERSION = 1;
export const AI_BRIDGE_CATALOG_VERSION = 1;
export const AI_BRIDGE_PROMPT_VERSION = 1;
export const AI_BRIDGE_IMPORT_PREVIEW_VERSION = 1;
export const AI_BRIDGE_CARDS_IMPORT_PREVIEW_VERSION = 1;
export const AI_BRIDGE_MAX_CARD_SLOTS = 3;

export const AI_BRIDGE_ALLOWED_URL_PROTOCOLS = Object.freeze(["http:", "https:"] as const);
export const AI_BRIDGE_DOMAINS = Object.freeze(["tasks", "cards"] as const);
export type AiBridgeDomain = (typeof AI_BRIDGE_DOMAINS)[number];

export interface AiBridgeAction {
  id: string;
  domain: AiBridgeDomain;
  kind: "prompt" | "import";
  title: string;
  description: string;
  availableFromStage: number;
}

export const AI_BRIDGE_ACTIONS: readonly Readonly<AiBridgeAction>[] = [
  {
    id: "generate-task-prompt",
    domain: "tasks",
    kind: "prompt",
    title: "Подготовить запрос для задач",
    description: "Quillet соберёт запрос, который подойдёт для любой нейросети.",
    availableFromStage: 3,
  },
  {
    id: "import-tasks",
    domain: "tasks",
    kind: "import",
    title: "Проверить и импортировать задачи",
    description: "Вставьте ответ нейросети, проверьте будущие изменения и подтвердите импорт.",
    availableFromStage: 4,
  },
  {
    id: "generate-cards-prompt",
    domain: "cards",
    kind: "prompt",
    title: "Подготовить запрос для карточек и ссылок",
    description: "Quillet соберёт запрос для создания или обновления карточек и веб-ссылок.",
    availableFromStage: 6,
  },
  {
    id: "import-cards",
    domain: "cards",
    kind: "import",
    title: "Проверить и импортировать карточки",
    description: "Вставьте ответ нейросети, выберите места карточек и подтвердите изменения.",
    availableFromStage: 7,
  },
];
