import assert from "node:assert/strict";
import test from "node:test";
import type { ContextCatalogLists } from "../../../model/ai-bridge/context.ts";
import type { CatalogItem, GroupKey } from "../../../public/ai-bridge/context/groups.ts";
import { createSelection } from "../../../public/ai-bridge/context/selection.ts";

/** Two workspaces with a card each; the first card has a web link and a folder, and a task of its own. */
function createCatalog() {
  const link = (selectorId: string, localReference: boolean) => ({
    ...{ selectorId, localReference, cardId: "site", cardTitle: "Сайт", workspaceId: "studio", available: true },
  });
  const lists = {
    tasks: [
      { selectorId: "task-1", projectIds: ["site"] },
      { selectorId: "task-2", projectIds: ["repair"] },
    ],
    projects: [],
    workspaces: [{ selectorId: "studio", current: true }, { selectorId: "home" }],
    cards: [
      { selectorId: "site", workspaceId: "studio" },
      { selectorId: "repair", workspaceId: "home" },
    ],
    cardLinks: [link("web", false), link("folder", true)],
    cardUrls: [],
    taskAttachments: [],
  };
  return lists as unknown as ContextCatalogLists;
}

function openSelection() {
  const catalog = createCatalog();
  const selection = createSelection("cards");
  selection.useCatalog(catalog);
  const group = (key: GroupKey) => {
    const found = selection.groups.find((candidate) => candidate.key === key);
    assert.ok(found);
    return found;
  };
  const tick = (key: GroupKey, id: string, isTicked = true) => {
    const item = catalog[key].find(({ selectorId }) => selectorId === id) as CatalogItem;
    selection.tick(group(key), item, isTicked);
  };
  const chosen = () => Object.values(selection.toPayload().selection).flat().filter(Boolean);
  return { catalog, selection, group, tick, chosen };
}

test("a link brings its card and workspace along, and goes with them", () => {
  const { selection, tick, chosen } = openSelection();
  assert.deepEqual(chosen(), ["studio"], "the workspace that is open");
  tick("workspaces", "studio", false);
  tick("cardLinks", "web");
  selection.setOption("includeProjectRelationSummary", true);
  tick("tasks", "task-1");
  assert.deepEqual(chosen(), ["task-1", "studio", "site", "web"]);
  tick("workspaces", "studio", false);
  assert.deepEqual(chosen(), []);
});

test("what may not be told is neither offered nor kept", () => {
  const { selection, group, chosen } = openSelection();
  const links = group("cardLinks");
  selection.tickAll(group("cards"));
  selection.tickAll(links);
  selection.tickAll(group("tasks"));
  assert.deepEqual(chosen(), ["studio", "site", "web"]);
  selection.setOption("includeLocalReferenceMetadata", true);
  selection.tickAll(links);
  assert.equal(selection.countIn(links), 2);
  selection.setOption("includeLocalReferenceMetadata", false);
  assert.equal(selection.countIn(links), 1);
});

test("a choice goes on with newer data as far as they still have it", () => {
  const { catalog, selection, tick, chosen } = openSelection();
  tick("cards", "site");
  tick("cards", "repair");
  const newer = { ...catalog, cards: catalog.cards.filter(({ selectorId }) => selectorId !== "site") };
  selection.useCatalog(newer);
  assert.deepEqual(chosen(), ["home", "studio", "repair"]);
});
