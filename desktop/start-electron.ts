import { createElectronRuntime } from "./electron.ts";
import identity from "./identity.json" with { type: "json" };
import { startShell } from "./shell.ts";

// Not awaited here: the runtime is ready only once this module has been read to its end.
void startShell({ runtime: createElectronRuntime(), loadServer: () => import("../server.ts"), identity });
