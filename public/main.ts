import { createMascot } from "./ui/header-kit.ts";

// The start panel stands in the markup; only the hedgehog, who is drawn once for all screens, joins it here.
document.querySelector("#runtimeScreen .mascot-scene")?.replaceWith(createMascot({ scope: "runtime" }) ?? "");
