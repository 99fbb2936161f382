/** A title or an icon that is edited where it stands. */

import type { DashboardConfig } from "../../model/dashboard.ts";
import { showNotification } from "../ui/notifications.ts";
import { assertAsSeen, ChangedElsewhereError } from "./as-seen.ts";
import { closeEditor, type Editor, openEditor, returnEditor } from "./editors.ts";
import { render, renderNews } from "./render.ts";
import { saveAndRender, wasDiscarded } from "./saving.ts";
import { dashboard } from "./state.ts";

export interface EditedText {
  kind: Editor["kind"];
  ownerId: string;
  /** The text in a document; undefined when what it belongs to is gone. */
  read(config: DashboardConfig): string | undefined;
  write(draft: DashboardConfig, text: string): void;
  /** Said once it is stored. */
  message: string;
  createEditor(options: TextEditorOptions): HTMLElement;
}

export interface TextEditorOptions {
  /** What stands there already. */
  value: string;
  /** What has been typed. */
  typed: string;
  save(text: string): void;
  discard(): void;
}

export function editText(edited: EditedText): void {
  openEditor(createTextEditor(edited));
}

function createTextEditor(edited: EditedText, typed?: string, closeNews = () => {}): Editor {
  const seen = readCurrent(edited);
  const close = () => {
    closeEditor(element);
    closeNews();
  };
  const element = edited.createEditor({
    value: seen,
    typed: typed ?? seen,
    save(text) {
      close();
      void saveText(edited, seen, text);
    },
    discard() {
      close();
      render();
    },
  });
  return { kind: edited.kind, ownerId: edited.ownerId, element };
}

/** The new text stands there at once. After a failed save it stays, and goes out with the next one. */
async function saveText(edited: EditedText, seen: string, text: string): Promise<void> {
  const isUntouched = text.trim() === seen; // it replaces nothing, whatever stands there by now
  const change = (draft: DashboardConfig) => {
    if (isUntouched) return;
    assertAsSeen(edited.read(draft), seen, text.trim(), String);
    edited.write(draft, text.trim());
  };
  saveAndRender(edited.message, change, { undoOnFailure: isUntouched }).catch((error) => {
    if (!isUntouched && !wasDiscarded(error)) bringBack(edited, seen, text);
  });
  await new Promise((resolve) => setTimeout(resolve)); // Tab has yet to reach the next control
  await renderNews(); // and a press its button
}

/** A newer document has taken the place of the change: what was typed stands in its field once more, unless it is there. */
function bringBack(edited: EditedText, seen: string, text: string): void {
  const current = dashboard.currentConfig && edited.read(dashboard.currentConfig);
  if (current === text.trim()) return; // an earlier save, whose answer was lost
  returnEditor(createTextEditor(edited, text, current == null || current === seen ? undefined : tellNews(current)));
}

/** What would be replaced stays in view for as long as the field is open. */
function tellNews(current: string): () => void {
  const { message } = new ChangedElsewhereError(current, current);
  return showNotification({ type: "warning", title: "Не сохранено", message, duration: 0 });
}

function readCurrent({ read }: EditedText): string {
  return (dashboard.currentConfig && read(dashboard.currentConfig)) ?? "";
}
