import type { AttachmentType } from "../../../model/tasks/state.ts";
import { draftNewAttachment, editAttachment } from "./draft.ts";
import type { DetailsCommands } from "./saving.ts";
import type { PanelOwner, Session } from "./session.ts";

/** They change only what is typed: the task follows when it is saved, and the source itself is never touched. */
export function createAttachmentCommands(owner: PanelOwner, commands: DetailsCommands) {
  function add(session: Session, type: AttachmentType, title: string, target: string, field: string): void {
    const attachment = draftNewAttachment(type, title, target);
    session.draft = { ...session.draft, attachments: [...session.draft.attachments, attachment] };
    owner.draw();
    session.panel.focusField(field, attachment.draftKey);
  }

  return {
    addUrlAttachment(session: Session): void {
      add(session, "url", "", "", "attachmentTarget");
    },

    /** Lets the user pick a path in the system's window, for the named row or for a new one. */
    async selectLocalAttachment(session: Session, type: AttachmentType, draftKey?: string): Promise<void> {
      const isFolder = type === "local_folder";
      const answer = await commands.executeSelectAttachmentPath(isFolder ? "folder" : "file");
      const path = answer?.path.trim();
      if (!path || owner.getSession() !== session) return;
      const name = path.split(/[\\/]/).findLast((segment) => segment !== "") ?? (isFolder ? "Папка" : "Файл");
      const attachment = session.draft.attachments.find((entry) => entry.draftKey === draftKey);
      if (!attachment) {
        add(session, type, name, path, "attachmentTitle");
        return;
      }
      const title = attachment.title.trim() === "" ? name : attachment.title;
      session.draft = editAttachment(session.draft, draftKey, { title, target: path });
      owner.draw();
      session.panel.focusField("attachmentTitle", draftKey);
    },

    /** The focus goes on to what has moved into the place of the removed row. */
    removeAttachment(session: Session, draftKey: string): void {
      const { attachments } = session.draft;
      const index = attachments.findIndex((entry) => entry.draftKey === draftKey);
      const rest = attachments.filter((entry) => entry.draftKey !== draftKey);
      session.draft = { ...session.draft, attachments: rest };
      owner.draw();
      const next = rest[index] ?? rest.at(-1);
      if (next) session.panel.focusField("attachmentTitle", next.draftKey);
      else session.panel.focusAction("attachment-add-url");
    },

    async openLocalAttachment({ task, draft }: Session, draftKey: string): Promise<void> {
      const attachment = draft.attachments.find((entry) => entry.draftKey === draftKey);
      if (task && attachment?.id) await commands.executeOpenAttachment(task.id, attachment.id);
    },
  };
}
