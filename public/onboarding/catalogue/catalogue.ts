import type { TourDraft } from "../registry.ts";
import { dashboardTour } from "./dashboard.ts";
import { kanbanTour } from "./kanban.ts";
import { recoveryTours } from "./recovery.ts";

/** The tours of the screens that are there from the start. The AI bridge brings its own with its first look. */
export const TOURS: readonly TourDraft[] = [dashboardTour, kanbanTour, ...recoveryTours];
