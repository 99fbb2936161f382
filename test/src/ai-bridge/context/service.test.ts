import assert from "node:assert/strict";
import test from "node:test";
import type { ContextPreviewRequest } from "../../../../model/ai-bridge/context.ts";
import { normalizeConfig } from "../../../../model/normalize-config.ts";
import { createInitialTasksState } from "../../../../model/tasks/defaults.ts";
import { normalizeAndValidateTasksState } from "../../../../model/tasks/validate.ts";
import { createAiBridgeContextService } from "../../../../src/ai-bridge/context/service.ts";
import { createRecoveryGate } from "../../../../src/gate/gate.ts";

const cardId = (letter: string) => `card_${letter.repeat(32)}`;
const taskId = (number: number) => `task_${String(number).repeat(32)}`;
const [shop, notes, blog, old, gone] = ["a", "b", "c", "d", "e"].map(cardId) as [
  string,
  string,
  string,
  string,
  string,
];

const link = (label: string, value: string, type = "url") => ({ label, value, type });
const config = normalizeConfig({
  activeWorkspaceId: "main",
  workspaces: [
    {
      id: "main",
      title: "Главное",
      blocks: [
        {
          id: shop,
          title: "Магазин",
          icon: "🛒",
          kind: "project",
          links: [link("Сайт", "https://shop.example/a?b=1")],
        },
        {
          id: notes,
          title: "Ссылки",
          links: [link("Админка", "http://localhost"), link("Макеты", "D:\\Ivan", "folder")],
        },
        { id: blog, title: "Блог", kind: "project" },
      ],
    },
    {
      id: "old",
      title: "Старое",
      archived: true,
      blocks: [{ id: old, title: "Архив", kind: "project" }, { id: cardId("1") }, { id: cardId("2") }],
    },
  ],
});

const time = "2026-01-10T10:00:00.000Z";
const task = (number: number, members: object = {}) => ({
  id: taskId(number),
  number,
  title: `Задача ${number}`,
  description: "",
  statusId: "status_to_do",
  priority: "normal",
  projectIds: [],
  dates: { startDate: null, dueDate: null, releaseDate: null },
  rank: 10_000 - number,
  attachments: [],
  createdAt: time,
  updatedAt: time,
  statusChangedAt: time,
  ...members,
});
const attachment = (letter: string, type: string, target: string) => {
  return { id: `attachment_${letter.repeat(32)}`, type, title: "План", target, createdAt: time };
};

function createState() {
  const initial = createInitialTasksState();
  initial.settings.dateFields.dueDate.enabled = false;
  const appearance = { color: "cyan", lastKnownTitle: "", lastKnownIcon: "", detached: false };
  return normalizeAndValidateTasksState(
    {
      ...initial,
      nextTaskNumber: 5,
      projectAppearance: {
        [shop]: { ...appearance, lastKnownTitle: "Магазин", lastKnownIcon: "🛒" },
        [blog]: { ...appearance, lastKnownTitle: "Блог", lastKnownIcon: "📦" },
        [gone]: { ...appearance, lastKnownTitle: "Исчезнувший", lastKnownIcon: "📦", detached: true },
      },
      tasks: [
        task(1, {
          statusId: "status_backlog",
          dates: { startDate: "2026-02-01", dueDate: "2026-02-02", releaseDate: null },
        }),
        task(2, { projectIds: [gone, shop, blog] }),
        task(3, {
          description: "Пароль: qwerty, папка C:\\Users\\Ivan Petrov\\x",
          attachments: [
            attachment("a", "local_file", "C:\\Users\\Ivan\\План.PDF"),
            attachment("b", "url", "https://docs.example/x"),
            attachment("c", "url", "http://10.0.0.1/"),
          ],
        }),
      ],
    },
    { config },
  );
}

function start() {
  const gate = createRecoveryGate();
  gate.enterNormal();
  const data = { config, configChecksum: "a".repeat(64), state: createState() };
  const service = createAiBridgeContextService({ recoveryGate: gate, contextProvider: () => data });
  const { binding, catalog } = service.createCatalog("cards");
  const request = (domain: string, selection: object, options = {}) =>
    ({ domain, binding, selection, options }) as ContextPreviewRequest;
  return { gate, data, service, binding, catalog, request };
}

test("each domain offers what it can use", () => {
  const { service, catalog } = start();
  const tasks = service.createCatalog(" tasks ");
  assert.deepEqual(tasks.minimalContext, {
    targetContract: { name: "tamsel.tasks.import", version: 1 },
    statusCount: 8,
    priorities: ["low", "normal", "high", "critical"],
    enabledDateFields: ["startDate", "releaseDate"],
  });
  assert.deepEqual(
    tasks.catalog.projects.map(({ title, assignable, detached }) => [title, assignable, detached]),
    [
      ["Архив", false, false],
      ["Блог", true, false],
      ["Исчезнувший", false, true],
      ["Магазин", true, false],
    ],
  );
  assert.deepEqual(
    catalog.projects.map(({ title }) => title),
    ["Блог", "Магазин"],
  );
  // By status, then by rank.
  assert.deepEqual(
    catalog.tasks.map(({ displayNumber, statusLabel }) => `${displayNumber} ${statusLabel}`),
    ["TASK-1 Backlog", "TASK-3 To do", "TASK-2 To do"],
  );
  assert.deepEqual([tasks.catalog.cards.length, tasks.catalog.cardLinks.length, catalog.cards.length], [6, 0, 3]);
  assert.deepEqual(
    catalog.cardLinks.map((entry) => [
      entry.available,
      entry.displayUrl ?? entry.unavailableReason,
      entry.localReference,
    ]),
    [
      [true, "https://shop.example/a", false],
      [false, "private_host", false],
      [true, null, true],
    ],
  );
  assert.throws(() => service.createCatalog(undefined), { code: "AI_BRIDGE_DOMAIN_INVALID" });
});

test("the context of tasks tells what was selected, and nothing private", () => {
  const { service, catalog, request } = start();
  const { taskAttachments } = catalog;
  const selection = {
    taskIds: [taskId(1), taskId(2), taskId(3)],
    projectIds: [blog, gone, shop],
    cardIds: [shop],
    cardLinkSelectors: [catalog.cardLinks[0]?.selectorId],
    taskAttachmentSelectors: [taskAttachments[0]?.selectorId, taskAttachments[1]?.selectorId],
  };
  const preview = service.createPreview(request("tasks", selection));
  assert.equal(preview.context.domain, "tasks");
  const { artifacts } = preview.context;
  const base = { description: "", statusRef: "status_to_do", priority: "normal", projectRefs: [], dates: {} };
  assert.deepEqual(artifacts, {
    tasks: [
      {
        ...base,
        taskRef: "task_001",
        title: "Задача 1",
        statusRef: "status_backlog",
        dates: { startDate: "2026-02-01" },
      },
      {
        ...base,
        taskRef: "task_002",
        title: "Задача 3",
        description: "Пароль=[redacted-secret], папка [redacted-path]",
      },
      { ...base, taskRef: "task_003", title: "Задача 2", projectRefs: ["detached_project_002", shop, blog] },
    ],
    projects: [
      { ...project("Блог"), projectRef: blog },
      {
        ...project("Исчезнувший"),
        projectRef: "detached_project_002",
        assignable: false,
        detached: true,
        projectStatus: null,
      },
      { ...project("Магазин"), projectRef: shop, icon: "🛒" },
    ],
    workspaces: [],
    cards: [{ cardRef: "card_001", title: "Магазин", icon: "🛒", kind: "project", slot: 1, projectStatus: "active" }],
    cardUrls: [{ sourceCardRef: "card_001", label: "Сайт", ...address("shop.example", "/a") }],
    taskAttachments: [
      { sourceTaskRef: "task_002", type: "local_file", title: "План", targetOmitted: true, extension: ".pdf" },
      { sourceTaskRef: "task_002", type: "url", title: "План", ...address("docs.example", "/x") },
    ],
  });
  assert.deepEqual(preview.metrics.artifactCount, 10);
  assert.deepEqual(
    preview.warnings.map(({ code, field }) => `${code} ${field.replace(/_[\da-f]{24}/, "")}`),
    [
      "AI_CONTEXT_TEXT_SANITIZED artifacts.tasks.task_002.description",
      "AI_CONTEXT_URL_COMPONENTS_REMOVED artifacts.cardUrls.cardlink.url",
    ],
  );

  const related = service.createPreview(request("tasks", { taskIds: [taskId(2)], includeRelatedProjects: true }));
  const unrelated = service.createPreview(request("tasks", { taskIds: [taskId(2)], projectIds: [shop] }));
  assert.equal(related.context.domain === "tasks" && related.context.artifacts.projects.length, 3);
  assert.deepEqual(unrelated.context.domain === "tasks" && unrelated.context.artifacts.tasks[0], {
    ...base,
    taskRef: "task_003",
    title: "Задача 2",
    projectRefs: [shop],
    projectRelationsOmitted: true,
  });
});

const project = (title: string) => {
  return { title, icon: "📦", assignable: true, archived: false, detached: false, projectStatus: "active" };
};
const address = (hostname: string, pathname: string) => {
  return { protocol: "https:", hostname, pathname, displayUrl: `https://${hostname}${pathname}`, pathOmitted: false };
};

test("a selection that does not hold together is refused", () => {
  const { service, catalog, request, binding, data } = start();
  const [, localhost, folder] = catalog.cardLinks.map(({ selectorId }) => selectorId) as [string, string, string];
  const privateAttachment = catalog.taskAttachments[2]?.selectorId;
  const main = { workspaceIds: ["main"], cardIds: [shop, notes] };
  const cases: [string, object, string, object?][] = [
    ["tasks", { taskIds: ["toString"] }, "AI_BRIDGE_CONTEXT_SELECTOR_NOT_FOUND"],
    ["tasks", { cardLinkSelectors: [folder] }, "AI_BRIDGE_CONTEXT_URL_FORBIDDEN"],
    ["tasks", { taskAttachmentSelectors: [privateAttachment] }, "AI_BRIDGE_CONTEXT_URL_FORBIDDEN"],
    ["cards", { taskAttachmentSelectors: ["x"] }, "AI_BRIDGE_CONTEXT_SELECTOR_NOT_FOUND"],
    ["cards", { workspaceIds: ["x"], cardIds: ["x"] }, "AI_CARDS_CONTEXT_WORKSPACE_NOT_FOUND"],
    ["cards", { workspaceIds: ["old"], cardIds: [shop] }, "AI_CARDS_CONTEXT_WORKSPACE_ARCHIVED"],
    ["cards", { cardIds: [shop] }, "AI_CARDS_CONTEXT_CARD_WORKSPACE_MISMATCH"],
    ["cards", { ...main, cardIds: [shop], cardLinkSelectors: [localhost] }, "AI_CARDS_CONTEXT_LINK_CARD_MISMATCH"],
    ["cards", { ...main, cardLinkSelectors: [folder] }, "AI_CARDS_CONTEXT_LOCAL_REFERENCE_NOT_ENABLED"],
    ["cards", { ...main, taskIds: [taskId(2)] }, "AI_CARDS_CONTEXT_TASK_METADATA_NOT_ENABLED"],
    [
      "cards",
      { ...main, taskIds: [taskId(3)] },
      "AI_CARDS_CONTEXT_TASK_CARD_MISMATCH",
      { includeProjectRelationSummary: true },
    ],
  ];
  for (const [domain, selection, code, options] of cases) {
    assert.throws(() => service.createPreview(request(domain, selection, options)), { code });
  }

  data.state.revision += 1;
  assert.throws(() => service.createPreview(request("tasks", { taskIds: ["x"] })), {
    code: "AI_BRIDGE_CONTEXT_STALE",
    statusCode: 409,
    details: { expectedTaskRevision: binding.taskRevision, actualTaskRevision: binding.taskRevision + 1 },
  });
});

test("a context that is too large is refused, and a large one told", () => {
  const { service, data } = start();
  const fill = (length: number) => {
    data.state.tasks = Array.from({ length: 50 }, (_, index) => {
      const [first] = createState().tasks;
      return { ...(first as NonNullable<typeof first>), id: `task_${index}`, description: "я".repeat(length) };
    });
    const { binding, catalog } = service.createCatalog("tasks");
    const taskIds = catalog.tasks.map(({ selectorId }) => selectorId);
    return service.createPreview({ domain: "tasks", binding, selection: { taskIds } });
  };
  assert.deepEqual(fill(100).warnings, []);
  assert.deepEqual(
    fill(1000).warnings.map(({ code }) => code),
    ["AI_CONTEXT_SOFT_LIMIT_EXCEEDED"],
  );
  assert.throws(() => fill(2000), { code: "AI_BRIDGE_CONTEXT_TOO_LARGE", statusCode: 413 });
});

test("a closed gate refuses before anything is read", () => {
  const { gate, service } = start();
  gate.enterRecovery();
  for (const [operation, ask] of [
    ["ai_bridge_context_catalog", () => service.createCatalog("?")],
    ["ai_bridge_context_preview", () => service.createPreview(null)],
  ] as const) {
    assert.throws(ask, ({ code, details }) => {
      assert.deepEqual(
        [code, details.operation, details.capability],
        ["RECOVERY_GATE_BLOCKED", operation, "aiBridgePrompt"],
      );
      return true;
    });
  }
});
