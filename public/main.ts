import { createMascot } from "./ui/header-kit.ts";
import { setupThemeToggle } from "./ui/theme.ts";

// The start panel stands in the markup; only the hedgehog, who is drawn once, joins it here.
document.querySelector("#runtimeScreen .mascot-scene")?.replaceWith(createMascot({ scope: "runtime" }) ?? "");
setupThemeToggle();
