/** The pieces that tests try inside the page, where `ui` holds them. */

export * from "../../public/ui/buttons.ts";
export * from "../../public/ui/choice-dialog.ts";
export * from "../../public/ui/confirm-dialog.ts";
export * from "../../public/ui/disclosure.ts";
export * from "../../public/ui/dropdown.ts";
export * from "../../public/ui/header-kit.ts";
export * from "../../public/ui/key-layers.ts";
export * from "../../public/ui/menu.ts";
export * from "../../public/ui/modal.ts";
export * from "../../public/ui/notifications.ts";
export * from "../../public/ui/press.ts";
export * from "../../public/ui/question.ts";
export * from "../../public/ui/slots.ts";
export * from "../../public/ui/status-panel.ts";
