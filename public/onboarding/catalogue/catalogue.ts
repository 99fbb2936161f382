import type { TourDraft } from "../registry.ts";
import { aiBridgeTours } from "./ai-bridge.ts";
import { cardsImportTours, tasksImportTours } from "./ai-bridge-import.ts";
import { dashboardTour } from "./dashboard.ts";
import { kanbanTour } from "./kanban.ts";
import { recoveryTours } from "./recovery.ts";

/** The tour of every screen. */
export const TOURS: readonly TourDraft[] = [
  dashboardTour,
  kanbanTour,
  ...recoveryTours,
  ...aiBridgeTours,
  ...tasksImportTours,
  ...cardsImportTours,
];
