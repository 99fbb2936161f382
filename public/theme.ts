/** Runs in the head, before any style is read, so that the page never shows in the wrong theme. */

import { readStoredTheme, showTheme } from "./ui/stored-theme.ts";

showTheme(readStoredTheme());
