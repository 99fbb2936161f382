import type { CardsLifecyclePreview, LifecycleResolution } from "../../../model/ai-bridge/cards-import.ts";
import { createChoice } from "../../ui/choice.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { createDecisionList } from "./preview-view.ts";

/** What becomes of the tasks of one project that leaves the dashboard. */
export interface ProjectDecision extends Omit<LifecycleResolution, "action"> {
  /** Empty as long as nothing is decided. */
  action: LifecycleResolution["action"] | "";
}

const ACTIONS: readonly (readonly [ProjectDecision["action"], string])[] = [
  ["", "Выберите решение"],
  ["keep", "Сохранить отсоединённые связи"],
  ["unlink", "Удалить связи с задачами"],
  ["replace", "Заменить проект"],
];

/** Projects that leave or join the dashboard with an import, and their tasks. */
export function createLifecycle(
  { required, disappearingProjects, appearingProjects, affectedTasks, replacementProjects }: CardsLifecyclePreview,
  decisions: ProjectDecision[],
  onDecision: () => void,
): HTMLElement | null {
  if (!required) return null;
  const rows = disappearingProjects.flatMap((project, index) => {
    const decision = decisions[index];
    return decision ? [createProject(project, decision, replacementProjects, onDecision)] : [];
  });
  return createDecisionList(
    "Связи с задачами и проектами",
    "ai-bridge-cards-preview-lifecycle",
    element(
      "p",
      { class: "group-text" },
      `Исчезнет проектов: ${disappearingProjects.length} · появится: ${appearingProjects.length} · затронуто задач: ${affectedTasks.length}.`,
    ),
    ...rows,
  );
}

function createProject(
  { title, icon, relatedTaskCount }: CardsLifecyclePreview["disappearingProjects"][number],
  decision: ProjectDecision,
  replacements: CardsLifecyclePreview["replacementProjects"],
  onDecision: () => void,
): HTMLElement {
  const action = createChoice("ai-bridge", { "aria-label": "Решение" });
  const replacement = createChoice("ai-bridge", { "aria-label": "Проект для замены" });
  const options = replacements.map((project) => [project.projectRef, `${project.icon} ${project.title}`] as const);
  const show = () => {
    const isReplaced = decision.action === "replace";
    action.show(ACTIONS, decision.action);
    replacement.show([["", "Проект для замены"], ...options], decision.replacementProjectRef, !isReplaced);
    setAttributes(action.select, { "aria-invalid": decision.action === "" });
    setAttributes(replacement.select, { "aria-invalid": isReplaced && !decision.replacementProjectRef });
  };
  action.select.addEventListener("change", () => {
    decision.action = action.select.value as ProjectDecision["action"];
    if (decision.action !== "replace") decision.replacementProjectRef = null;
    show();
    onDecision();
  });
  replacement.select.addEventListener("change", () => {
    decision.replacementProjectRef = replacement.select.value || null;
    show();
    onDecision();
  });
  show();
  return element(
    "div",
    { class: "row lifecycle", "data-row": decision.resolutionRef },
    element("p", {}, element("b", {}, emoji(icon), ` ${title}`), ` · связанных задач: ${relatedTaskCount}`),
    action.element,
    replacement.element,
  );
}
