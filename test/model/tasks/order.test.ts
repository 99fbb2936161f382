import assert from "node:assert/strict";
import { test } from "node:test";
import { findMoveRank, getEndRank, getTasksByStatus } from "../../../model/tasks/order.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";

/** Tasks "1", "2" and so on of one status with the given ranks, and task "moved" of another one. */
function tasksWithRanks(ranks: number[]): { tasks: TaskRecord[] } {
  const tasks = ranks.map((rank, index) => ({ id: `${index + 1}`, number: index + 1, statusId: "target", rank }));
  return { tasks: [...tasks, { id: "moved", number: 99, statusId: "source", rank: 5 }] as TaskRecord[] };
}

test("a moved task lands between its neighbours, and the others are renumbered only when there is no room", () => {
  const cases: [
    ranks: number[],
    before: string | null,
    after: string | null,
    expected: unknown,
    ranksAfter?: number[],
  ][] = [
    [[], null, null, 1000],
    [[1000, 3000], null, null, 4000],
    [[1000, 2000], "1", null, 500],
    [[1000, 2000], "2", "1", 1500],
    [[1000, 2000], null, "1", 1500],
    [[7000], null, "1", 8000],
    [[3, 4], "2", "1", 1500, [1000, 2000]],
    [[1], "1", null, 500, [1000]],
    [[1000], "moved", null, "before_not_found"],
    [[1000], null, "unknown", "after_not_found"],
    [[1000, 2000, 3000], "3", "1", "not_adjacent"],
  ];
  for (const [ranks, beforeTaskId, afterTaskId, expected, ranksAfter = ranks] of cases) {
    const state = tasksWithRanks(ranks);
    const place = findMoveRank(state, "moved", "target", { beforeTaskId, afterTaskId });
    const name = JSON.stringify({ ranks, beforeTaskId, afterTaskId });
    assert.equal("rank" in place ? place.rank : place.problem, expected, name);
    assert.deepEqual(
      getTasksByStatus(state, "target").map(({ rank }) => rank),
      ranksAfter,
      name,
    );
  }
});

test("equal ranks follow the numbers, and a task without a usable rank comes last", () => {
  const state = tasksWithRanks([2000, Number.NaN, 1000, 1000]);
  assert.deepEqual(
    getTasksByStatus(state, "target").map(({ id }) => id),
    ["3", "4", "1", "2"],
  );
  assert.equal(getEndRank(state, "target", "2"), 3000);
});
