import assert from "node:assert/strict";
import test from "node:test";
import { describePlacement } from "../../../public/tasks/board/drop-place.ts";
import { formatTaskDate } from "../../../public/tasks/task-dates.ts";
import { formatCount } from "../../../public/ui/count.ts";

test("tasks are counted, and days written, as Russian does it", () => {
  const counts = [0, 1, 3, 5, 11, 14, 21, 22, 101, 111].map((count) => formatCount(count, "задача"));
  assert.equal(
    counts.join(", "),
    "0 задач, 1 задача, 3 задачи, 5 задач, 11 задач, 14 задач, 21 задача, 22 задачи, 101 задача, 111 задач",
  );
  const dates = [`${new Date().getFullYear()}-01-05`, "2024-05-05", "2024-1-5"].map(formatTaskDate);
  assert.deepEqual(dates, ["05 янв.", "05 мая 2024", "2024-1-5"]);
});

test("a drop names the neighbours that its place is sure of", () => {
  const places = (mode: Parameters<typeof describePlacement>[2]) =>
    [0, 1, 3].map((index) => {
      const { beforeTaskId, afterTaskId } = describePlacement(["А", "Б", "В"], index, mode);
      return [afterTaskId, beforeTaskId];
    });
  assert.deepEqual(places("manual"), [
    [null, "А"],
    ["А", "Б"],
    ["В", null],
  ]);
  assert.deepEqual(places("filtered"), [
    [null, "А"],
    [null, "Б"],
    ["В", null],
  ]);
  assert.deepEqual(describePlacement([], 0, "filtered"), { beforeTaskId: null, afterTaskId: null });
  assert.deepEqual(describePlacement(["А"], 1, "sorted"), {});
});
