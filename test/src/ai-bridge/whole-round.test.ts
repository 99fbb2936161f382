import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import test, { type TestContext } from "node:test";
import type { CardsApplyResult, CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import type { ContextCatalog } from "../../../model/ai-bridge/context.ts";
import type { AiBridgeOverview } from "../../../model/ai-bridge/overview.ts";
import type { CardsPromptResult, PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import type { TaskApplyResult, TaskImportPreview } from "../../../model/ai-bridge/tasks-import.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import type { PublicTaskState } from "../../../model/tasks/api.ts";
import { createInitialConfig } from "../../../src/dashboard/complete-config.ts";
import { startProgram } from "../program.ts";

const PRIVATE = /hunter2|Petrov|10\.0\.0\.5|sid=/;

async function start(context: TestContext) {
  const dataDir = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-round-"));
  const links = [
    { label: "Документы", type: "url", value: "https://docs.example.com/start?sid=1" },
    { label: "Стенд", type: "url", value: "http://10.0.0.5/" },
    { label: "Папка", type: "folder", value: "C:\\Users\\Ivan Petrov\\Проект" },
  ];
  const workspaces = [{ id: "main", title: "Главное", blocks: [{ title: "Проект, PASSWORD=hunter2", links }] }];
  fs.writeFileSync(path.join(dataDir, "config.json"), JSON.stringify(createInitialConfig({ workspaces })));
  const program = await startProgram({ dataDir });
  context.after(async () => {
    await program.stop();
    fs.rmSync(dataDir, { recursive: true });
  });

  async function ask<Data>(address: string, body?: unknown): Promise<Data> {
    const init = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) };
    const response = await fetch(`${program.url}/api${address}`, body === undefined ? {} : init);
    const answer = await response.json();
    assert.equal(response.status, 200, JSON.stringify(answer));
    return answer.data ?? answer;
  }
  return { url: program.url, ask };
}

test("tasks go from a goal to the board", async (context) => {
  const { url, ask } = await start(context);
  const { domains } = await ask<AiBridgeOverview>("/ai-bridge/overview");
  assert.deepEqual(
    domains.flatMap(({ contract, actions }) => [contract.name, ...actions.map((action) => action.availableFromStage)]),
    ["tamsel.tasks.import", 3, 4, "tamsel.cards.import", 6, 7],
  );

  const { binding } = await ask<ContextCatalog>("/ai-bridge/context/catalog?domain=tasks");
  const contextRequest = { domain: "tasks", binding };
  const { contextChecksum } = await ask<ContextPreview>("/ai-bridge/context/preview", contextRequest);
  const settings = { goal: "Подготовить выпуск; PASSWORD=hunter2", maxTasks: 2 };
  const { prompt, targetContract } = await ask<PromptResult>("/ai-bridge/tasks/prompt", {
    contextRequest,
    expectedContextChecksum: contextChecksum,
    settings,
  });
  assert.match(prompt, /Подготовить выпуск/);
  assert.doesNotMatch(prompt, PRIVATE);

  const answer = {
    schema: targetContract.name,
    version: targetContract.version,
    tasks: ["Собрать список", "Проверить список"].map((title, index) => ({
      clientKey: `T${index}`,
      title,
      description: "",
      statusRef: "status_to_do",
      priority: "high",
      projectRefs: [],
      dates: { startDate: null, dueDate: "2030-01-15", releaseDate: null },
      urlAttachments: [{ title: "Сайт", url: "https://example.com" }],
    })),
  };
  const preview = await ask<TaskImportPreview>("/ai-bridge/tasks/import/preview", {
    jsonText: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\``,
    importMode: "add",
  });
  const confirmation = {
    previewToken: preview.previewToken,
    expectedPreviewChecksum: preview.previewChecksum,
    confirmApply: true,
    confirmDestructiveChanges: false,
  };
  const { reload } = await ask<TaskApplyResult>("/ai-bridge/tasks/import/apply", confirmation);
  assert.deepEqual(reload, { dashboard: false, tasks: true });
  const { tasks } = await ask<PublicTaskState>("/tasks/state");
  assert.deepEqual(
    tasks.map(({ number, title, statusId }) => [number, title, statusId]),
    [
      [1, "Собрать список", "status_to_do"],
      [2, "Проверить список", "status_to_do"],
    ],
  );

  const again = await fetch(`${url}/api/ai-bridge/tasks/import/apply`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(confirmation),
  });
  const { error } = (await again.json()) as { error: Record<string, unknown> };
  const { category, uiState, retryAction, recoveryRequired } = error;
  assert.deepEqual(
    [again.status, category, uiState, retryAction, recoveryRequired],
    [409, "preview", "consumed", "create_new_preview", false],
  );
});

test("an assistant's links reach the card that they were asked for", async (context) => {
  const { ask } = await start(context);
  const { binding, catalog } = await ask<ContextCatalog>("/ai-bridge/context/catalog?domain=cards");
  const [card] = catalog.cards;
  assert.ok(card);
  const contextRequest = {
    domain: "cards",
    binding,
    selection: {
      workspaceIds: [card.workspaceId],
      cardIds: [card.selectorId],
      cardLinkSelectors: catalog.cardLinks.map(({ selectorId }) => selectorId),
    },
    options: { includeLocalReferenceMetadata: true },
  };
  const { contextChecksum } = await ask<ContextPreview>("/ai-bridge/context/preview", contextRequest);
  const { prompt, promptContextToken } = await ask<CardsPromptResult>("/ai-bridge/cards/prompt", {
    contextRequest,
    expectedContextChecksum: contextChecksum,
    settings: { goal: "Найти полезные ссылки" },
  });
  assert.match(prompt, /https:\/\/docs\.example\.com\/start/);
  assert.doesNotMatch(prompt, PRIVATE);
  assert.ok(!prompt.includes(card.selectorId));

  const proposal = {
    clientKey: "A",
    intendedOperation: "add_links_to_existing_card",
    referenceCardRef: "C1",
    cardType: "collection",
    title: "Проект",
    icon: "🔗",
    project: null,
    links: [{ clientKey: "L", title: "Справка", linkType: "url", url: "https://help.example.com/" }],
  };
  const jsonText = JSON.stringify({ schema: "tamsel.cards.import", version: 1, cards: [proposal] });
  const first = await ask<CardsImportPreview>("/ai-bridge/cards/import/preview", { jsonText, promptContextToken });
  const target = { workspaceId: card.workspaceId, slot: card.slot };
  const mapped = await ask<CardsImportPreview>("/ai-bridge/cards/import/preview/mapping", {
    previewToken: first.previewToken,
    expectedPreviewChecksum: first.checksums.previewChecksum,
    mappings: [{ clientKey: "A", included: true, target, linkDecisions: [{ clientKey: "L", included: true }] }],
  });
  assert.equal(mapped.readyForStage7B, true, JSON.stringify(mapped.mappings));
  const { reload } = await ask<CardsApplyResult>("/ai-bridge/cards/import/apply", {
    previewToken: mapped.previewToken,
    expectedPreviewChecksum: mapped.checksums.previewChecksum,
    confirmApply: true,
    confirmDestructiveChanges: false,
  });
  assert.equal(reload.dashboard, true);
  const config = await ask<DashboardConfig>("/config");
  assert.deepEqual(
    config.workspaces[0]?.blocks[0]?.links.map(({ value }) => value),
    [
      "https://docs.example.com/start?sid=1",
      "http://10.0.0.5/",
      "C:\\Users\\Ivan Petrov\\Проект",
      "https://help.example.com/",
    ],
  );
});
