import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import type { RecoveryPreview } from "../../../model/recovery.ts";
import { writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { replaceDisk } from "../../../src/storage/disk.ts";
import { createUnifiedSnapshot } from "../../../src/storage/snapshots.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";
import { cardId, createPair, dataFolder, startRecovery, writePair } from "./set-up.ts";

let restoreDisk: () => void;
beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
});
afterEach(() => restoreDisk());

const LATEST = "legacy:latest-config";

/** Keeps a pair as a snapshot and returns its identifier in the catalogue. */
function keepPair({ config, tasks }: ReturnType<typeof createPair>): string {
  const { manifest } = createUnifiedSnapshot({ dataFolder, configText: config, tasksText: tasks });
  return `snapshot:${manifest.id}`;
}

test("the next revision and task number lie above all that the data and the program ever used", async () => {
  const sourceId = keepPair(createPair({ taskCount: 4, revision: 5 }));
  const readCounters = ({ target, changes }: RecoveryPreview) => [
    target.tasks?.revision,
    target.tasks?.nextTaskNumber,
    changes.tasks?.revision.current,
  ];

  writePair(createPair({ taskCount: 9, revision: 12 }));
  const program = startRecovery();
  // The running program remembers what the file no longer tells.
  writePair(createPair({ taskCount: 2, revision: 3 }));
  const preview = await program.preview(` ${sourceId} `);
  assert.deepEqual(readCounters(preview), [13, 10, 3]);
  const message = "Task revision будет повышена до 13, nextTaskNumber — до 10.";
  assert.deepEqual(preview.warnings, [{ code: "RECOVERY_REVISION_REBASED", message }]);

  const invalid = {
    ...JSON.parse(createPair({ taskCount: 7, revision: 20 }).tasks),
    nextTaskNumber: 1,
    statuses: null,
  };
  writeTextAtomic("/data/tasks.json", JSON.stringify(invalid));
  assert.deepEqual(readCounters(await startRecovery().preview(sourceId)), [21, 8, null]);
  writeTextAtomic("/data/tasks.json", "{");
  assert.deepEqual(readCounters(await startRecovery().preview(sourceId)), [6, 5, null]);
});

test("a dashboard without tasks keeps the current ones and asks what becomes of lost projects", async () => {
  const { config, tasks } = createPair({ projects: "ab", taskCount: 3 });
  const state = JSON.parse(tasks);
  state.tasks[0].projectIds = [cardId("b")];
  state.tasks[2].projectIds = [cardId("a"), cardId("b")];
  for (const letter of "ab") {
    const appearance = { color: "blue", lastKnownTitle: letter, lastKnownIcon: "📦", detached: false };
    state.projectAppearance[cardId(letter)] = appearance;
  }
  writePair({ config, tasks: JSON.stringify(state) });
  writeTextAtomic("/data/config.backup.json", createPair({ projects: "a" }).config);
  const { preview } = startRecovery();

  const asked = await preview(LATEST);
  assert.deepEqual(asked.apply, {
    available: false,
    blockedReason: "RECOVERY_LEGACY_RESOLUTION_REQUIRED",
    requiredCheckpoint: "Stage 9D",
  });
  assert.deepEqual([asked.previewToken, asked.previewExpiresAt, asked.changes.tasks], [null, null, null]);
  assert.deepEqual(
    asked.legacy?.projectChanges?.disappearing.map(({ id, relatedTaskCount }) => [id, relatedTaskCount]),
    [[cardId("b"), 2]],
  );
  await assert.rejects(preview(LATEST, { legacyOptions: { projectResolutions: {} } }), {
    code: "RECOVERY_LEGACY_RESOLUTION_REQUIRED",
    statusCode: 409,
  });

  const projectResolutions = { [cardId("b")]: { action: "unlink" } };
  const decided = await preview(LATEST, { legacyOptions: { projectResolutions } });
  assert.match(decided.previewToken ?? "", /^[0-9a-f]{64}$/);
  assert.deepEqual(decided.legacy?.resolutions, projectResolutions);
  assert.deepEqual(
    decided.changes.tasks?.tasks.changedItems.map(({ after, changedFields }) => [after.projectIds, changedFields]),
    [
      [[], ["projects", "updatedAt"]],
      [[cardId("a")], ["projects", "updatedAt"]],
    ],
  );
  const { projects, cards } = decided.changes.config;
  assert.deepEqual(
    projects.changedItems.map(({ title, changedFields }) => [title, ...changedFields]),
    [["b", "kind", "status"]],
  );
  assert.deepEqual([projects.removedCount, cards.addedCount], [0, 0]);

  writeTextAtomic("/data/tasks.json", "{");
  const { apply, legacy, target } = await startRecovery().preview(LATEST);
  assert.deepEqual(
    [apply.blockedReason, legacy?.projectChanges, target.tasks],
    ["RECOVERY_LEGACY_TASKS_UNAVAILABLE", null, null],
  );
});

test("cards, links and notes are named that a restore would change", async () => {
  const { config, tasks } = createPair({ projects: "a" });
  const sourceId = keepPair({ config, tasks });
  const edited = JSON.parse(config);
  const [project, card] = edited.workspaces[0].blocks;
  const note = { version: 1, blocks: [{ type: "paragraph", runs: [{ text: "Позвонить" }] }] };
  Object.assign(project, { note });
  const link = { label: "Почта", type: "url", value: "https://example.org" };
  Object.assign(card, { note, links: [link, { ...link, label: "Ещё раз" }] });
  writePair({ config: JSON.stringify(edited), tasks });

  const { projects, cards, links } = (await startRecovery().preview(sourceId)).changes.config;
  assert.deepEqual(
    [...projects.changedItems, ...cards.changedItems].map(({ title, changedFields }) => [title, ...changedFields]),
    [
      ["a", "note"],
      ["b", "note"],
    ],
  );
  assert.deepEqual(
    links.removedItems.map(({ title, cardTitle }) => [title, cardTitle]),
    [
      ["Почта", "b"],
      ["Ещё раз", "b"],
    ],
  );
});

test("changes are counted in full and listed up to a hundred", async () => {
  const sourceId = keepPair(createPair({ projects: "b", taskCount: 150, title: "Другой" }));
  const { config, tasks } = createPair({ projects: "a", taskCount: 1 });
  const state = JSON.parse(tasks);
  state.tasks[0].rank += 1;
  state.statuses[0].hint = "a member that the program does not know";
  state.settings.widget.todayLimit = 5;
  writePair({ config, tasks: JSON.stringify(state) });

  const { changes } = await startRecovery().preview(sourceId);
  assert.ok(changes.tasks);
  const { tasks: delta, statuses, settings } = changes.tasks;
  assert.deepEqual([delta.addedCount, delta.addedIds.length, delta.addedItems.length], [149, 100, 100]);
  assert.equal(delta.truncated, true);
  assert.equal(delta.addedItems[0]?.key, "TASK-2");
  assert.deepEqual([delta.changedCount, delta.changedItems[0]?.changedFields], [1, ["rank"]]);
  assert.deepEqual([statuses.changedCount, statuses.changedItems[0]?.changedFields], [1, []]);
  assert.deepEqual(settings, { changed: true, changedFields: ["widget"] });
  const { workspaces, projects } = changes.config;
  assert.deepEqual(projects.changedIds, [cardId("a"), cardId("b")]);
  assert.deepEqual(workspaces.changedItems[0]?.changedFields, ["cards"]);
});

test("only a valid copy of the catalogue can be previewed, and only while the gate allows it", async () => {
  writePair(createPair());
  writeTextAtomic("/data/config.backup.json", "{");
  const { preview, recoveryGate } = startRecovery();
  await assert.rejects(preview(undefined), { code: "RECOVERY_SOURCE_ID_REQUIRED", statusCode: 400 });
  for (const sourceId of ["snapshot:../../data", "__proto__"]) {
    await assert.rejects(preview(sourceId), { code: "RECOVERY_SOURCE_NOT_FOUND", statusCode: 404 });
  }
  await assert.rejects(preview(LATEST), ({ code, details }) => {
    assert.equal(code, "RECOVERY_SOURCE_NOT_PREVIEWABLE");
    assert.equal(details.sourceError.code, "RECOVERY_SOURCE_JSON_INVALID");
    return true;
  });
  recoveryGate.beginRecoveryOperation();
  await assert.rejects(preview(LATEST), { code: "RECOVERY_STATE_CHANGED", statusCode: 409 });
});
