/** A title or an icon that is edited where it stands. */

import type { DashboardConfig } from "../../../model/dashboard.ts";
import { showNotification } from "../../ui/notifications.ts";
import { render, renderNews } from "../render.ts";
import { saveAndRender, wasDiscarded } from "../saving.ts";
import { dashboard } from "../state.ts";
import { ChangedElsewhereError, rememberSeen } from "./changed-elsewhere.ts";
import { closeEditor, type Editor, openEditor, returnEditor } from "./editors.ts";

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

/** With `typed`, what a save has not brought into the document: it stands in its field once more. */
function createTextEditor(edited: EditedText, typed?: string, closeNews = () => {}): Editor {
  const { read } = edited;
  const value = (dashboard.currentConfig && read(dashboard.currentConfig)) ?? "";
  const close = () => {
    closeEditor(element);
    closeNews();
  };
  const element = edited.createEditor({
    value,
    typed: typed ?? value,
    save(text) {
      close();
      saveText(edited, value, text);
    },
    discard() {
      close();
      render();
    },
  });
  return { kind: edited.kind, ownerId: edited.ownerId, element };
}

/** The new text stands there at once. After a failed save it stays, and goes out with the next one. */
function saveText(edited: EditedText, before: string, text: string): void {
  const isUntouched = text.trim() === before; // it replaces nothing, whatever stands there by now
  const seen = rememberSeen<string | undefined>(before, String);
  const change = (draft: DashboardConfig) => {
    if (isUntouched) return;
    seen.check(edited.read(draft), text.trim());
    edited.write(draft, text.trim());
  };
  saveAndRender(edited.message, change, { keepOnFailure: !isUntouched }).catch((error) => {
    if (isUntouched || wasDiscarded(error)) return;
    const isNews = error instanceof ChangedElsewhereError;
    returnEditor(createTextEditor(edited, text, isNews ? tellNews(error) : undefined));
  });
  setTimeout(renderNews); // Tab has yet to reach the next control, and a press its button
}

/** What would be replaced stays in view for as long as the field is open. */
function tellNews({ message }: ChangedElsewhereError): () => void {
  return showNotification({ type: "warning", title: "Не сохранено", message, duration: 0 });
}
