import assert from "node:assert/strict";
import { test } from "node:test";
import { normalizeConfig, normalizeProjectBlock, normalizeWorkspacesConfig } from "../../model/normalize-config.ts";
import { createWorkspaceId } from "../../model/workspace-ids.ts";

const tracker = { enabled: false, title: "Tamsel Tasks", icon: "✓" };
const card = (n: number) => ({ title: `Карточка ${n}`, icon: "📦", kind: "collection", links: [] });

/** Also compares the order of members: stored documents are told apart by their texts. */
function assertSameText(actual: unknown, expected: unknown): void {
  assert.equal(JSON.stringify(actual, null, 1), JSON.stringify(expected, null, 1));
}

test("nothing gives the document of a first start", () => {
  const first = {
    appTitle: "Tamsel Quillet",
    activeWorkspaceId: "main",
    workspaces: [{ id: "main", title: "Main", icon: "🌙", blocks: [card(1), card(2), card(3)] }],
    taskTracker: tracker,
  };
  for (const given of [{}, null, [], "text", { workspaces: [], blocks: "x" }])
    assertSameText(normalizeConfig(given), first);
});

test("records keep the order of their members, what they lacked comes last", () => {
  const given = {
    workspaces: [
      {
        blocks: [
          {
            extra: 1,
            links: [{ value: " notes.txt ", label: "  ", type: "", rank: 2 }, null, 7],
            kind: "project",
            id: "card_x",
          },
          { projectMeta: { color: "x", status: "odd" }, kind: "Project", title: " Дом " },
        ],
        archived: true,
        title: "  Deep   Work ",
      },
    ],
    taskTracker: { enabled: "false", more: 1 },
    custom: { kept: true },
    blocks: [{ title: "legacy" }],
  };
  const before = JSON.stringify(given);
  assertSameText(normalizeConfig(given), {
    custom: { kept: true },
    appTitle: "Tamsel Quillet",
    activeWorkspaceId: "deep-work",
    workspaces: [
      {
        blocks: [
          {
            extra: 1,
            links: [{ value: "notes.txt", label: "", type: "url", rank: 2 }],
            kind: "project",
            id: "card_x",
            title: "Карточка 1",
            icon: "📦",
            projectMeta: { status: "active" },
          },
          {
            projectMeta: { color: "x", status: "active" },
            kind: "collection",
            title: " Дом ",
            icon: "📦",
            links: [],
          },
          card(3),
        ],
        archived: true,
        title: "Deep Work",
        id: "deep-work",
        icon: "🌙",
      },
    ],
    taskTracker: { ...tracker, enabled: true },
  });
  assert.equal(JSON.stringify(given), before);
});

test("workspaces get titles and identifiers of their own, and no stored identifier changes", () => {
  const workspaces = [
    { title: "Work" },
    { title: "work" },
    { title: "Work 1" },
    { title: "!!!" },
    { id: "work", title: "" },
  ];
  const named = normalizeConfig({ workspaces }).workspaces.map(({ id, title }) => [id, title]);
  assert.deepEqual(named, [
    ["work-2", "Work"],
    ["work-3", "work 1"],
    ["work-1", "Work 1 1"],
    ["workspace-4", "!!!"],
    ["work", "Workspace"],
  ]);
  const ids = ["  Work / Home ", "Проект Ёлка 2025", "Café", "  "].map((title) => createWorkspaceId(title, 4));
  assert.deepEqual(ids, ["work-home", "проект-ёлка-2025", "caf", "workspace-5"]);
});

test("a card loses a blank note, and members that name prototypes do no harm", () => {
  const blank = { blocks: [{ type: "paragraph", runs: [{ text: " \n" }] }] };
  assertSameText(normalizeProjectBlock({ note: blank, projectMeta: [] }, 1), card(2));
  const hostile = JSON.parse(
    '{"__proto__": {"title": "x"}, "title": {"toString": 1}, "links": [{"label": {"toString": 1}}]}',
  );
  const normalized = normalizeProjectBlock(hostile, 0);
  assert.equal(Object.getPrototypeOf(normalized), Object.prototype);
  assert.equal(normalized.links[0]?.label, '{"toString":1}');
  assert.equal(normalized.title, "Карточка 1");
});

test("the page changes its copy in place, keeps links as they are and shows an open workspace", () => {
  const links = [{ label: "", type: "url", value: " под правкой " }];
  const given = {
    activeWorkspaceId: "old",
    workspaces: [
      { id: "old", title: "Old", archived: true, blocks: [{ links }] },
      { id: "new", title: "New" },
    ],
    taskTracker: { enabled: true },
    blocks: [],
  };
  const page = normalizeWorkspacesConfig(given);
  assert.equal(page, given);
  assert.equal(page.workspaces[0]?.blocks[0]?.links, links);
  assert.equal(page.activeWorkspaceId, "new");
  assert.deepEqual(page.taskTracker, { enabled: true });
  assert.equal("blocks" in page || "appTitle" in page, false);
  assert.equal(normalizeConfig({ ...given, activeWorkspaceId: "old" }).activeWorkspaceId, "old");

  const once = JSON.stringify(page);
  assert.equal(JSON.stringify(normalizeWorkspacesConfig(page)), once);
});
