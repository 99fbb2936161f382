import type { ProjectStatus } from "../../../model/dashboard.ts";
import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { turnIntoMenu } from "../../ui/menu.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import {
  describeStatus,
  getProjectStatusConfig,
  PROJECT_STATUSES,
  type ProjectStatusChoice,
} from "../project-status.ts";

/**
 * A menu of the project statuses. It shows the choice at once and takes no other until `change` has ended; when that
 * fails, it shows the previous one again.
 */
export function createProjectStatusPicker(
  current: ProjectStatus,
  change: (next: ProjectStatus, previous: ProjectStatus) => Promise<void>,
): HTMLElement {
  let selected = current;
  const summary = element("summary");
  const options = PROJECT_STATUSES.map((status) =>
    createOption(status, () => void whileBusy(summary, () => choose(status.value))),
  );
  const picker = element(
    "details",
    { class: "project-status-picker" },
    summary,
    element(
      "div",
      { class: "panel panel-overlay project-status-menu", role: "listbox", "aria-label": "Выбор статуса проекта" },
      ...options,
    ),
  );
  turnIntoMenu(picker);
  show(current);

  function show(value: ProjectStatus): void {
    selected = value;
    const status = getProjectStatusConfig(value);
    picker.dataset.status = value;
    picker.dataset.tone = status.tone;
    summary.replaceChildren(element("span", { class: "tone-dot" }), status.label, icon("⌄"));
    summary.setAttribute("aria-label", describeStatus(status));
    summary.title = status.description;
    for (const option of options) {
      const isSelected = option.dataset.statusOption === value;
      option.classList.toggle("active", isSelected);
      option.setAttribute("aria-selected", String(isSelected));
    }
  }

  async function choose(next: ProjectStatus): Promise<void> {
    picker.open = false;
    summary.focus();
    const previous = selected;
    if (next === previous) return;
    show(next);
    try {
      await change(next, previous);
    } catch (error) {
      show(previous);
      showErrorNotification(error, "Не удалось изменить статус проекта.");
    }
  }

  return picker;
}

function createOption(status: ProjectStatusChoice, choose: () => void): HTMLButtonElement {
  const option = createButton(
    "project-status-option",
    element("span", { class: "tone-dot" }),
    element("span", {}, status.label, element("small", {}, status.description)),
    icon("✓"),
  );
  option.setAttribute("role", "option");
  option.dataset.statusOption = status.value;
  option.dataset.tone = status.tone;
  option.addEventListener("click", choose);
  return option;
}
