import type { DetailsPanel } from "./panel.ts";
import type { Editing } from "./view.ts";

/** One opening of the panel, until it is closed or shows another task. */
export interface Session extends Editing {
  panel: DetailsPanel;
  /** Has the focus again when the panel is closed. */
  opener: Element | null;
}

/** What those who work on the open panel may ask of its owner. */
export interface PanelOwner {
  getSession(): Session | null;
  draw(): void;
  close(): void;
}
