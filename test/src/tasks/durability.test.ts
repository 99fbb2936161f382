import assert from "node:assert/strict";
import fs from "node:fs";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import type { CardKind, DashboardConfig } from "../../../model/dashboard.ts";
import type { LifecyclePreview, PublicTaskState } from "../../../model/tasks/api.ts";
import { type RunningProgram, startProgram } from "../program.ts";

/** What the server has confirmed so far, and the kind that an unanswered change may have given the card. */
interface Confirmed {
  titles: string[];
  kind: CardKind;
  attemptedKind: CardKind;
}

/** Kills the server at these moments of a change (in milliseconds), and looks at what each next start finds. */
async function killAmidChanges(
  context: TestContext,
  moments: number[],
  change: (program: RunningProgram, cardId: string, confirmed: Confirmed) => Promise<void>,
) {
  let program = await startProgram();
  const { dataDir } = program;
  context.after(async () => {
    await program.stop();
    fs.rmSync(dataDir, { recursive: true, force: true });
  });
  const findCard = async () => (await request<DashboardConfig>(program, "GET", "/api/config")).workspaces[0]?.blocks[0];
  const { id: cardId = "", kind = "collection" } = (await findCard()) ?? {};
  const confirmed: Confirmed = { titles: [], kind, attemptedKind: kind };

  for (const moment of moments) {
    await change(program, cardId, confirmed);
    const unanswered = change(program, cardId, confirmed).catch(() => {});
    await wait(moment);
    await program.kill();
    await unanswered;

    program = await startProgram({ dataDir });
    const { tasks } = (await request<{ data: PublicTaskState }>(program, "GET", "/api/tasks/state")).data;
    const titles = tasks.map(({ title }) => title);
    assert.deepEqual(titles.slice(0, confirmed.titles.length), confirmed.titles);
    confirmed.titles = titles;
    const card = await findCard();
    assert.ok(card?.kind === confirmed.kind || card?.kind === confirmed.attemptedKind);
    confirmed.kind = card.kind;
  }
}

test("a killed server comes back with every confirmed change of tasks", (context) =>
  killAmidChanges(context, [5, 8, 11, 14], async (program, _cardId, confirmed) => {
    const { revision: expectedRevision } = (
      await request<{ data: PublicTaskState }>(program, "GET", "/api/tasks/state")
    ).data;
    const title = `Задача ${expectedRevision}`;
    await request(program, "POST", "/api/tasks", { title, expectedRevision });
    confirmed.titles.push(title);
  }));

test("a killed server comes back with every confirmed change of dashboard and tasks together", (context) =>
  killAmidChanges(context, [12, 19, 26, 33], async (program, cardId, confirmed) => {
    const nextKind = confirmed.kind === "project" ? "collection" : "project";
    const operation = { type: "set_card_kind", cardId, nextKind };
    const url = "/api/tasks/project-lifecycle";
    const { data } = await request<{ data: LifecyclePreview }>(program, "POST", `${url}/preview`, { operation });
    const { expectedRevision, expectedConfigChecksum, previewToken, projectChanges } = data;
    const resolutions = Object.fromEntries(projectChanges.disappearing.map(({ id }) => [id, { action: "keep" }]));
    const seen = { operation, resolutions, expectedRevision, expectedConfigChecksum, previewToken };
    confirmed.attemptedKind = nextKind;
    await request(program, "POST", `${url}/apply`, seen);
    confirmed.kind = nextKind;
  }));

async function request<Answer>({ url }: RunningProgram, method: string, path: string, body?: object): Promise<Answer> {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(url + path, { method, headers, body: body && JSON.stringify(body) });
  assert.ok(response.ok, `${method} ${path}: ${response.status}`);
  return (await response.json()) as Answer;
}
