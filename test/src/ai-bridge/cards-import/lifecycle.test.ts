import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import type { CardMappingView, CardsImportPreview } from "../../../../model/ai-bridge/cards-import.ts";
import { replaceDisk } from "../../../../src/storage/disk.ts";
import { createMemoryDisk } from "../../storage/memory-disk.ts";
import { cardId, prepareData, proposal, putInto, startCardsImport } from "./set-up.ts";

let restoreDisk: () => void;
beforeEach(async () => {
  restoreDisk = replaceDisk(createMemoryDisk());
  await prepareData();
});
afterEach(() => restoreDisk());

const [office, server] = [cardId("a"), cardId("b")];
const project = { cardType: "project", project: { status: "paused" } };
const decide = (resolutionRef: string, action: string, replacementProjectRef?: string) => ({
  resolutionRef,
  action,
  replacementProjectRef,
});
const decisionsOf = ({ lifecycle }: CardsImportPreview) =>
  lifecycle.disappearingProjects.map(({ projectId, selectedResolution }) => [projectId, selectedResolution?.action]);

test("a project whose card is replaced leaves its tasks as the user decides, and may come back", async () => {
  const cards = startCardsImport();
  const readTask = () => cards.store.readTasksContext().state.tasks[0];
  const first = cards.preview([proposal({ clientKey: "A" }), proposal({ clientKey: "B", ...project })]);
  const open = cards.place(first, [putInto(1, "A")]);
  assert.deepEqual([open.state, open.lifecycle.unresolvedCount], ["conflict", 1]);
  await assert.rejects(cards.apply(open), { code: "AI_CARDS_APPLY_LIFECYCLE_RESOLUTION_INVALID", statusCode: 422 });

  const second = cards.preview([proposal({ clientKey: "A" }), proposal({ clientKey: "B", ...project })]);
  const kept = cards.place(second, [putInto(1, "A")], [decide("R1", "keep")]);
  assert.deepEqual([kept.state, kept.binding.tasksBindingRequired], ["ready", true]);
  const keptResult = await cards.apply(kept);
  assert.deepEqual([keptResult.summary.projectsDisappeared, keptResult.reload.tasks], [1, true]);
  assert.deepEqual(readTask()?.projectIds, [office]);

  const back = cards.place(cards.preview([proposal(project)]), [putInto(1)]);
  assert.deepEqual(back.lifecycle.appearingProjects, [
    {
      projectId: office,
      title: "Полезное",
      icon: "🔗",
      automaticReattachTaskCount: 1,
      colorStrategy: "reuse_detached_appearance",
      color: "pink",
    },
  ]);
  assert.equal((await cards.apply(back)).summary.tasksReattached, 1);

  const replaced = cards.place(
    cards.preview([proposal({ clientKey: "A" }), proposal({ clientKey: "B", ...project })]),
    [putInto(1, "A"), putInto(2, "B")],
    [decide("R1", "replace", "P1")],
  );
  const { summary } = await cards.apply(replaced);
  assert.deepEqual([summary.tasksReplaced, summary.projectsAppeared, summary.projectsDisappeared], [1, 1, 1]);
  assert.deepEqual(readTask()?.projectIds, [server]);

  const unlinked = cards.place(cards.preview([proposal()]), [putInto(2)], [decide("R1", "unlink")]);
  assert.equal((await cards.apply(unlinked)).summary.tasksUnlinked, 1);
  assert.deepEqual(readTask()?.projectIds, []);
  assert.deepEqual(cards.store.readTasksContext().state.projectAppearance, {});
});

test("tasks that pass to a new project with its place are named before that happens", () => {
  const cards = startCardsImport();
  const update = { clientKey: "B", intendedOperation: "update_existing_card", referenceCardRef: "C1", ...project };
  const first = cards.preview([proposal({ clientKey: "A", ...project }), proposal(update)]);
  const nameTasks = ({ mappings }: CardsImportPreview) =>
    mappings.flatMap((row) => (row as CardMappingView).inheritedTasks.map(({ title }) => title));
  const replaced = cards.place(first, [putInto(1, "A")]);
  assert.deepEqual(nameTasks(replaced), ["Выбрать плитку"]);
  const updated = cards.place(replaced, [{ clientKey: "A", included: false }, putInto(1, "B")]);
  assert.deepEqual(nameTasks(updated), []);
});

test("a decision holds for the project that its number named when the user saw it", async () => {
  const cards = startCardsImport();
  const propose = (members: object) =>
    cards.preview(["A", "B"].map((clientKey) => proposal({ clientKey, ...members })));
  await cards.apply(cards.place(propose(project), [putInto(2, "A"), putInto(3, "B")]));

  const one = cards.place(propose({}), [putInto(2, "B")], [decide("R1", "unlink")]);
  assert.deepEqual(decisionsOf(one), [[server, "unlink"]]);
  const two = cards.place(one, [putInto(1, "A")], [decide("R1", "unlink")]);
  assert.deepEqual(decisionsOf(two), [
    [office, undefined],
    [server, "unlink"],
  ]);
  const decided = cards.place(two, [], [decide("R1", "keep"), decide("R2", "unlink")]);
  assert.deepEqual(decisionsOf(decided), [
    [office, "keep"],
    [server, "unlink"],
  ]);

  const toServer = cards.place(propose({}), [putInto(1, "A")], [decide("R1", "replace", "P1")]);
  assert.deepEqual(decisionsOf(toServer), [[office, "replace"]]);
  // With "Серверная" leaving too, P1 is the project of the third card.
  const toThird = cards.place(toServer, [putInto(2, "B")], [decide("R1", "replace", "P1")]);
  assert.deepEqual(decisionsOf(toThird)[0], [office, undefined]);
});

test("a preview holds only for the data that it was made from", async () => {
  const cards = startCardsImport();
  const changeTasks = () => {
    const { revision } = cards.store.readTasksContext().state;
    return cards.store.mutateTasksState({ expectedRevision: revision });
  };
  const harmless = cards.place(cards.preview([proposal()]), [putInto(3)]);
  const leaving = cards.place(cards.preview([proposal()]), [putInto(1)], [decide("R1", "keep")]);
  await changeTasks();
  assert.throws(() => cards.place(leaving, []), { code: "AI_CARDS_IMPORT_PREVIEW_STALE" });
  await assert.rejects(cards.apply(leaving), { code: "AI_CARDS_APPLY_TASKS_CHANGED" });
  await assert.rejects(cards.apply(leaving), { code: "AI_CARDS_APPLY_PREVIEW_INVALIDATED" });

  const outdated = cards.place(cards.preview([proposal({ title: "Другое" })]), [putInto(3)]);
  // To look at another workspace, before a place is chosen and after it, changes nothing.
  await cards.changeConfig((config) => Object.assign(config, { activeWorkspaceId: "home" }));
  const placed = cards.place(harmless, []);
  await cards.changeConfig((config) => Object.assign(config, { activeWorkspaceId: "work" }));
  await cards.apply(placed);
  await assert.rejects(cards.apply(harmless), { code: "AI_CARDS_APPLY_PREVIEW_CONSUMED" });
  await assert.rejects(cards.apply(outdated), { code: "AI_CARDS_APPLY_CONFIG_CHANGED" });
});
