import assert from "node:assert/strict";
import path from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import type { TaskImportPreview } from "../../../../model/ai-bridge/tasks-import.ts";
import { createInitialConfig } from "../../../../src/dashboard/complete-config.ts";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../../src/storage/atomic-json.ts";
import { replaceDisk } from "../../../../src/storage/disk.ts";
import { createMemoryDisk } from "../../storage/memory-disk.ts";
import { cardId } from "../../tasks/task-api.ts";
import { answer, answerTask, confirm, startTaskImport } from "./set-up.ts";

const project = (letter: string) => ({ id: cardId(letter), title: `Проект ${letter}`, kind: "project" });
const config = createInitialConfig({
  workspaces: [
    { id: "main", title: "Главное", blocks: [project("a"), project("b"), { id: cardId("c"), title: "Ссылки" }] },
    { id: "old", title: "Старое", archived: true, blocks: [project("d"), project("e"), project("f")] },
  ],
});
let restoreDisk: () => void;

beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
  writeTextAtomic("/data/config.json", serializeJson(config));
});
afterEach(() => restoreDisk());

test("an answer is shown, confirmed and imported behind the tasks that there are", async () => {
  const { createPreview, applyPreview, store } = startTaskImport({ now: () => new Date("2030-01-15T10:00:00Z") });
  await importTasks({ createPreview, applyPreview }, answerTask("T0"));
  const preview = createPreview({
    importMode: "add",
    jsonText: `\`\`\`json\n${answer(
      answerTask("T1", {
        title: " Первая\r\nстрока ",
        projectRefs: [cardId("b"), cardId("a")],
        dates: { startDate: "2028-02-29", dueDate: null, releaseDate: "2028-03-01" },
        urlAttachments: [{ title: "Сайт", url: "https://EXAMPLE.com" }],
      }),
      answerTask("T2", { statusRef: "status_done" }),
      answerTask("T3", { title: "", priority: 5 }),
    )}\n\`\`\``,
    taskDecisions: [{ sourceIndex: 2, selected: false }],
  });
  assert.deepEqual([preview.state, preview.eligibleForApply], ["warning", true]);
  assert.deepEqual(
    preview.tasks[0]?.normalizedValues.map(({ field, kind }) => `${field} ${kind}`),
    [
      "tasks[0].title normalized_line_breaks",
      "tasks[0].title trimmed_outer_whitespace",
      "tasks[0].projectRefs sorted_set_values",
      "tasks[0].urlAttachments[0].url canonicalized_url",
    ],
  );
  const { selectedTaskCount, resultingTaskCount, nextTaskNumbers } = preview.summary;
  assert.deepEqual([selectedTaskCount, resultingTaskCount, nextTaskNumbers], [2, 3, { first: 2, last: 3, next: 4 }]);

  const result = await applyPreview(confirm(preview));
  assert.deepEqual(result.summary, {
    ...{ importMode: "add", importedCount: 2, replacedCount: 0, resultingCount: 3 },
    ...{ createdTaskNumbers: [2, 3], affectedStatusCount: 2, affectedProjectCount: 2 },
  });
  assert.deepEqual(
    [result.revision, result.backup.protected, result.commit],
    [{ before: 2, after: 3 }, true, { outcome: "verified" }],
  );
  const [, first, second] = store.readTasksState().tasks;
  assert.deepEqual(
    [first?.title, first?.rank, first?.projectIds],
    ["Первая\nстрока", 2000, [cardId("a"), cardId("b")]],
  );
  assert.equal(first?.attachments[0]?.target, "https://example.com/");
  assert.deepEqual([second?.rank, second?.completedAt], [1000, "2030-01-15T10:00:00.000Z"]);
  await assert.rejects(applyPreview(confirm(preview)), { code: "AI_TASK_IMPORT_PREVIEW_CONSUMED" });
});

test("all tasks are replaced only when the user agrees to that in so many words", async () => {
  const services = startTaskImport();
  await importTasks(services, answerTask("T1"), answerTask("T2"));
  const preview = services.createPreview({ importMode: "replace", jsonText: answer(answerTask("T1")) });
  assert.equal(preview.duplicateFindings[0]?.kind, "exact_existing");
  const code = "AI_TASK_IMPORT_APPLY_DESTRUCTIVE_CONFIRMATION_REQUIRED";
  await assert.rejects(services.applyPreview(confirm(preview)), { code, statusCode: 400 });
  const { summary } = await services.applyPreview(confirm(preview, true));
  assert.deepEqual([summary.replacedCount, summary.resultingCount, summary.createdTaskNumbers], [2, 1, [3]]);
});

test("every fault of every task is told, and nothing faulty can be applied", () => {
  const { createPreview } = startTaskImport();
  const faults: [codes: string, members: object][] = [
    ["REQUIRED_FIELD_MISSING title", { title: " \n" }],
    ["STATUS_NOT_FOUND statusRef", { statusRef: "toString" }],
    ["STATUS_FORBIDDEN statusRef", { statusRef: "status_trash" }],
    ["VALUE_INVALID statusRef", { statusRef: 5 }],
    ["PRIORITY_INVALID priority", { priority: "urgent" }],
    ["PROJECT_ARCHIVED projectRefs[1]", { projectRefs: [cardId("a"), cardId("d")] }],
    ["PROJECT_NOT_FOUND projectRefs[0]", { projectRefs: [cardId("c")] }],
    ["DATE_INVALID dates.dueDate", { dates: { startDate: null, dueDate: "2030-02-29", releaseDate: null } }],
    ["DATE_ORDER_INVALID dates", { dates: { startDate: "2030-01-02", dueDate: null, releaseDate: "2030-01-01" } }],
    ["DATE_FIELD_DISABLED dates.x-1", { dates: { startDate: null, dueDate: null, releaseDate: null, "x-1": null } }],
    ["FIELD_FORBIDDEN dates.dueDate", { "dates.dueDate": 1 }],
    ["FIELD_FORBIDDEN id", { id: "task_1" }],
    ["URL_PRIVATE_HOST_FORBIDDEN urlAttachments[0].url", withUrl("http://wiki.internal./a")],
    ["URL_INVALID urlAttachments[0].url", withUrl("http://[1")],
    ["STRING_TOO_LONG urlAttachments[0].url", withUrl(`http://localhost/${"a".repeat(500)}`)],
    ["FORMAT_INVALID urlAttachments[0].url, URL_QUERY_FORBIDDEN urlAttachments[0].url", withUrl("http://a.b/?c=d")],
    ["CLIENT_KEY_DUPLICATE clientKey", { clientKey: "T0" }],
  ];
  const jsonText = answer(...faults.map(([, members], index) => answerTask(`T${index}`, members)), null);
  const preview = createPreview({ importMode: "add", jsonText });
  const found = preview.tasks.map(({ errors }) =>
    errors.map(({ code, path }) => `${code.replace("AI_TASK_IMPORT_", "")} ${path.replace(/^tasks\[\d+\]\./, "")}`),
  );
  assert.deepEqual(
    found.map((codes) => codes.join(", ")),
    [...faults.map(([codes]) => codes), "TYPE_INVALID tasks[17], TYPE_INVALID tasks[17]"],
  );
  assert.deepEqual([preview.state, preview.previewToken], ["invalid", null]);

  const manyFaults = Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`x${index}`, 0]));
  const overfull = createPreview({
    importMode: "add",
    jsonText: answer(answerTask("T1", manyFaults), answerTask("T2", { description: 5 })),
    taskDecisions: [{ sourceIndex: 0, selected: false }],
  });
  assert.deepEqual(
    overfull.tasks.map(({ errors }) => errors.length),
    [500, 1],
  );
  assert.equal(overfull.state, "invalid");

  const nothing = createPreview({ importMode: "add", jsonText: '{"tasks":{"toString":1}}' });
  assert.deepEqual([nothing.state, nothing.tasks], ["invalid", []]);
  const taskDecisions = [{ sourceIndex: 0, selected: true }];
  assert.throws(() => createPreview({ importMode: "add", jsonText: "{}", taskDecisions }), {
    code: "AI_TASK_IMPORT_SELECTION_INVALID",
  });
});

test("a second copy of a task needs the user's word, a similar task only a look", async () => {
  const services = startTaskImport();
  await importTasks(services, answerTask("T1", { title: "Подготовить отчёт за январь" }));
  const jsonText = answer(
    answerTask("T1", { title: "подготовить  ОТЧЁТ за январь" }),
    answerTask("T2", { title: "Подготовить отчёты за январь" }),
    answerTask("T3", { title: "Подготовить отчёт за январь!" }),
    answerTask("T4", { title: "Подготовить отчёты за январь", projectRefs: [cardId("a")] }),
  );
  const preview = services.createPreview({ importMode: "add", jsonText });
  const findings = preview.duplicateFindings.map(
    ({ kind, sourceIndex, candidateSourceIndex, score }) =>
      `${kind} ${sourceIndex} ${candidateSourceIndex ?? "stored"} ${score}`,
  );
  assert.deepEqual(findings, [
    "exact_existing 0 stored 1",
    "similar_package 1 0 0.9474",
    "similar_existing 1 stored 0.9474",
    "similar_package 2 1 0.9474",
  ]);
  assert.deepEqual([preview.state, preview.previewToken], ["warning", null]);
  const taskDecisions = [{ sourceIndex: 0, selected: true, exactDuplicateAcknowledged: true }];
  assert.ok(services.createPreview({ importMode: "add", jsonText, taskDecisions }).previewToken);

  const tooMany = answer(...Array.from({ length: 500 }, (_, index) => answerTask(`T${index}`, { title: "Отчёт" })));
  const { duplicateFindings } = services.createPreview({ importMode: "add", jsonText: tooMany });
  assert.equal(duplicateFindings.length, (50 * 49) / 2);
});

test("an import is refused when anything has changed since its preview, and its preview is of no more use", async () => {
  const { createPreview, applyPreview, store } = startTaskImport();
  const stale = { code: "AI_TASK_IMPORT_PREVIEW_STALE", statusCode: 409 };
  const changes: (() => unknown)[] = [
    () => store.mutateTasksState({ expectedRevision: 1 }),
    () => writeTextAtomic("/data/config.json", `${serializeJson(config)}\n`),
    () => writeTextAtomic("/data/tasks.json", readTextIfExists("/data/tasks.json")?.replace("Backlog", "Потом") ?? ""),
  ];
  for (const change of changes) {
    const preview = createPreview({ importMode: "add", jsonText: answer(answerTask("T1")) });
    await change();
    await assert.rejects(applyPreview(confirm(preview)), stale);
    await assert.rejects(applyPreview(confirm(preview)), { code: "AI_TASK_IMPORT_PREVIEW_INVALIDATED" });
  }
  assert.equal(store.readTasksState().tasks.length, 0);
});

test("a failure before the write leaves the preview usable, an unclear write stops the program", async () => {
  const { createPreview, applyPreview, gate } = startTaskImport();
  const preview = createPreview({ importMode: "add", jsonText: answer(answerTask("T1")) });
  const { previewChecksum } = createPreview({ importMode: "add", jsonText: answer(answerTask("T2")) });
  const mismatch = { code: "AI_TASK_IMPORT_PREVIEW_CHECKSUM_MISMATCH" };
  await assert.rejects(applyPreview(confirm({ ...preview, previewChecksum })), mismatch);
  const full = () => {
    throw Object.assign(new Error("full"), { code: "ENOSPC" });
  };
  let restore = replaceDisk((real) => ({ ...real, writeNew: full }));
  const first = applyPreview(confirm(preview));
  await assert.rejects(applyPreview(confirm(preview)), { code: "AI_BRIDGE_APPLY_OPERATION_BUSY" });
  await assert.rejects(first, { code: "AI_TASK_IMPORT_BACKUP_FAILED", details: { causeCode: "ENOSPC" } });
  restore();

  restore = replaceDisk((real) => ({
    ...real,
    rename(from, to) {
      real.rename(from, to);
      if (to !== path.normalize("/data/tasks.json")) return;
      real.remove(to);
      full();
    },
  }));
  await assert.rejects(applyPreview(confirm(preview)), { code: "AI_TASK_IMPORT_COMMIT_STATE_AMBIGUOUS" });
  restore();
  assert.equal(gate.getSnapshot().primaryState, "task_store_blocked");
});

async function importTasks(
  { createPreview, applyPreview }: Pick<ReturnType<typeof startTaskImport>, "createPreview" | "applyPreview">,
  ...tasks: object[]
): Promise<void> {
  const preview: TaskImportPreview = createPreview({ importMode: "add", jsonText: answer(...tasks) });
  await applyPreview(confirm(preview));
}

function withUrl(url: string) {
  return { urlAttachments: [{ title: "Сайт", url }] };
}
