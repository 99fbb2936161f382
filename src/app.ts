import path from "node:path";
import express, { type Express } from "express";
import { answerAiBridgeBodyErrors, readAiBridgeBody } from "./ai-bridge/request-body.ts";
import { aiBridgeRouter } from "./ai-bridge/routes.ts";
import { refuseDeepBody } from "./body-depth.ts";
import { refuseForeignCallers } from "./caller-check.ts";
import { appIconRouter } from "./computer/app-icons.ts";
import { faviconRouter } from "./computer/favicons.ts";
import { openRouter } from "./computer/open-link.ts";
import { dialogRouter } from "./computer/path-picker.ts";
import { configRouter } from "./dashboard/routes.ts";
import { getRecoveryGateSnapshot } from "./gate/gate.ts";
import { createRecoveryGateMiddleware } from "./gate/request-filter.ts";
import { createHealthReport } from "./health.ts";
import { recoveryRouter } from "./recovery/routes.ts";
import { PROJECT_ROOT } from "./storage/data-folder.ts";
import { tasksRouter } from "./tasks/routes.ts";
import { getTasksStorageStatus } from "./tasks/store.ts";

const PAGE_FOLDER = path.join(PROJECT_ROOT, "dist", "public");
/** The whole dashboard travels in one body, and a few full notes alone exceed the usual limit. */
const CONFIG_BODY_LIMIT = 16 * 1024 * 1024;

const HEADERS = {
  // The drawn icons of the style sheets are "data:" images.
  "Content-Security-Policy":
    "default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'; img-src 'self' data:; " +
    "connect-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  // No site that a link leads to learns where this page lies.
  "Referrer-Policy": "same-origin",
  // A copy is used only after the server confirms it, so an update shows at once.
  "Cache-Control": "no-cache",
};

/** Every step that a request goes through, in order. */
export function createApp({
  gateSnapshotProvider = getRecoveryGateSnapshot,
  taskStorageStatusProvider = getTasksStorageStatus,
} = {}): Express {
  const app = express();
  // Keeps stack traces out of the framework's own error page.
  app.set("env", "production");
  app.disable("x-powered-by");

  app.use((_request, response, next) => {
    response.set(HEADERS);
    next();
  });
  app.use(express.static(PAGE_FOLDER));

  app.use(refuseForeignCallers);
  app.use(createRecoveryGateMiddleware({ gateSnapshotProvider }));

  app.use("/api/ai-bridge", readAiBridgeBody);
  app.put("/api/config", express.json({ limit: CONFIG_BODY_LIMIT }));
  // Leaves alone what one of the two before it has read.
  app.use(express.json());
  app.use(refuseDeepBody);

  app.get("/api/health", (_request, response) => {
    response.json(createHealthReport(gateSnapshotProvider(), taskStorageStatusProvider()));
  });
  app.use("/api/favicon", faviconRouter);
  app.use("/api/app-icon", appIconRouter);
  app.use("/api/config", configRouter);
  app.use("/api/tasks", tasksRouter);
  app.use("/api/recovery", recoveryRouter);
  app.use("/api/ai-bridge", aiBridgeRouter);
  app.use("/api/open", openRouter);
  app.use("/api/dialog", dialogRouter);

  app.use(answerAiBridgeBodyErrors);
  return app;
}
