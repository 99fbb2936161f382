/**
 * What stands open on the dashboard: titles, icons, forms and questions. Each belongs to a thing, not to a place: its
 * element lives until it is closed, and every drawing puts it where its card, link or workspace is now. So what is typed
 * outlasts redraws, failed saves, a look at another workspace, and documents from other windows.
 */

import { showNotification } from "../../ui/notifications.ts";
import { findCardPlace, findLink, getActiveWorkspace, getAvailableWorkspaces } from "../document.ts";
import { render } from "../render.ts";
import { dashboard } from "../state.ts";

interface EditorKind {
  /** The workspace that shows it. */
  findPlace(ownerId: string): string | undefined;
  /** Stands above the typed text when there is no place left for it. */
  lost: string;
}

const KINDS = {
  appTitle: { findPlace: findShownWorkspace, lost: "Название не сохранено" },
  cardTitle: { findPlace: findWorkspaceOfCard, lost: "Название не сохранено" },
  cardIcon: { findPlace: findWorkspaceOfCard, lost: "Иконка не сохранена" },
  newLink: { findPlace: findWorkspaceOfCard, lost: "Ссылка не сохранена" },
  link: { findPlace: findWorkspaceOfLink, lost: "Ссылка не сохранена" },
  linkDeletion: { findPlace: findWorkspaceOfLink, lost: "Ссылка не удалена" },
  newWorkspace: { findPlace: findShownWorkspace, lost: "Workspace не сохранён" },
  workspace: { findPlace: (workspaceId) => workspaceId, lost: "Workspace не сохранён" },
} satisfies Record<string, EditorKind>;

export interface Editor {
  kind: keyof typeof KINDS;
  /** The identifier of the card or workspace, or the key of the link; empty for what belongs to the panel. */
  ownerId: string;
  element: HTMLElement;
}

/** The number tells one from an earlier one at the same place. */
let editors: (Editor & { number: number })[] = [];
let count = 0;

/** Opens what the user asked for. What stood open already goes, unless something has been typed into it. */
export function openEditor(editor: Editor, field = findField(editor.element)): void {
  closeUntouchedEditors();
  show(editor);
  field?.focus({ preventScroll: true });
  field?.select();
}

/**
 * For a button that opens and closes: true when there is nothing left to open. What stands open already closes, or gets
 * the focus back when something has been typed into it.
 */
export function closeOrContinue(kind: Editor["kind"], ownerId: string): boolean {
  const element = findEditor(kind, ownerId);
  if (!element) return false;
  if (isTouched(element)) {
    findField(element)?.focus();
  } else {
    closeEditor(element);
    render();
  }
  return true;
}

/** Brings back what was closed too early: its save was refused. Whoever types elsewhere keeps the focus. */
export function returnEditor(editor: Editor): void {
  const { kind, ownerId, element } = editor;
  if (!dashboard.isEditMode || findEditor(kind, ownerId) || !isThere(editor)) {
    tellLost(editor);
    return;
  }
  show(editor);
  if (!isFocusInUse()) findField(element)?.focus({ preventScroll: true });
  if (!element.isConnected) tellLost(editor); // it waits in another workspace
}

function isFocusInUse(): boolean {
  const focused = document.activeElement;
  return focused !== null && focused !== document.body && focused.checkVisibility();
}

function show(editor: Editor): void {
  count += 1;
  editors = [...editors, { ...editor, number: count }];
  render();
}

/** Only this one: when its save has ended, the user may have opened another at the same place. */
export function closeEditor(element: HTMLElement | undefined): void {
  editors = editors.filter((editor) => editor.element !== element);
}

export function closeUntouchedEditors(): void {
  editors = editors.filter(({ element }) => isTouched(element));
}

export function closeAllEditors(): void {
  editors = [];
}

/** Closes what belongs to a thing that is gone or archived; what was typed there is at least told. */
export function closeLostEditors(): void {
  const lost = editors.filter((editor) => !isThere(editor));
  editors = editors.filter((editor) => !lost.includes(editor));
  for (const editor of lost) if (isTouched(editor.element)) tellLost(editor);
}

/** The element to be placed where the thing is drawn. */
export function findEditor(kind: Editor["kind"], ownerId: string): HTMLElement | undefined {
  if (!dashboard.isEditMode) return undefined;
  return editors.find((editor) => editor.kind === kind && editor.ownerId === ownerId)?.element;
}

/** Differs whenever something else stands open at one of these things. */
export function describeEditors(ownerIds: string[]): string {
  const own = editors.filter(({ ownerId }) => ownerIds.includes(ownerId));
  return own.map(({ kind, number }) => `${kind} ${number}`).join();
}

/** True while something is typed that only this page knows. */
export function hasTypedText(): boolean {
  return editors.some(({ element }) => isTouched(element));
}

/** Leads to what was typed last, in whichever workspace that is. */
export function continueTyping(): void {
  const editor = editors.findLast(({ element }) => isTouched(element));
  if (!editor) return;
  dashboard.shownWorkspaceId = KINDS[editor.kind].findPlace(editor.ownerId) ?? null;
  render();
  findField(editor.element)?.focus();
}

function tellLost({ kind, element }: Editor): void {
  const message = fieldsIn(element)
    .map((field) => field.value.trim())
    .filter(Boolean)
    .join(" · ");
  showNotification({ type: "warning", title: KINDS[kind].lost, message, duration: 0 });
}

function isTouched(element: HTMLElement): boolean {
  return fieldsIn(element).some((field) => field.value !== field.defaultValue);
}

function findField(element: HTMLElement): HTMLInputElement | undefined {
  return fieldsIn(element).find((field) => !field.hidden);
}

function fieldsIn(element: HTMLElement): HTMLInputElement[] {
  return element instanceof HTMLInputElement ? [element] : [...element.querySelectorAll("input")];
}

/** Not when it has been deleted, or its workspace archived. */
function isThere({ kind, ownerId }: Editor): boolean {
  const place = KINDS[kind].findPlace(ownerId);
  return getAvailableWorkspaces().some(({ id }) => id === place);
}

function findShownWorkspace(): string | undefined {
  return getActiveWorkspace()?.id;
}

function findWorkspaceOfCard(cardId: string): string | undefined {
  return findCardPlace(cardId)?.workspace.id;
}

function findWorkspaceOfLink(linkKey: string): string | undefined {
  return findWorkspaceOfCard(findLink(linkKey)?.card.id ?? "");
}
