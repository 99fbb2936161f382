import { isSameJson } from "../../../model/json.ts";
import { labelButton } from "../../ui/buttons.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { icon } from "../../ui/icons.ts";
import { createRows, type Row } from "../../ui/rows.ts";
import { ATTACHMENTS } from "./choices.ts";
import { createAction, createInput, createSection, showText } from "./controls.ts";
import { type AttachmentDraft, serializeAttachment } from "./draft.ts";
import { isSafeHttpUrl } from "./validate-draft.ts";
import type { DetailsView, Section } from "./view.ts";

interface ShownAttachment {
  attachment: AttachmentDraft;
  /** From 1. */
  position: number;
  /** The server knows it exactly as it is shown. */
  isSaved: boolean;
}

export function createAttachmentEditor(): Section {
  const list = element("div", { class: "tasks-details-list" });
  const empty = element("p", { class: "field-hint" }, "Вложения пока не добавлены.");
  const showRows = createRows(list, ({ attachment }: ShownAttachment) => attachment.draftKey, createAttachmentRow);
  const add = element(
    "div",
    { class: "tasks-details-row" },
    createAction("attachment-add-url", "URL", { glyph: "+" }),
    createAction("attachment-add-file", "Файл", { glyph: "📄" }),
    createAction("attachment-add-folder", "Папка", { glyph: "📁" }),
  );
  const hint = "URL, ссылка на локальный файл или папку · исходный ресурс не удаляется";
  return {
    element: createSection("Вложения", hint, add, list, empty),
    update(view) {
      showRows(view.draft.attachments.map((attachment, index) => describe(attachment, index, view)));
      empty.hidden = view.draft.attachments.length > 0;
    },
  };
}

function describe(attachment: AttachmentDraft, index: number, { task, baseline }: DetailsView): ShownAttachment {
  const saved = task && attachment.id && baseline.attachments.find(({ id }) => id === attachment.id);
  const isSaved = Boolean(saved && isSameJson(serializeAttachment(saved), serializeAttachment(attachment)));
  return { attachment, position: index + 1, isSaved };
}

function createAttachmentRow({ attachment: { draftKey, type } }: ShownAttachment): Row<ShownAttachment> {
  const { label, icon: glyph } = ATTACHMENTS[type];
  const isUrl = type === "url";
  const origin = element("span", { class: "field-hint" });
  const remove = createAction("attachment-remove", "Удалить", { className: "button button-small push-end" });
  const title = createInput("attachmentTitle", {
    placeholder: isUrl ? "Например: Техническое задание" : "Название источника",
  });
  const target = isUrl ? createUrlTarget() : createLocalTarget(type);
  const row = element(
    "div",
    { class: "tasks-details-attachment", "data-attachment-key": draftKey },
    element("div", { class: "tasks-details-attachment-head" }, icon(glyph), label, origin, remove),
    createField("Название", title),
    target.element,
  );
  for (const control of row.querySelectorAll<HTMLElement>("input, button")) control.dataset.attachmentKey = draftKey;
  return {
    element: row,
    update(shown) {
      origin.textContent = shown.attachment.id ? "Сохранённый источник" : "Новый источник";
      labelButton(remove, `Удалить вложение ${shown.position}`);
      showText(title, shown.attachment.title);
      target.update(shown);
    },
  };
}

function createUrlTarget(): Row<ShownAttachment> {
  const input = createInput("attachmentTarget", {
    type: "url",
    placeholder: "https://example.com/document",
    "aria-label": "URL",
  });
  const link = element("a", { class: "button" }, "Открыть URL");
  link.target = "_blank";
  link.rel = "noopener noreferrer";
  return {
    element: createTarget("URL", input, link),
    update({ attachment: { target } }) {
      showText(input, target);
      const isValid = isSafeHttpUrl(target);
      link.classList.toggle("is-disabled", !isValid);
      setAttributes(link, { "aria-disabled": isValid ? null : true });
      link.tabIndex = isValid ? 0 : -1;
      if (isValid) link.href = target.trim();
      else link.removeAttribute("href");
    },
  };
}

function createLocalTarget(type: AttachmentDraft["type"]): Row<ShownAttachment> {
  const input = createInput("attachmentTarget", {
    placeholder: "Выберите путь через системное окно Windows",
    "aria-label": "Локальный путь",
  });
  input.readOnly = true;
  const pick = createAction("attachment-pick", "");
  pick.dataset.attachmentType = type;
  const open = createAction("attachment-open", "");
  return {
    element: createTarget("Локальный путь", input, pick, open),
    update({ attachment: { target }, isSaved }) {
      showText(input, target);
      input.title = target;
      pick.textContent = target === "" ? "Выбрать…" : "Заменить…";
      open.textContent = isSaved ? "Открыть" : "Сохраните для открытия";
      open.disabled = !isSaved;
    },
  };
}

function createTarget(caption: string, ...controls: HTMLElement[]): HTMLElement {
  return element(
    "div",
    { class: "field" },
    element("span", { class: "field-label" }, caption),
    element("div", { class: "tasks-details-row" }, ...controls),
  );
}
