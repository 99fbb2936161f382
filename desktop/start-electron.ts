import buildSettings from "../model/build-settings.json" with { type: "json" };
import { createElectronRuntime } from "./electron.ts";
import { startShell } from "./shell.ts";

// Not awaited here: the runtime is ready only once this module has been read to its end.
void startShell({ runtime: createElectronRuntime(), loadServer: () => import("../server.ts"), buildSettings });
