import assert from "node:assert/strict";
import test from "node:test";
import { CONTEXT_OPTION_DEFAULTS, type ContextOptions } from "../../../../model/ai-bridge/context.ts";
import type { ContextWarning } from "../../../../model/ai-bridge/safe-context.ts";
import type { CardRecord, WorkspaceRecord } from "../../../../model/dashboard.ts";
import type { TaskRecord } from "../../../../model/tasks/state.ts";
import { createCardsArtifacts } from "../../../../src/ai-bridge/context/cards-artifacts.ts";

const shop = `card_${"a".repeat(32)}`;
const unknown = `card_${"b".repeat(32)}`;

const card: CardRecord = {
  id: shop,
  title: "Магазин",
  icon: "🛒",
  kind: "project",
  projectMeta: { status: "paused" },
  links: [
    { label: "Админка", type: "url", value: "http://localhost:8080/admin" },
    { label: "Сайт", type: "url", value: "https://shop.example.com/sale?token=1" },
    { label: "Макеты", type: "folder", value: "C:\\\\Users\\\\Ivan\\\\Макеты" },
  ],
};
const workspace = { raw: { id: "work", title: "Работа", icon: "💼", blocks: [card] } as WorkspaceRecord };
const selected = { raw: card, workspace };
const tasks = [
  { title: "Скидки", projectIds: [unknown, shop] },
  { title: "Прочее", projectIds: [] },
] as unknown as TaskRecord[];

function describe(options: Partial<ContextOptions>) {
  const warnings: ContextWarning[] = [];
  const result = createCardsArtifacts({
    config: { activeWorkspaceId: "work" },
    state: { projectAppearance: {}, tasks },
    workspaces: [workspace],
    cards: [selected],
    links: card.links.map((raw, linkIndex) => ({ ownName: `own_${linkIndex}`, raw, card: selected, linkIndex })),
    tasks: tasks.slice(0, 1),
    options: { ...CONTEXT_OPTION_DEFAULTS.cards, ...options },
    warnings,
  });
  return { ...result, warnings };
}

test("selected cards are told without identifiers, local targets and unsafe addresses", () => {
  const { artifacts, omittedUnsafeValueCount, includedLinkCount, warnings } = describe({
    includeProjectColors: true,
    includeProjectRelationSummary: true,
  });
  assert.deepEqual(artifacts, {
    workspaces: [{ workspaceRef: "W1", title: "Работа", icon: "💼", isCurrent: true }],
    cards: [
      {
        cardRef: "C1",
        workspaceRef: "W1",
        storedKind: "project",
        linkCount: 3,
        title: "Магазин",
        icon: "🛒",
        project: { status: "paused", color: null, relatedTaskCount: 1 },
      },
    ],
    cardUrls: [
      {
        linkRef: "L2",
        sourceCardRef: "C1",
        order: 2,
        title: "Сайт",
        clientKey: "own_1",
        type: "url",
        url: "https://shop.example.com/sale",
      },
    ],
    localReferences: [
      {
        linkRef: "L3",
        sourceCardRef: "C1",
        order: 3,
        title: "Макеты",
        referenceType: "local_folder",
        localReference: true,
        targetOmitted: true,
      },
    ],
    relatedTasks: [{ taskRef: "T1", title: "Скидки", projectCardRefs: ["C1"] }],
  });
  assert.deepEqual([omittedUnsafeValueCount, includedLinkCount], [2, 2]);
  assert.deepEqual(
    warnings.map(({ code, field }) => `${code} ${field}`),
    [
      "AI_CARDS_CONTEXT_URL_OMITTED artifacts.links.L1.url",
      "AI_CONTEXT_URL_COMPONENTS_REMOVED artifacts.links.L2.url",
      "AI_CARDS_CONTEXT_LOCAL_TARGET_OMITTED artifacts.links.L3",
    ],
  );
});

test("what the user does not allow is missing", () => {
  const { artifacts } = describe({
    includeWorkspaceMetadata: false,
    includeCardMetadata: false,
    includeProjectStatuses: false,
  });
  assert.deepEqual(artifacts.workspaces, [{ workspaceRef: "W1", isCurrent: true }]);
  assert.deepEqual(artifacts.cards, [{ cardRef: "C1", workspaceRef: "W1", storedKind: "project", linkCount: 3 }]);
  assert.deepEqual(artifacts.relatedTasks, []);
});
