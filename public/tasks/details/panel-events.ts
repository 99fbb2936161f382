import {
  type AttachmentType,
  DATE_FIELDS,
  type DateField,
  type Priority,
  type ProjectColor,
} from "../../../model/tasks/state.ts";
import { keepFocusInside } from "../../ui/modal.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import type { createAttachmentCommands } from "./attachment-commands.ts";
import { editAttachment } from "./draft.ts";
import type { createSaving } from "./saving.ts";
import type { PanelOwner, Session } from "./session.ts";

type PanelCommands = ReturnType<typeof createSaving> &
  ReturnType<typeof createAttachmentCommands> & { requestClose(): Promise<boolean> };

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** Gives what is clicked and typed in the panel to those who do it. */
export function listenToPanel(root: HTMLElement, owner: PanelOwner, commands: PanelCommands): void {
  const actions: Readonly<Record<string, (session: Session, button: DOMStringMap) => unknown>> = {
    close: () => commands.requestClose(),
    save: commands.saveTask,
    create: (session) => commands.createTask(session),
    "create-open": (session) => commands.createTask(session, { openAfter: true }),
    move: commands.moveTask,
    "attachment-add-url": commands.addUrlAttachment,
    "attachment-add-file": (session) => commands.selectLocalAttachment(session, "local_file"),
    "attachment-add-folder": (session) => commands.selectLocalAttachment(session, "local_folder"),
    "attachment-pick": (session, { attachmentType, attachmentKey }) =>
      commands.selectLocalAttachment(session, attachmentType as AttachmentType, attachmentKey),
    "attachment-remove": (session, { attachmentKey = "" }) => commands.removeAttachment(session, attachmentKey),
    "attachment-open": (session, { attachmentKey = "" }) => commands.openLocalAttachment(session, attachmentKey),
  };

  function type(session: Session, { value, dataset }: Control): void {
    const { draft } = session;
    const { taskDetailsField: field, attachmentKey } = dataset;
    if (field === "title" || field === "description") session.draft = { ...draft, [field]: value };
    else if (field === "attachmentTitle") session.draft = editAttachment(draft, attachmentKey, { title: value });
    else if (field === "attachmentTarget") session.draft = editAttachment(draft, attachmentKey, { target: value });
    else return; // of all others a "change" tells, which follows
    showTyped(session);
  }

  function change(session: Session, control: Control): void {
    const { value, dataset } = control;
    const { draft } = session;
    const field = dataset.taskDetailsField;
    if (field === "statusId") session.draft = { ...draft, statusId: value };
    if (field === "priority") void commands.changePriority(session, value as Priority);
    if (field === "projectColor") {
      void commands.changeProjectColor(dataset.projectId ?? "", value as ProjectColor);
    }
    if (field === "projectId") linkProject(session, control as HTMLInputElement);
    if (DATE_FIELDS.includes(field as DateField)) {
      session.draft = { ...draft, dates: { ...draft.dates, [field as DateField]: value || null } };
    }
    showTyped(session);
    if (field === "attachmentTarget") owner.draw(); // the link beside it leads there too
  }

  function linkProject(session: Session, box: HTMLInputElement): void {
    const linked = new Set(session.draft.projectIds);
    if (box.checked) linked.add(box.value);
    else linked.delete(box.value);
    const projects = session.snapshot.projects.map(({ id }) => id);
    session.draft = { ...session.draft, projectIds: projects.filter((id) => linked.has(id)) };
    box.closest(".tasks-details-project-row")?.classList.toggle("is-selected", box.checked);
  }

  function showTyped(session: Session): void {
    session.message = "";
    session.panel.updateButtons(session);
  }

  function listen<Type extends "mousedown" | "click" | "input" | "change" | "keydown" | "keyup">(
    name: Type,
    react: (session: Session, event: HTMLElementEventMap[Type], target: HTMLElement) => void,
  ): void {
    root.addEventListener(name, (event) => {
      const session = owner.getSession();
      const target = event.target as HTMLElement;
      if (session?.panel.element.contains(target)) react(session, event, target);
    });
  }
  /** A text selected with a pointer that slips out of the panel ends in a click beside it. */
  let pressed: EventTarget | null = null;
  listen("mousedown", (_session, _event, target) => {
    pressed = target;
  });
  listen("click", (session, _event, target) => {
    const button = target.closest<HTMLButtonElement>("button[data-task-details-action]");
    const act = actions[button?.dataset.taskDetailsAction ?? ""];
    const isBeside = target === session.panel.element && pressed === target;
    if (isBeside) void commands.requestClose();
    else if (button && act) void whileBusy(button, async () => act(session, button.dataset));
  });
  listen("input", (session, _event, target) => type(session, target as Control));
  listen("change", (session, _event, target) => change(session, target as Control));
  listen("keydown", ({ panel }, event) => {
    if (event.key === "Tab") keepFocusInside(event, panel.dialog);
  });
  listen("keyup", (session, _event, target) => {
    // Half a date is no news for the browser, but there is something to save.
    if (target.matches('input[type="date"]')) session.panel.updateButtons(session);
  });
}
