import {
  CARD_OPERATIONS,
  type CardMappingInput,
  type CardsImportPreview,
} from "../../../../model/ai-bridge/cards-import.ts";
import type { CardsSafeContext } from "../../../../model/ai-bridge/safe-context.ts";
import type { CardRecord, DashboardConfig, WorkspaceRecord } from "../../../../model/dashboard.ts";
import type { TaskState } from "../../../../model/tasks/state.ts";
import { createAiBridgeCardsImportApplyService } from "../../../../src/ai-bridge/cards-import/apply.ts";
import type { CardsImportPayload } from "../../../../src/ai-bridge/cards-import/import-payload.ts";
import { createAiBridgeCardsImportService } from "../../../../src/ai-bridge/cards-import/service.ts";
import { createAiBridgeContextService } from "../../../../src/ai-bridge/context/service.ts";
import { createImportPreviews } from "../../../../src/ai-bridge/import-previews.ts";
import { createAiBridgeCardsPromptRegistryService } from "../../../../src/ai-bridge/prompts/prompt-contexts.ts";
import { createAiBridgePromptService } from "../../../../src/ai-bridge/prompts/service.ts";
import { createRecoveryGate } from "../../../../src/gate/gate.ts";
import { serializeJson, writeTextAtomic } from "../../../../src/storage/atomic-json.ts";
import { createTasksStore } from "../../../../src/tasks/store.ts";

export const cardId = (letter: string) => `card_${letter.repeat(32)}`;

const note = {
  version: 1,
  blocks: [
    {
      type: "paragraph",
      runs: [{ text: "Звонить Ольге до 18:00", bold: false, italic: false, underline: false, size: "normal" }],
    },
  ],
};

/** A project with a note and private addresses, a collection with a local address, and an empty place. */
const WORKSPACES = [
  {
    id: "work",
    title: "Работа",
    icon: "💼",
    blocks: [
      {
        id: cardId("a"),
        title: "Ремонт офиса",
        icon: "🏢",
        kind: "project",
        projectMeta: { status: "active" },
        note,
        links: [
          {
            label: "Смета: C:\\Ремонт\\смета.xlsx",
            type: "url",
            value: "https://docs.example.ru/table?id=17&key=Q7#итог",
          },
          { label: "Сроки", type: "url", value: "https://docs.example.ru/table?id=18" },
          { label: "Чертежи", type: "folder", value: "C:\\Users\\Иван\\Чертежи" },
        ],
      },
      {
        id: cardId("b"),
        title: "Серверная",
        icon: "🖥️",
        kind: "collection",
        links: [{ label: "Роутер", type: "url", value: "http://192.168.1.1/admin" }],
      },
      { id: cardId("c"), title: "Карточка 3", icon: "📦", kind: "collection", links: [] },
    ],
  },
  { id: "home", title: "Дом", icon: "🏡", blocks: [{ id: cardId("7") }, { id: cardId("8") }, { id: cardId("9") }] },
  {
    id: "old",
    title: "Архив",
    icon: "🗄️",
    archived: true,
    blocks: [
      { id: cardId("d"), links: [{ label: "График", type: "url", value: "https://docs.example.ru/table?id=19" }] },
      { id: cardId("e") },
      { id: cardId("f") },
    ],
  },
];

export const dataFolder = "/data";

/** The files as they are before an import; needs a disk in memory. */
export async function prepareData(): Promise<void> {
  writeTextAtomic(
    `${dataFolder}/config.json`,
    serializeJson({ appTitle: "Мой стол", activeWorkspaceId: "work", workspaces: WORKSPACES }),
  );
  const store = startStore();
  await store.mutateTasksState({
    expectedRevision: 1,
    mutate(state) {
      addTask(state, "Выбрать плитку", [cardId("a")]);
      addTask(state, "Заказать кофе", []);
    },
  });
}

export function startStore() {
  const store = createTasksStore({ dataFolder });
  const { status, message } = store.initializeTasksStorage();
  if (status !== "ready") throw new Error(String(message));
  return store;
}

export function startCardsImport() {
  const store = startStore();
  const recoveryGate = createRecoveryGate();
  recoveryGate.enterNormal();
  const promptRegistry = createAiBridgeCardsPromptRegistryService({ recoveryGate });
  const previewRegistry = createImportPreviews<CardsImportPayload>("cards", { recoveryGate });
  const shared = { recoveryGate, previewRegistry };
  const { readTasksContext: contextProvider } = store;
  const service = createAiBridgeCardsImportService({ ...shared, promptRegistry, contextProvider });
  const applyService = createAiBridgeCardsImportApplyService({ ...shared, taskStore: store });
  const contexts = createAiBridgeContextService({ recoveryGate, contextProvider });
  const prompts = createAiBridgePromptService({ recoveryGate, contextProvider, cardsPromptRegistry: promptRegistry });

  /** Makes a request that shows "Работа" with those of its links that aren't hidden, as the assistant sees them. */
  function ask(hiddenLinks: string[] = []) {
    const { binding, catalog } = contexts.createCatalog("cards");
    const selection = {
      workspaceIds: ["work"],
      cardIds: ["a", "b", "c"].map(cardId),
      cardLinkSelectors: catalog.cardLinks
        .filter(({ label }) => !hiddenLinks.includes(label))
        .map(({ selectorId }) => selectorId),
    };
    const options = { includeLocalReferenceMetadata: true };
    const contextRequest = { domain: "cards", binding, selection, options };
    const { context, contextChecksum: expectedContextChecksum } = contexts.createPreview(contextRequest);
    const settings = {
      goal: "Разложи мои ссылки и добавь https://music.example.ru/play?list=7",
      allowedOperations: CARD_OPERATIONS,
      allowEmptyCardProposal: true,
      maxCards: 10,
      maxLinksPerCard: 10,
    };
    const { promptContextToken } = prompts.createCardsPrompt({ contextRequest, expectedContextChecksum, settings });
    /** A shown link as an assistant hands it back, under another title if one is given. */
    const handBack = (label: string, title = label) => {
      const shown = (context as CardsSafeContext).artifacts.cardUrls.find((link) => link.title === label);
      return { ...link(title, shown?.url ?? ""), clientKey: shown?.clientKey ?? "" };
    };
    return { promptContextToken, handBack };
  }

  const preview = (cards: unknown[], promptContextToken: string | null = ask().promptContextToken) =>
    service.createPreview({
      jsonText: JSON.stringify({ schema: "tamsel.cards.import", version: 1, cards }),
      promptContextToken,
    });

  const place = (shown: CardsImportPreview, mappings: CardMappingInput[], lifecycleResolutions: object[] = []) =>
    service.updateMapping({ ...namePreview(shown), mappings, lifecycleResolutions });

  const apply = (shown: CardsImportPreview, confirmDestructiveChanges = true) =>
    applyService.applyPreview({ ...namePreview(shown), confirmApply: true, confirmDestructiveChanges });

  const changeConfig = (mutate: (config: DashboardConfig) => void) =>
    store.mutateConfigAndTasks({
      allowAnyTaskRevision: true,
      expectedConfigChecksum: store.readTasksContext().configChecksum,
      mutate,
    });

  /** Changes "Работа" as the user would. */
  const change = (edit: (workspace: WorkspaceRecord) => void) =>
    changeConfig(({ workspaces: [work] }) => {
      if (work) edit(work);
    });

  const fill = (links: Record<number, [label: string, value: string][]>) =>
    change(({ blocks }) => {
      for (const [slot, entries] of Object.entries(links)) {
        const card = blocks[Number(slot) - 1] as CardRecord;
        card.links = entries.map(([label, value]) => ({ label, type: value.includes("\\") ? "folder" : "url", value }));
      }
    });

  const readCard = (slot: number) => store.readTasksContext().config.workspaces[0]?.blocks[slot - 1] as CardRecord;

  return {
    store,
    recoveryGate,
    previewRegistry,
    service,
    ask,
    preview,
    place,
    apply,
    changeConfig,
    change,
    fill,
    readCard,
  };
}

export const allAgreed = {
  referenceTargetMismatch: true,
  destructiveReplace: true,
  kindChange: true,
  projectStatusChange: true,
};

/** The placement of a proposal in "Работа", with every consent. */
export const putInto = (slot: number, clientKey = "CARD"): CardMappingInput => ({
  clientKey,
  included: true,
  target: { workspaceId: "work", slot },
  acknowledgements: allAgreed,
});

export const link = (title: string, url: string) => ({
  clientKey: Buffer.from(title).toString("base64url"),
  title,
  linkType: "url",
  url,
});

/** A new collection, or whatever the given members make of it. */
export const proposal = (members: object = {}) => ({
  clientKey: "CARD",
  intendedOperation: "propose_new_card",
  referenceCardRef: null,
  cardType: "collection",
  title: "Полезное",
  icon: "🔗",
  project: null,
  links: [],
  ...members,
});

function namePreview({ previewToken, checksums }: CardsImportPreview) {
  return { previewToken, expectedPreviewChecksum: checksums.previewChecksum };
}

function addTask(state: TaskState, title: string, projectIds: string[]): void {
  const time = "2030-01-15T10:00:00.000Z";
  const number = state.nextTaskNumber;
  state.nextTaskNumber += 1;
  state.tasks.push({
    id: `task_${String(number).padStart(32, "0")}`,
    number,
    title,
    description: "",
    statusId: state.settings.defaultStatusId,
    priority: "normal",
    projectIds,
    dates: { startDate: null, dueDate: null, releaseDate: null },
    rank: number * 1000,
    attachments: [],
    previousStatusId: null,
    createdAt: time,
    updatedAt: time,
    statusChangedAt: time,
    completedAt: null,
    trashedAt: null,
  });
  for (const id of projectIds) {
    state.projectAppearance[id] = { color: "pink", lastKnownTitle: "", lastKnownIcon: "", detached: false };
  }
}
