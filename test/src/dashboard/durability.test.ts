import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { type RunningProgram, startProgram } from "../program.ts";

async function request(program: RunningProgram, method = "GET", config?: object): Promise<DashboardConfig> {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(`${program.url}/api/config`, { method, headers, body: JSON.stringify(config) });
  assert.equal(response.status, 200);
  return (await response.json()) as DashboardConfig;
}

test("a server killed again and again amid saves keeps every confirmed one", async (context) => {
  let program = await startProgram();
  const { dataDir } = program;
  context.after(async () => {
    await program.stop();
    fs.rmSync(dataDir, { recursive: true, force: true });
  });
  let sent = 0;
  for (const moment of [10, 15, 20, 25]) {
    const config = await request(program);
    let confirmed = sent;
    const save = async () => {
      sent += 1;
      await request(program, "PUT", { ...config, appTitle: String(sent) });
      confirmed = sent;
    };
    await save();
    const saveUntilKilled = async () => {
      for (;;) await save();
    };
    const saving = saveUntilKilled().catch(() => {});
    await wait(moment);
    await program.kill();
    await saving;

    program = await startProgram({ dataDir });
    const found = Number((await request(program)).appTitle) || 0;
    assert.ok(found === confirmed || found === sent, `${confirmed} was confirmed, ${sent} sent, ${found} found`);
    sent = found;
  }
});

test("the program takes over the dashboard of an older version, with identifiers that stay", async (context) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-older-"));
  context.after(() => fs.rmSync(folder, { recursive: true, force: true }));
  const legacyConfigPath = path.join(folder, "config.json");
  const older = { blocks: [{ title: "Сайты", links: [{ label: "Почта", value: "mail.test" }] }, { title: "Файлы" }] };
  fs.writeFileSync(legacyConfigPath, JSON.stringify(older));

  const seen: DashboardConfig[] = [];
  for (let start = 0; start < 2; start += 1) {
    const program = await startProgram({ dataDir: path.join(folder, "data"), legacyConfigPath });
    seen.push(await request(program).finally(program.stop));
  }
  const [first, second] = seen;
  assert.deepEqual(second, first);
  const cards = first?.workspaces[0]?.blocks ?? [];
  assert.deepEqual(
    cards.map((card) => card.title),
    ["Сайты", "Файлы", "Карточка 3"],
  );
  assert.equal(new Set(cards.map((card) => card.id)).size, 3);
  assert.equal(fs.readFileSync(legacyConfigPath, "utf8"), JSON.stringify(older));
});
