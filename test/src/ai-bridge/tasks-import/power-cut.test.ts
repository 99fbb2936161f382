import assert from "node:assert/strict";
import { test } from "node:test";
import { createInitialConfig } from "../../../../src/dashboard/complete-config.ts";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../../src/storage/atomic-json.ts";
import { findUnifiedSnapshot } from "../../../../src/storage/snapshots.ts";
import { checkPowerCuts } from "../../storage/power-cut.ts";
import { answer, answerTask, confirm, startTaskImport } from "./set-up.ts";

test("an import that is killed leaves the old tasks or the new ones, and a way back to the old", () =>
  checkPowerCuts<string[]>({
    async prepare() {
      writeTextAtomic("/data/config.json", serializeJson(createInitialConfig({})));
      await replaceTasks("old 1", "old 2");
    },
    async change(confirmImport) {
      confirmImport(await replaceTasks("new 1", "new 2", "new 3"));
    },
    start() {
      startTaskImport();
    },
    check(confirmed) {
      const titles = startTaskImport()
        .store.readTasksState()
        .tasks.map(({ title }) => title);
      if (confirmed || titles.length === 3) {
        assert.deepEqual(titles, ["new 1", "new 2", "new 3"]);
        const snapshot = findUnifiedSnapshot({ dataFolder: "/data", reason: "pre_ai_task_import_apply" });
        assert.match(readTextIfExists(snapshot?.tasksPath ?? "") ?? "", /old 2/);
      } else assert.deepEqual(titles, ["old 1", "old 2"]);
    },
  }));

async function replaceTasks(...titles: string[]): Promise<string[]> {
  const { createPreview, applyPreview } = startTaskImport();
  const jsonText = answer(...titles.map((title) => answerTask(title.replace(" ", ""), { title })));
  await applyPreview(confirm(createPreview({ importMode: "replace", jsonText }), true));
  return titles;
}
