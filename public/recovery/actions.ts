import { createButton } from "../ui/buttons.ts";
import { type Attributes, type Child, setAttributes } from "../ui/element.ts";

/** What a button of the center can do. */
export type RecoveryAction =
  | "back"
  | "refresh"
  | "wizard-status"
  | "wizard-sources"
  | "retry-catalog"
  | "show-all-sources"
  | "select-source"
  | "show-more"
  | "reset-filters"
  | "retry-preview"
  | "resolve-legacy-preview"
  | "apply"
  | "reload-authoritative"
  | "dismiss-success";

interface ActionOptions {
  primary?: boolean;
  disabled?: boolean;
  attributes?: Attributes;
}

/** The button only names its action: the center hears every click on its screen. */
export function createActionButton(
  action: RecoveryAction,
  label: Child | Child[],
  { primary = false, disabled = false, attributes = {} }: ActionOptions = {},
): HTMLButtonElement {
  const button = createButton(primary ? "button button-primary" : "button", ...[label].flat());
  setAttributes(button, { "data-recovery-action": action, ...attributes });
  button.disabled = disabled;
  return button;
}
