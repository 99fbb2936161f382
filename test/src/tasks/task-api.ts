/*
 * Runs the task API as a real HTTP server for one test, over a temporary folder that begins with a
 * fixed dashboard. The folder and its config.json are written before the store is initialized, and
 * both services share that store. Every request passes through one sender that returns status and
 * parsed body; the helper for changes first reads the current revision, so a test can chain
 * changes without tracking it. Removal of the folder is bound to the test's context.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { TestContext } from "node:test";
import express from "express";
import type { PublicTaskState } from "../../../model/tasks/api.ts";
import { createProjectLifecycleService } from "../../../src/tasks/lifecycle.ts";
import { createTasksService, type TasksServiceOptions } from "../../../src/tasks/operations.ts";
import { createTasksRouter } from "../../../src/tasks/routes.ts";
import { createTasksStore } from "../../../src/tasks/store.ts";
import { serve } from "../http-client.ts";

/**
 * The prefix is followed by 32 copies of the letter, so one letter names a card both in the
 * dashboard and in a test.
 */
export const cardId = (letter: string) => `card_${letter.repeat(32)}`;

/** Projects "a" and "b" beside collection "c"; project "d" with two collections in an archived workspace. */
const DASHBOARD = {
  appTitle: "Мой стол",
  activeWorkspaceId: "main",
  workspaces: [
    {
      id: "main",
      title: "Главное",
      blocks: [
        { id: cardId("a"), title: "Первый", icon: "★", kind: "project" },
        { id: cardId("b"), title: "Второй", kind: "project" },
        { id: cardId("c"), title: "Ссылки" },
      ],
    },
    {
      id: "old",
      title: "Старое",
      archived: true,
      blocks: [
        { id: cardId("d"), title: "Третий", kind: "project" },
        { id: cardId("e"), title: "Ещё" },
        { id: cardId("f"), title: "И ещё" },
      ],
    },
  ],
};

export interface TaskApiAnswer<Data> {
  status: number;
  body: { ok: boolean; data: Data; error?: { code: string; message: string; details?: unknown } };
}

/** Serves the task API over a data folder of its own. */
export async function startTaskApi(context: TestContext, options: Omit<TasksServiceOptions, "store"> = {}) {
  const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-tasks-"));
  context.after(() => fs.rmSync(dataFolder, { recursive: true }));
  fs.writeFileSync(path.join(dataFolder, "config.json"), JSON.stringify(DASHBOARD));
  const store = createTasksStore({ dataFolder });
  store.initializeTasksStorage();

  const service = createTasksService({ ...options, store });
  const lifecycleService = createProjectLifecycleService({ store });
  const app = express().use(express.json()).use("/api/tasks", createTasksRouter({ service, lifecycleService }));
  const { send } = await serve(context, app);

  async function call<Data>(method: string, url: string, body?: unknown): Promise<TaskApiAnswer<Data>> {
    const text = body === undefined ? "" : JSON.stringify(body);
    // The length counts bytes, not characters: a Cyrillic letter takes two in UTF-8, so
    // text.length would cut such a body short. Without a body there are no headers either.
    const headers = text ? { "Content-Type": "application/json", "Content-Length": Buffer.byteLength(text) } : {};
    const answer = await send({ method, path: `/api/tasks${url}`, headers, body: text });
    return { status: answer.status, body: JSON.parse(answer.text) };
  }

  /** Sends a change built on the current revision; a refusal fails the test. */
  async function change<Data>(method: string, url: string, payload: object = {}): Promise<Data> {
    // Changes must run one after another: two at once could read the same revision. Being spread
    // last, this revision also replaces one given in the payload.
    const expectedRevision = (await state()).revision;
    const { status, body } = await call<Data>(method, url, { ...payload, expectedRevision });
    if (!body.ok) throw new Error(`${method} ${url} was refused with ${status}: ${JSON.stringify(body.error)}`);
    return body.data;
  }

  // Defined after change, which uses it; that works because change is first called after
  // startTaskApi has returned.
  const state = async () => (await call<PublicTaskState>("GET", "/state")).body.data;

  return { call, change, state, dataFolder };
}
