/** A copy of the settings alone: the tasks stay, so somebody must say what becomes of projects that the copy lacks. */

import type { MissingProjectEntry } from "../../../model/reconciliation.ts";
import type { DashboardOnlyRestore } from "../../../model/recovery.ts";
import type { ReplacementProjectEntry } from "../../../model/tasks/api.ts";
import { createChoice } from "../../ui/choice.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { createMetrics } from "../../ui/facts.ts";
import { createField } from "../../ui/fields.ts";
import { emoji } from "../../ui/icons.ts";
import { createActionButton } from "../actions.ts";
import { buildLegacyOptions, type LegacyDecision, type LegacyDecisions, NO_DECISION } from "../decisions.ts";
import { createActions, createBadge, createIntroduction } from "../panels.ts";

/**
 * The values are those that a decision stores as its action. The empty one means that nothing has
 * been decided, and stands first as the prompt.
 */
const ACTIONS: readonly (readonly [value: LegacyDecision["action"], label: string])[] = [
  ["", "Выберите действие"],
  ["keep", "Сохранить как историческую связь"],
  ["unlink", "Отвязать задачи"],
  ["replace", "Заменить проектом"],
];

/**
 * Has three outcomes. If decisions are still required, the resolver is shown; if not, but some
 * were accepted, their number is confirmed; if none were needed, only the introduction and the
 * technical facts remain.
 */
export function createPreparation(legacy: DashboardOnlyRestore, decisions: LegacyDecisions): HTMLElement {
  // Counts the resolutions that belong to the comparison, not the choices the user is making at
  // the moment. Two projects resolved there give 2, even if the held decisions have changed since.
  const accepted = Object.keys(legacy.resolutions).length;
  return element(
    "section",
    { class: "panel section-card preparation" },
    createIntroduction(
      "h3",
      "Подготовка старой копии настроек",
      "В этой копии нет задач. Quillet сохранит текущие задачи и заранее проверит, можно ли безопасно объединить их со старыми настройками.",
    ),
    legacy.resolutionsRequired && createResolver(legacy, decisions),
    !legacy.resolutionsRequired &&
      accepted > 0 &&
      element(
        "p",
        { class: "actions" },
        createBadge("Связи разрешены", "success"),
        `Принято решений по проектам: ${accepted}. Проверьте итоговые изменения ниже.`,
      ),
    createMigrationFacts(legacy),
  );
}

/**
 * Draws one decision for each project that would disappear, and one button that asks for a new
 * comparison. The button is locked while buildLegacyOptions returns null for the present
 * decisions. That is worked out once, at building, so the resolver has to be built again after a
 * choice for the button to follow.
 */
function createResolver(legacy: DashboardOnlyRestore, decisions: LegacyDecisions): HTMLElement {
  // Without reported project changes there are no rows, only the introduction and the button.
  const missing = legacy.projectChanges?.disappearing ?? [];
  return element(
    "div",
    { class: "decisions" },
    createIntroduction(
      "h4",
      "Что сделать со связями проектов",
      "Выберите действие для каждого проекта, который используется задачами, но отсутствует в выбранной старой копии.",
    ),
    ...missing.map((project) => createDecision(project, legacy.replacementProjects, decisions[project.id])),
    createActions(
      null,
      createActionButton("resolve-legacy-preview", "Обновить сравнение с выбранными решениями", {
        primary: true,
        disabled: buildLegacyOptions(legacy, decisions) === null,
      }),
    ),
  );
}

/**
 * Shows one project and the decision held for it. A project that has no entry yet arrives as
 * undefined and takes NO_DECISION, so the parameter can be taken apart without a check.
 */
function createDecision(
  { id, icon, title, relatedTaskCount }: MissingProjectEntry,
  replacements: ReplacementProjectEntry[],
  { action, replacementProjectId } = NO_DECISION,
): HTMLElement {
  // Shared by both selects. The field name is limited to the keys of a decision, so a marker can't
  // name something that a decision doesn't hold.
  const createSelect = (
    field: keyof LegacyDecision,
    label: string,
    options: readonly (readonly [string, string])[],
    chosen: string,
  ) => {
    // No listener is attached here: the project id and the field name on the element are what tell
    // one select from another. The label includes the project's title, as many selects with the
    // same visible label can stand on one page.
    const choice = createChoice("recovery", {
      "aria-label": `${label}: ${title || "Проект без названия"}`,
      "data-recovery-legacy-project": id,
      "data-recovery-legacy-field": field,
    });
    choice.show(options, chosen);
    return createField(label, choice.element);
  };
  // The id is the value and the title only the text, so two projects of the same name remain
  // distinct choices.
  const projects = replacements.map((project) => [project.id, `${project.icon || "📦"} ${project.title}`] as const);
  // The second select appears only for "replace"; keeping or unlinking needs no target. Its empty
  // first option gives an undecided replacement something to show, instead of seeming to have
  // picked the first project.
  return element(
    "section",
    { class: "decision", "data-row": id },
    element(
      "h4",
      { class: "decision-title" },
      emoji(icon || "📦"),
      ` ${title || "Проект без названия"}`,
      element("small", {}, `Связано задач: ${relatedTaskCount}`),
    ),
    createSelect("action", "Что сделать со связями", ACTIONS, action),
    action === "replace" &&
      createSelect(
        "replacementProjectId",
        "Новый проект",
        [["", "Выберите проект"], ...projects],
        replacementProjectId,
      ),
  );
}

/**
 * Reports what the conversion of the old settings did to identifiers, types and statuses. The
 * figures come ready from the comparison and are only displayed, folded away because no decision
 * above depends on them.
 */
function createMigrationFacts({ migration, schemaProfile }: DashboardOnlyRestore): HTMLElement {
  const { layout, workspaceCount, cardCount, hasStableCardIds } = schemaProfile;
  return createDisclosure(
    "Технические сведения о подготовке",
    createMetrics([
      ["Идентификаторов сохранено:", migration.preservedCardIds],
      ["Идентификаторов сопоставлено:", migration.matchedCardIds],
      ["Идентификаторов создано:", migration.generatedCardIds],
      ["Типов определено:", migration.inferredCardKinds],
      ["Статусов назначено:", migration.defaultedProjectStatuses],
    ]),
    element(
      "p",
      { class: "technical" },
      `Профиль: ${layout}; Workspace: ${workspaceCount}; карточек: ${cardCount}; стабильные ID: ${hasStableCardIds ? "есть" : "нет"}.`,
    ),
  );
}
