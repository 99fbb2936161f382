import type { CardMappingInput, CardsImportPreview } from "../../../../model/ai-bridge/cards-import.ts";
import type { ValidatedContextRequest } from "../../../../model/ai-bridge/context.ts";
import type { CardRecord, WorkspaceRecord } from "../../../../model/dashboard.ts";
import type { TaskState } from "../../../../model/tasks/state.ts";
import type { CardsImportConstraints } from "../../../../src/ai-bridge/answers/cards-schema.ts";
import { createAiBridgeCardsImportApplyService } from "../../../../src/ai-bridge/cards-import/apply.ts";
import type { CardsImportPayload } from "../../../../src/ai-bridge/cards-import/import-payload.ts";
import { createAiBridgeCardsImportService } from "../../../../src/ai-bridge/cards-import/service.ts";
import { listCardReferences } from "../../../../src/ai-bridge/context/card-references.ts";
import { createSnapshot } from "../../../../src/ai-bridge/context/snapshot.ts";
import { createImportPreviews } from "../../../../src/ai-bridge/import-previews.ts";
import { createAiBridgeCardsPromptRegistryService } from "../../../../src/ai-bridge/prompts/prompt-contexts.ts";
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

type Constraints = Partial<CardsImportConstraints>;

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
  const service = createAiBridgeCardsImportService({
    ...shared,
    promptRegistry,
    contextProvider: store.readTasksContext,
  });
  const applyService = createAiBridgeCardsImportApplyService({ ...shared, taskStore: store });

  /** What a prompt leaves behind that has shown the cards of "Работа" and those of their links that aren't hidden. */
  function promise(constraints: Constraints = {}, hiddenLinks: string[] = []): string {
    const snapshot = createSnapshot(store.readTasksContext());
    const cardIds = ["a", "b", "c"].map(cardId);
    const links = [...snapshot.cardLinks.values()].filter(({ raw }) => !hiddenLinks.includes(raw.label));
    const selection = { cardIds, cardLinkSelectors: links.map(({ selectorId }) => selectorId) };
    const checksum = "0".repeat(64);
    const { token } = promptRegistry.create({
      registryVersion: 1,
      domain: "cards",
      goal: "Разложи мои ссылки",
      binding: snapshot.binding,
      contextChecksum: checksum,
      schemaChecksum: checksum,
      settingsChecksum: checksum,
      promptChecksum: checksum,
      referenceMapChecksum: checksum,
      cardReferences: listCardReferences(snapshot, {
        selection,
        options: { includeProjectStatuses: true },
      } as ValidatedContextRequest),
      constraints: {
        allowedOperations: [
          "propose_new_card",
          "update_existing_card",
          "add_links_to_existing_card",
          "propose_empty_card",
        ],
        cardRefs: ["C1", "C2", "C3"],
        projectStatuses: ["active", "paused"],
        maxCards: 10,
        maxLinksPerCard: 10,
        allowEmptyCardProposal: true,
        ...constraints,
      },
    });
    return token;
  }

  const preview = (cards: unknown[], promptContextToken: string | null = promise()) =>
    service.createPreview({
      jsonText: JSON.stringify({ schema: "tamsel.cards.import", version: 1, cards }),
      promptContextToken,
    });

  const place = (shown: CardsImportPreview, mappings: CardMappingInput[], lifecycleResolutions: object[] = []) =>
    service.updateMapping({ ...namePreview(shown), mappings, lifecycleResolutions });

  const apply = (shown: CardsImportPreview, confirmDestructiveChanges = true) =>
    applyService.applyPreview({ ...namePreview(shown), confirmApply: true, confirmDestructiveChanges });

  /** Changes "Работа" as the user would. */
  const change = (edit: (workspace: WorkspaceRecord) => void) =>
    store.mutateConfigAndTasks({
      allowAnyTaskRevision: true,
      expectedConfigChecksum: store.readTasksContext().configChecksum,
      mutate: ({ workspaces: [work] }) => {
        if (work) edit(work);
      },
    });

  const fill = (links: Record<number, [label: string, value: string][]>) =>
    change(({ blocks }) => {
      for (const [slot, entries] of Object.entries(links)) {
        const card = blocks[Number(slot) - 1] as CardRecord;
        card.links = entries.map(([label, value]) => ({ label, type: value.includes("\\") ? "folder" : "url", value }));
      }
    });

  const readCard = (slot: number) => store.readTasksContext().config.workspaces[0]?.blocks[slot - 1] as CardRecord;

  return { store, recoveryGate, previewRegistry, service, promise, preview, place, apply, change, fill, readCard };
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
