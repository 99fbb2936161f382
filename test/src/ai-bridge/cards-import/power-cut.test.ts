import assert from "node:assert/strict";
import { test } from "node:test";
import { validateConfigTasksPairTexts } from "../../../../src/dashboard/pair-check.ts";
import { replaceDisk } from "../../../../src/storage/disk.ts";
import { recoverIncompleteTransactions } from "../../../../src/storage/transaction-recovery.ts";
import { createMemoryDisk } from "../../storage/memory-disk.ts";
import { checkPowerCuts } from "../../storage/power-cut.ts";
import { cardId, dataFolder, prepareData, proposal, putInto, startCardsImport, startStore } from "./set-up.ts";

/** Turns a project into a collection and takes it off its task: both files change. */
function importCard() {
  const cards = startCardsImport();
  const unlink = { resolutionRef: "R1", action: "unlink" };
  return cards.apply(cards.place(cards.preview([proposal()]), [putInto(1)], [unlink]));
}

function restart() {
  recoverIncompleteTransactions({ dataFolder, validatePair: validateConfigTasksPairTexts });
  startStore();
}

/** Whether the import is there; a half of it fails the test. */
function isImported(): boolean {
  const { config, state } = startStore().readTasksContext();
  const isNew = config.workspaces[0]?.blocks[0]?.title === "Полезное";
  assert.deepEqual(state.tasks[0]?.projectIds, isNew ? [] : [cardId("a")]);
  return isNew;
}

test("an import is made on both files or on neither, whenever the program is killed", () =>
  checkPowerCuts<true>({
    prepare: prepareData,
    async change(confirm) {
      await importCard();
      confirm(true);
    },
    start: restart,
    check: (confirmed) => assert.ok(isImported() || !confirmed),
  }));

test("what is answered holds, wherever the disk gives up", async () => {
  const outcomes = new Set<string>();
  for (let room = 0; !outcomes.has("verified"); room += 1) {
    const restoreDisk = replaceDisk(createMemoryDisk());
    await prepareData();
    let left = room;
    const mendDisk = replaceDisk((real) => ({
      ...real,
      writeNew(file, contents) {
        if (left === 0) throw Object.assign(new Error("full"), { code: "ENOSPC" });
        left -= 1;
        real.writeNew(file, contents);
      },
    }));
    const outcome: string = await importCard().then(
      ({ commit }) => commit.outcome,
      ({ code }) => code,
    );
    mendDisk();
    outcomes.add(outcome);
    const isMade = outcome === "verified" || outcome === "reconciled_committed";
    // The next start decides only where the user was told so.
    const isSettled = outcome !== "AI_CARDS_APPLY_ROLLBACK_FAILED";
    if (isSettled) assert.equal(isImported(), isMade, outcome);
    restart();
    if (isSettled) assert.equal(isImported(), isMade, outcome);
    else isImported();
    restoreDisk();
  }
  assert.deepEqual(
    [...outcomes],
    [
      "AI_CARDS_APPLY_BACKUP_FAILED",
      "ENOSPC",
      "AI_CARDS_APPLY_ROLLBACK_SUCCEEDED",
      "AI_CARDS_APPLY_ROLLBACK_FAILED",
      "reconciled_committed",
      "verified",
    ],
  );
});
