import assert from "node:assert/strict";
import { test } from "node:test";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { normalizeWorkspaceBlocks } from "../../../model/normalize-config.ts";
import { getLinkKey } from "../../../public/dashboard/link-keys.ts";
import { type ConfigCopies, createSaveQueue } from "../../../public/dashboard/save-queue.ts";
import { createFakeServer } from "../fake-server.ts";

async function open() {
  const { server, requests } = createFakeServer({ appTitle: "A" });
  const copies: ConfigCopies = { currentConfig: null, lastAuthoritativeConfig: null };
  let keptChanges = 0;
  const queue = createSaveQueue(copies, requests, () => {
    keptChanges += 1;
  });
  await queue.replace(() => requests.loadConfig());
  const title = () => copies.currentConfig?.appTitle;
  return { server, requests, copies, queue, title, countKept: () => keptChanges };
}

const rename = (title: string) => (draft: DashboardConfig) => {
  draft.appTitle = title;
};

const addWorkspace = (draft: DashboardConfig) => {
  if (draft.workspaces.some(({ id }) => id === "new")) return;
  draft.workspaces.push({ id: "new", title: "New", icon: "🌙", blocks: normalizeWorkspaceBlocks([]) });
};

test("changes made during a save are kept and go out with the next one", async () => {
  const { server, copies, queue } = await open();
  server.isHolding = true;
  const created = queue.save(addWorkspace);
  await Promise.resolve();
  const renamed = queue.save(rename("B"));
  const renamedAgain = queue.save(rename("C"));
  server.isHolding = false;
  server.held.shift()?.();
  await Promise.all([created, renamed, renamedAgain]);

  assert.deepEqual(
    server.saves.map((config) => [config.appTitle, config.workspaces.length, config.workspaces[1]?.blocks[0]?.id]),
    [
      ["A", 2, undefined],
      ["C", 2, "card_4"],
    ],
  );
  assert.deepEqual(copies.currentConfig, server.config);
  assert.equal(copies.currentConfig, copies.lastAuthoritativeConfig);
});

test("a failed save keeps what asked for it for the next one, and takes back the rest", async () => {
  const { server, queue, title, countKept } = await open();
  server.failure = "CONFIG_SAVE_FAILED";
  const kept = queue.save(rename("kept"), { keepOnFailure: true });
  await assert.rejects(queue.save(addWorkspace), { code: "CONFIG_SAVE_FAILED" });
  assert.deepEqual([title(), countKept(), queue.hasFailed()], ["kept", 1, true]);
  await queue.save((draft) => {
    draft.note = "next";
  });
  await kept;
  assert.deepEqual([server.config.appTitle, server.config.note, server.config.workspaces.length], ["kept", "next", 1]);
});

test("a failed save on which newer changes build is decided by theirs", async () => {
  const { server, queue } = await open();
  server.isHolding = true;
  const first = queue.save(rename("B"));
  await Promise.resolve();
  const second = queue.save((draft) => {
    draft.appTitle += "C";
  });
  server.isHolding = false;
  server.failure = "CONFIG_SAVE_FAILED";
  server.held.shift()?.();
  await Promise.all([first, second]);
  assert.equal(server.config.appTitle, "BC");
});

test("the change of a new workspace's neighbour fails with the workspace and stays where it was made", async () => {
  const { server, queue, copies } = await open();
  server.isHolding = true;
  const created = queue.save(addWorkspace);
  await Promise.resolve();
  const renamed = queue.save(rename("B"));
  server.isHolding = false;
  server.isFull = true;
  server.held.shift()?.();
  for (const change of [created, renamed]) await assert.rejects(change, { code: "CONFIG_SAVE_FAILED" });
  assert.equal(copies.currentConfig, copies.lastAuthoritativeConfig);
});

test("a save whose answer was lost is made once, and what is stored counts", async () => {
  const { server, copies, queue } = await open();
  server.losesAnswer = true;
  await queue.save(addWorkspace);
  assert.deepEqual(copies.currentConfig, server.config);

  // Nobody could tell at the time.
  server.losesAnswer = true;
  server.isGone = true;
  const removeWorkspace = (draft: DashboardConfig) => draft.workspaces.pop();
  await assert.rejects(queue.save(removeWorkspace));
  server.isGone = false;
  await queue.save(rename("B"));
  assert.deepEqual([server.config.appTitle, server.config.workspaces.length], ["B", 1]);
});

test("a new workspace whose answer was lost for good is made once", async () => {
  const { server, copies, queue } = await open();
  server.losesAnswer = true;
  server.isGone = true;
  await assert.rejects(queue.save(addWorkspace));
  assert.equal(copies.currentConfig?.workspaces.length, 1);
  server.isGone = false;
  await queue.save(addWorkspace);
  assert.deepEqual(copies.currentConfig, server.config);
  assert.equal(server.config.workspaces.length, 2);
});

test("a window that looks at another workspace costs no other window its change", async () => {
  const { server, queue } = await open();
  await queue.save(addWorkspace);
  server.change((config) => {
    config.activeWorkspaceId = "new";
  });
  await queue.save(rename("B"));
  assert.deepEqual([server.config.appTitle, server.config.activeWorkspaceId], ["B", "new"]);
});

test("work saved in another tab is never overwritten", async () => {
  const { server, queue, title } = await open();
  server.change(rename("theirs"));
  const renameWhatWasSeen = (draft: DashboardConfig) => {
    assert.equal(draft.appTitle, "A");
    draft.appTitle = "ours";
  };
  const renamed = queue.save(renameWhatWasSeen);
  await Promise.all([queue.save(addWorkspace), assert.rejects(renamed, { code: "ERR_ASSERTION" })]);
  assert.deepEqual([server.config.appTitle, title(), server.config.workspaces.length], ["theirs", "theirs", 2]);
});

test("a link whose deletion is refused is known again", async () => {
  const { server, requests, copies, queue } = await open();
  const linksIn = (config: DashboardConfig | null) => config?.workspaces[0]?.blocks[0]?.links ?? [];
  server.change((config) => linksIn(config).push({ label: "Сайт", type: "url", value: "https://example.com" }));
  await queue.replace(() => requests.loadConfig());
  const keys = linksIn(copies.currentConfig).map(getLinkKey);
  server.failure = "CONFIG_SAVE_FAILED";
  await assert.rejects(queue.save((draft) => linksIn(draft).pop()));
  assert.deepEqual(linksIn(copies.currentConfig).map(getLinkKey), keys);
});

test("a refusal of the recovery gate brings the last confirmed document back", async () => {
  const { server, queue, title } = await open();
  server.failure = "CONFIG_SAVE_FAILED";
  const unsaved = queue.save(rename("unsaved"), { keepOnFailure: true });
  await assert.rejects(queue.save(addWorkspace), { code: "CONFIG_SAVE_FAILED" });
  server.failure = "RECOVERY_GATE_BLOCKED";
  const refused = queue.save(rename("B"));
  for (const change of [unsaved, refused]) await assert.rejects(change, { code: "RECOVERY_GATE_BLOCKED" });
  assert.equal(title(), "A");
});

test("a loaded document does not replace what the user changed meanwhile", async () => {
  const { server, requests, queue, title } = await open();
  server.change(rename("theirs"));
  let change: Promise<void> | undefined;
  await queue.replace(async () => {
    const answer = await requests.loadConfig();
    change = queue.save(rename("ours"));
    return answer;
  });
  assert.equal(title(), "ours");
  await change;
  assert.equal(server.config.appTitle, "ours");
});

test("the working copy can be changed through the queue only", async () => {
  const { copies } = await open();
  assert.throws(() => {
    const card = copies.currentConfig?.workspaces[0]?.blocks[0];
    if (card) card.title = "lost";
  }, TypeError);
});
