import identity from "./identity.json" with { type: "json" };
import { createPlainRuntime } from "./plain.ts";
import { startShell } from "./shell.ts";

await startShell({ runtime: createPlainRuntime(), loadServer: () => import("../server.ts"), identity });
