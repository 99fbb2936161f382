/** The settings of the workflow: which statuses tasks go through, where they begin, and by which dates they are planned. */

import { createButton } from "../../ui/buttons.ts";
import { type Child, element } from "../../ui/element.ts";
import { focusLater } from "../../ui/focus-later.ts";
import { icon } from "../../ui/icons.ts";
import { askBeforeLeaving } from "../../ui/unsaved-input.ts";
import type { TaskCommands } from "../actions/commands.ts";
import type { WorkflowScreen } from "../board/screen.ts";
import type { TaskStore } from "../store/store.ts";
import { createMigration, type MigrationMode } from "./migration.ts";
import { createResetCard } from "./reset-card.ts";
import { createMainSettings, createPlanningSettings } from "./settings-cards.ts";
import { holdsTypedName, type WorkflowTools } from "./settings-form.ts";
import { createStatusList, listMovableStatuses } from "./status-list.ts";

export function createWorkflowScreen(neighbours: { store: TaskStore; commands: TaskCommands }): WorkflowScreen {
  const { store, commands } = neighbours;
  // `update` is looked up only when a card asks for a redraw. The cards must not do so while they
  // are being created: `update` reads `migration` and the groups, which are declared further down,
  // and would throw.
  const tools: WorkflowTools = { ...neighbours, redraw: () => update() };
  const settings = [createMainSettings(tools), createPlanningSettings(tools)];
  const statuses = createStatusList(tools);
  const reset = createResetCard(tools);
  const settingsGroup = createGroup(...settings.map((card) => card.element));
  const statusGroup = createGroup(...statuses.elements);
  const resetGroup = createGroup(reset.element);
  const statusSection = element(
    "section",
    { class: "workflow-statuses" },
    element(
      "div",
      {},
      element("h3", { class: "card-title" }, "Статусы workflow"),
      element("p", { class: "field-hint" }, "Порядок меняется кнопками ↑ ↓; Done и Trash защищены"),
    ),
    statusGroup,
  );
  const column = element("div", { class: "page-column" }, settingsGroup, statusSection, resetGroup);
  const scroller = element("div", { class: "tasks-workflow-scroll" }, column);
  const screen = element("section", { class: "tasks-workflow" }, createHeading(), scroller);
  let migration: ReturnType<typeof createMigration> | null = null;
  // Holds the last `isSlow` that the screen was given, so that a redraw asked for by a card or by
  // the panel keeps the groups disabled as well.
  let isWaiting = false;
  /** The status that was moved last stays under the pointer, for the next press: the list moves instead. */
  let movedId: string | null = null;

  function update(): void {
    const { snapshot } = store.getState();
    // The panel answers whether it still has something to show. `closeMigration` clears
    // `migration` before it calls `update` again, so the second pass skips this branch and draws
    // the rest.
    if (migration && !migration.update(snapshot, isWaiting)) {
      closeMigration(); // which updates the rest too
      return;
    }
    const typedInto = document.activeElement?.closest("input[name='label']") ?? null; // what is typed there must not vanish
    // A disabled fieldset disables every control in it, so the group whose name field has the
    // focus stays enabled during a slow change. With no such field `contains(null)` is false, and
    // all three groups are disabled.
    for (const group of [settingsGroup, statusGroup, resetGroup])
      group.disabled = isWaiting && !group.contains(typedInto);
    for (const card of settings) card.update(snapshot);
    reset.update(snapshot);
    // The row is measured before and after the list is redrawn, and the scroller makes up the
    // difference. If its top was at 300 and is now at 240, scrolling by -60 brings it back to 300.
    // This counts on the list moving the same row element, because a detached one measures 0.
    const movedRow = movedId === null ? null : findRow(movedId);
    const top = movedRow?.getBoundingClientRect().top ?? 0;
    statuses.update(snapshot, migration?.statusId ?? null);
    if (movedRow) scroller.scrollBy(0, movedRow.getBoundingClientRect().top - top);
  }

  /** By keyboard, the way goes on in the panel: between it and the button lie all the other statuses. */
  function openMigration(statusId: string, mode: MigrationMode, isByKeyboard: boolean): void {
    // Only one panel stands at a time: a second request replaces the first one.
    removeMigration();
    migration = createMigration(statusId, mode, tools, closeMigration);
    statusSection.append(migration.element);
    // Runs once `migration` is set, since it fills the panel from the snapshot and tells the list
    // which status the panel is about. The height is measured and the row looked up only after
    // that.
    update();
    // What gets the focus is scrolled clear of the panel, beginning with the row that it is about.
    scroller.style.setProperty("--covered", `${migration.element.offsetHeight}px`);
    findRow(statusId)?.scrollIntoView({ block: "nearest" });
    if (isByKeyboard) migration.element.querySelector<HTMLElement>("button:enabled")?.focus({ preventScroll: true });
  }

  function closeMigration(): void {
    if (!migration) return;
    // The row and its neighbour are taken before the redraw: a row that has been removed no longer
    // knows its next sibling.
    const row = findRow(migration.statusId);
    const next = row?.nextElementSibling;
    removeMigration();
    update();
    // Its own row may be gone with the status.
    const place = row?.isConnected ? row : next;
    // Prefers the button whose action ends in "able", which is `enable` or `prepare-disable`, and
    // otherwise takes the first button of the row.
    focusIfLost(() => place?.querySelector("[data-workflow-action$='able']") ?? place?.querySelector("button"));
  }

  // Doesn't redraw, so a caller that wants the list to forget the panel's status calls `update`
  // afterwards.
  function removeMigration(): void {
    migration?.element.remove();
    migration = null;
    scroller.style.removeProperty("--covered");
  }

  function findRow(statusId: string): HTMLElement | null {
    // An id may hold quotes or backslashes, which would break the selector without the escaping.
    return statusGroup.querySelector(`.status-row[data-status-id="${CSS.escape(statusId)}"]`);
  }

  async function moveStatus(statusId: string, step: 1 | -1): Promise<void> {
    // Swaps the status with its neighbour among the movable ones and sends the whole order: moving
    // c up in a, b, c gives a, c, b.
    const ids = listMovableStatuses(store.getState().snapshot).map(({ id }) => id);
    const from = ids.indexOf(statusId);
    const neighbour = ids[from + step];
    // Both checks are needed. An unknown id gives -1, and one step down from there would find the
    // first status; at either end of the list there is no neighbour.
    if (from < 0 || neighbour === undefined) return;
    ids[from] = neighbour;
    ids[from + step] = statusId;
    // Set before the command runs, so that any redraw during the wait already holds this row in
    // place.
    movedId = statusId;
    await commands.executeWorkflow(() => commands.reorderWorkflowStatuses(ids), "Порядок workflow обновлён.");
    // At the end of the list its button has nothing more to do.
    focusIfLost(() => findRow(statusId)?.querySelector("[data-workflow-action^='move']:enabled"));
  }

  // The keys are the values of `data-workflow-action`. Disabling and deleting open the panel
  // first, while enabling and moving run their command at once.
  const actions: Readonly<Record<string, (statusId: string, isByKeyboard: boolean) => unknown>> = {
    "cancel-migration": closeMigration,
    "prepare-disable": (statusId, isByKeyboard) => openMigration(statusId, "disable", isByKeyboard),
    "prepare-delete": (statusId, isByKeyboard) => openMigration(statusId, "delete", isByKeyboard),
    enable: (statusId) =>
      commands.executeWorkflow(() => commands.updateWorkflowStatus(statusId, { enabled: true }), "Статус включён."),
    "move-up": (statusId) => moveStatus(statusId, -1),
    "move-down": (statusId) => moveStatus(statusId, 1),
  };

  // One listener serves the whole screen, so rows and panels drawn later need none of their own. A
  // click made by Enter or Space has a `detail` of 0, one by the pointer counts from 1. An action
  // without an entry does nothing.
  screen.addEventListener("click", ({ target, detail }) => {
    const { workflowAction = "", statusId = "" } =
      (target as Element).closest<HTMLElement>("[data-workflow-action]")?.dataset ?? {};
    void actions[workflowAction]?.(statusId, detail === 0);
  });

  askBeforeLeaving(() => holdsTypedName(screen));

  return {
    element: screen,
    // The snapshot that is passed in goes unused, as `update` reads the store itself. The flag has
    // to be set first, because the redraw depends on it.
    update(_, isSlow) {
      isWaiting = isSlow;
      update();
    },
    clearTransientState: removeMigration,
  };
}

/** In the next frame, when all is drawn, unless the focus is somewhere by then. */
function focusIfLost(find: () => Element | null | undefined): void {
  // The browser gives the focus back to the body when the focused element is removed. `find` runs
  // only in that frame, so it searches the page as redrawn.
  void focusLater(() => (document.activeElement === document.body ? find() : null));
}

/** What rests together while a change takes long. */
function createGroup(...content: Child[]): HTMLFieldSetElement {
  return element("fieldset", { class: "workflow-group" }, ...content);
}

/**
 * The heading stands outside the three groups, so its button isn't disabled with them during a
 * slow change.
 */
function createHeading(): HTMLElement {
  const backButton = createButton("tasks-button tasks-button-secondary", icon("←"), " Kanban");
  // `actions` has no entry of this name, so the click listener of this screen passes the button
  // over.
  backButton.dataset.workflowAction = "back-to-board";
  backButton.dataset.tasksBoardAction = "leave-workflow";
  return element(
    "div",
    { class: "workflow-heading" },
    element(
      "div",
      { class: "page-column" },
      element(
        "header",
        {},
        element("h2", { class: "section-title" }, "Настройки workflow"),
        element(
          "p",
          { class: "section-text" },
          "Настройте workflow, приоритеты, даты, контрольные статусы и лимиты виджета Dashboard. Перетаскивание Task остаётся изолированным в Kanban.",
        ),
      ),
      backButton,
    ),
  );
}
