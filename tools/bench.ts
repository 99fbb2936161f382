// `npm run bench` compares what a change costs with the bare steps on the disk that its promise needs: at most twice as
// much at 1,000 tasks. The two take turns, so that a busy disk slows both. It also measures what keeps the server's one
// event loop busy longest: the AI bridge at 5,000 tasks.
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { CardNote, NoteRun } from "../model/dashboard.ts";
import { createInitialTasksState } from "../model/tasks/defaults.ts";
import { TASK_RANK_STEP } from "../model/tasks/order.ts";
import type { TaskRecord } from "../model/tasks/state.ts";
import { parseStrictJson } from "../src/ai-bridge/answers/strict-json.ts";
import { createAiBridgeCardsImportService } from "../src/ai-bridge/cards-import/service.ts";
import { createAiBridgeContextService } from "../src/ai-bridge/context/service.ts";
import { createAiBridgeTaskImportService } from "../src/ai-bridge/tasks-import/preview.ts";
import { createInitialConfig } from "../src/dashboard/complete-config.ts";
import { saveConfigQueued } from "../src/dashboard/store.ts";
import { recoveryGate } from "../src/gate/gate.ts";
import { serializeJson } from "../src/storage/atomic-json.ts";
import { disk } from "../src/storage/disk.ts";
import { removeFolderWithRetries } from "../src/storage/retries.ts";
import { createUnifiedSnapshot, listUnifiedSnapshots } from "../src/storage/snapshots.ts";
import { createTaskId } from "../src/tasks/input.ts";
import { createTasksService } from "../src/tasks/operations.ts";
import { createTasksStore } from "../src/tasks/store.ts";
import { answer, answerTask } from "../test/src/ai-bridge/tasks-import/set-up.ts";

/**
 * Together 80 rounds. In the comparison of task changes the round is also an index into the tasks,
 * so there must be at least as many tasks as rounds.
 */
const WARM_UP_ROUNDS = 20;
const MEASURED_ROUNDS = 60;

// The services run here without a server, so the gate is taken through its startup by hand, before
// anything is measured.
recoveryGate.beginStartup();
recoveryGate.enterNormal();
for (const [taskCount, measure] of [
  [1_000, measureChanges],
  [10_000, measureChanges],
  [5_000, measureAiBridge],
] as const) {
  // Each measurement gets an empty folder, removed even if it throws, so that neither documents
  // nor snapshots pass from one size to the next.
  const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-bench-"));
  try {
    await measure(taskCount, dataFolder);
  } finally {
    fs.rmSync(dataFolder, { recursive: true });
  }
}

/**
 * Sets up two kinds of change through the real services and, for each, the same amount of data
 * written directly to the disk. The pairs go to compare, which runs them in turn.
 */
async function measureChanges(taskCount: number, dataFolder: string): Promise<void> {
  let { config, configPath, tasks, tasksPath } = storeDocuments(taskCount, dataFolder);
  // The snapshots are made beforehand, so that the measured changes already work beside a full
  // set. How many are really kept is read back and printed below.
  for (let index = 0; index < 50; index += 1) createUnifiedSnapshot({ dataFolder });
  for (let index = 0; index < 10; index += 1) {
    createUnifiedSnapshot({ dataFolder, reason: "pre_unified_restore", protected: true });
  }

  const store = createTasksStore({ dataFolder });
  store.initializeTasksStorage();
  const service = createTasksService({ store });
  let { revision } = service.getState();
  const changeTask = async (round: number) => {
    const { id } = tasks[round] as TaskRecord;
    // Each answer brings the revision that the next change must name, so the rounds can't overlap.
    // A new title per round keeps every update a real change.
    ({ revision } = await service.updateTask(id, { title: `Переименованная задача ${round}` }, revision));
  };
  const saveDashboard = async (round: number) => {
    // The saved config becomes the base of the next save, just as the revision does for tasks.
    ({ config } = await saveConfigQueued({ ...config, appTitle: `Рабочий стол ${round}` }, { dataFolder }));
  };

  // Not a constant, because writeDashboard reads it when called: after the notes are added, the
  // larger text set here is what the bare writes use.
  let configText = fs.readFileSync(configPath);
  const tasksText = fs.readFileSync(tasksPath);
  // The bare writes depend on the size and not the contents, so 500 spaces will do.
  const manifest = Buffer.alloc(500, " ");
  // Inside the data folder, so both sides write to the same disk and the bare files are removed
  // with the rest.
  const bareFolder = path.join(dataFolder, "bare");
  const bareBackups = path.join(bareFolder, "backups");
  // The config is written three times, as history, backup and the document itself, with the
  // history flushed before the other two begin.
  const writeDashboard = () => {
    writeFlushed(bareBackups, { "history.json": configText });
    writeFlushed(bareFolder, { "config.backup.json": configText, "config.json": configText });
  };
  // A full set stays full: each new snapshot takes an old one's place.
  const writeTasks = (round: number) => {
    const snapshot = path.join(bareBackups, String(round));
    // Round 0 has no predecessor to remove. Since every round clears the one before, warm-up
    // rounds have to call this as well.
    if (round > 0) removeFolderWithRetries(path.join(bareBackups, String(round - 1)));
    disk.makeFolder(snapshot);
    writeFlushed(snapshot, { "config.json": configText, "tasks.json": tasksText, "manifest.json": manifest });
    // Flushing the snapshot folder secures the names in it, but its own name belongs to the
    // parent, which needs a flush too. tasks.json is replaced after that, once the snapshot is
    // complete.
    disk.flushFolder(bareBackups);
    writeFlushed(bareFolder, { "tasks.json": tasksText });
  };

  const megabytes = (fs.statSync(tasksPath).size / 1e6).toFixed(1);
  const snapshotCount = listUnifiedSnapshots({ dataFolder }).length;
  console.log(`\n${taskCount.toLocaleString("en")} tasks (${megabytes} MB), ${snapshotCount} snapshots`);
  // Creates the bare folder as well, and has to come before the first comparison, whose writes
  // expect both.
  fs.mkdirSync(bareBackups, { recursive: true });
  await compare("dashboard save", saveDashboard, writeDashboard);
  await compare("task change", changeTask, writeTasks);
  // The notes go straight into the cards of the config saved last, so saveDashboard picks them up
  // with its next spread.
  for (const card of config.workspaces.flatMap((workspace) => workspace.blocks)) card.note = createLongNote();
  configText = Buffer.from(serializeJson(config));
  await compare(`save of ${Math.round(configText.length / 1e3)} kB`, saveDashboard, writeDashboard);
}

/**
 * Times the bridge's work that grows with the number of tasks or with the length of an answer. The
 * three services read tasks through the same store, and nothing here is compared with the disk.
 */
async function measureAiBridge(taskCount: number, dataFolder: string): Promise<void> {
  const { tasks } = storeDocuments(taskCount, dataFolder);
  const store = createTasksStore({ dataFolder });
  store.initializeTasksStorage();
  const options = { contextProvider: store.readTasksContext };
  const contextService = createAiBridgeContextService(options);
  const importService = createAiBridgeTaskImportService(options);
  const cardsService = createAiBridgeCardsImportService(options);
  // Much like the titles that are stored, but not enough: so each is compared with all of them, pair by pair.
  const jsonText = answer(
    ...tasks.slice(0, 50).map(({ number }) => {
      return answerTask(`T${number}`, { title: `Подготовить материалы к отчёту ${number}` });
    }),
  );
  const cardsAnswer = { jsonText: createCardsAnswer(60) };
  // Each placement replaces this preview, because the next one has to present the token and the
  // checksum that the last one returned.
  let placed = cardsService.createPreview(cardsAnswer);
  const placeCards = () => {
    const { previewToken, checksums } = placed;
    // The keys match cards made by createCardsAnswer, which count from C0, and the workspace is
    // the first one that createDashboard builds.
    const mappings = [1, 2, 3].map((slot) => {
      return { clientKey: `C${slot}`, included: true, target: { workspaceId: "workspace-1", slot } };
    });
    placed = cardsService.updateMapping({ previewToken, expectedPreviewChecksum: checksums.previewChecksum, mappings });
  };
  // The letter takes two bytes in UTF-8, so 50 titles of 10,000 letters come to 1,000,000 bytes,
  // or about 0.95 MiB before the rest of the answer. The repeated key does no harm, as this text
  // goes to the parser alone.
  const longAnswer = answer(...Array(50).fill(answerTask("T1", { title: "я".repeat(10_000) })));

  console.log(`\nAI bridge at ${taskCount.toLocaleString("en")} tasks`);
  const megabytes = (Buffer.byteLength(longAnswer) / 2 ** 20).toFixed(2);
  await measureWithin(150, "catalogue", () => contextService.createCatalog("tasks"));
  await measureWithin(200, "check of 50 tasks", () => importService.createPreview({ jsonText, importMode: "add" }));
  await measureWithin(200, "check of 60 cards", () => cardsService.createPreview(cardsAnswer));
  await measureWithin(200, "their placement", placeCards);
  await measureWithin(100, `reading of ${megabytes} MiB`, () => parseStrictJson(longAnswer));
}

async function measureWithin(limit: number, name: string, action: () => unknown): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < WARM_UP_ROUNDS + MEASURED_ROUNDS; round += 1) times.push(await time(action));
  // The limit is printed beside the result for the reader to compare; exceeding it doesn't fail
  // the run.
  console.log(`  ${name.padEnd(20)} ${summarize(times.slice(WARM_UP_ROUNDS)).text}, at most ${limit} ms`);
}

/** As many new cards as an answer may have, with few enough links for the previews of all rounds to be kept. */
function createCardsAnswer(cardCount: number): string {
  // Sixty cards with five links each make 300 links. Link keys start again at L0 in every card,
  // while the addresses differ throughout, as they hold both indexes.
  const cards = Array.from({ length: cardCount }, (_, index) => ({
    clientKey: `C${index}`,
    intendedOperation: "propose_new_card",
    referenceCardRef: null,
    cardType: "collection",
    title: `Полезное ${index}`,
    icon: "🔗",
    project: null,
    links: Array.from({ length: 5 }, (_, link) => {
      return {
        clientKey: `L${link}`,
        title: `Сайт ${link}`,
        linkType: "url",
        url: `https://example.org/${index}/${link}`,
      };
    }),
  }));
  return JSON.stringify({ schema: "tamsel.cards.import", version: 1, cards });
}

async function compare(
  name: string,
  change: (round: number) => Promise<void>,
  writeBare: (round: number) => void,
): Promise<void> {
  const changes: number[] = [];
  const writes: number[] = [];
  for (let round = 0; round < WARM_UP_ROUNDS + MEASURED_ROUNDS; round += 1) {
    // As between two requests.
    await new Promise(setImmediate);
    // The round number runs on through the warm-up, so round 20 is the first one that counts, and
    // both sides get the same number.
    changes.push(await time(() => change(round)));
    writes.push(await time(() => writeBare(round)));
  }
  const [whole, bare] = [changes, writes].map((times) => summarize(times.slice(WARM_UP_ROUNDS)));
  // Made from the medians, so a few slow flushes hardly move it: 30 ms against 20 ms gives 1.50,
  // and the promise is kept up to 2.00.
  const ratio = ((whole?.median ?? 0) / (bare?.median ?? 0)).toFixed(2);
  console.log(`  ${name.padEnd(15)} ${ratio} × the bare writes: ${whole?.text}, bare ${bare?.text}`);
}

/** Every file is written whole, flushed and moved into its place; then their names are flushed. */
function writeFlushed(folder: string, files: Record<string, Buffer>): void {
  // The entries come in the order they were written down, so config.backup.json is in place before
  // config.json is replaced. The rename means that a name never refers to a half-written document.
  for (const [name, contents] of Object.entries(files)) {
    const file = path.join(folder, name);
    disk.writeNew(`${file}.tmp`, contents);
    disk.rename(`${file}.tmp`, file);
  }
  disk.flushFolder(folder);
}

async function time(action: () => unknown): Promise<number> {
  const start = performance.now();
  // Awaiting serves plain and asynchronous actions alike. An error passes through and ends the
  // run, so a failed action is never counted as a fast one.
  await action();
  return performance.now() - start;
}

/** The median, and in brackets what the middle half of the times lies between. */
function summarize(times: number[]) {
  const sorted = times.toSorted((a, b) => a - b);
  // With 60 times the indexes are 15, 30 and 45, so the median is the upper of the two middle
  // values.
  const at = (share: number) => sorted[Math.floor(sorted.length * share)] as number;
  const [low, median, high] = [at(0.25), at(0.5), at(0.75)];
  return { median, text: `${median.toFixed(1)} ms (${low.toFixed(1)}–${high.toFixed(1)})` };
}

/**
 * Writes both documents before a store opens the folder and also returns them, so callers know the
 * task ids without reading anything back.
 */
function storeDocuments(taskCount: number, dataFolder: string) {
  const configPath = path.join(dataFolder, "config.json");
  const tasksPath = path.join(dataFolder, "tasks.json");
  const config = createDashboard();
  const tasks = Array.from({ length: taskCount }, (_, index) => createTask(index + 1));
  fs.writeFileSync(configPath, serializeJson(config));
  // The next number follows the last task's, so a task created later would not repeat one.
  fs.writeFileSync(tasksPath, serializeJson({ ...createInitialTasksState(), nextTaskNumber: taskCount + 1, tasks }));
  return { config, configPath, tasks, tasksPath };
}

/**
 * Ten workspaces of three cards with eight links each: 30 cards and 240 links.
 */
function createDashboard() {
  const links = Array.from({ length: 8 }, (_, index) => {
    return { label: `Ссылка ${index + 1}`, type: "url", value: `https://example.com/page/${index + 1}` };
  });
  const workspaces = Array.from({ length: 10 }, (_, index) => {
    const blocks = [1, 2, 3].map((card) => ({ title: `Карточка ${card}`, kind: "project", links }));
    return { id: `workspace-${index + 1}`, title: `Пространство ${index + 1}`, blocks };
  });
  return createInitialConfig({ appTitle: "Рабочий стол", workspaces });
}

/**
 * Five paragraphs of 330 characters, about 1,650 per card. With 30 cards this makes the third
 * comparison's save far larger than the first.
 */
function createLongNote(): CardNote {
  const text = "Собрать вопросы, проверить сроки и договориться о следующем шаге. ".repeat(5);
  const run: NoteRun = { text, bold: false, italic: false, underline: false, size: "normal" };
  return { version: 1, blocks: Array.from({ length: 5 }, () => ({ type: "paragraph", runs: [run] })) };
}

/**
 * The tasks differ in id, number, title and rank alone. All stay in one status, with ranks rising
 * by a fixed step, and the titles are close enough to one another to give the bridge's comparison
 * real work.
 */
function createTask(number: number): TaskRecord {
  const createdAt = "2025-01-15T09:30:00.000Z";
  return {
    id: createTaskId(),
    number,
    title: `Подготовить материалы к встрече ${number}`,
    description: "Собрать вопросы, проверить сроки и договориться о следующем шаге. ".repeat(3).trim(),
    statusId: "status_backlog",
    priority: "normal",
    projectIds: [],
    dates: { startDate: null, dueDate: "2030-01-15", releaseDate: null },
    rank: number * TASK_RANK_STEP,
    attachments: [],
    previousStatusId: null,
    createdAt,
    updatedAt: "2025-02-20T16:45:00.000Z",
    statusChangedAt: createdAt,
    completedAt: null,
    trashedAt: null,
  };
}
