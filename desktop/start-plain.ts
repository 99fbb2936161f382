import buildSettings from "../model/build-settings.json" with { type: "json" };
import { createPlainRuntime } from "./plain.ts";
import { startShell } from "./shell.ts";

await startShell({ runtime: createPlainRuntime(), loadServer: () => import("../server.ts"), buildSettings });
