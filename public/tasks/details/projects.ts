import type { ProjectEntry } from "../../../model/tasks/api.ts";
import { PROJECT_COLORS } from "../../../model/tasks/state.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { createRows, type Row } from "../../ui/rows.ts";
import { PROJECT_COLOR_LABELS } from "./choices.ts";
import { createChoice, createInput, createSection } from "./controls.ts";
import type { DetailsView, Section } from "./view.ts";

interface ShownProject {
  project: ProjectEntry;
  isSelected: boolean;
}

export function createProjectEditor(): Section {
  const list = element("div", { class: "tasks-details-list tasks-details-project-list" });
  const empty = element("p", { class: "field-hint" }, "В Dashboard пока нет проектных карточек.");
  const showRows = createRows(list, ({ project }: ShownProject) => project.id, createProjectRow);
  /** Those that the task had at first. They lead the list for as long as the panel is open, so that no row runs away. */
  let leading: ReadonlySet<string> | null = null;
  return {
    element: createSection("Проекты", "Можно выбрать несколько · цвет общий для Task Tracker", list, empty),
    update(view) {
      leading ??= new Set(view.draft.projectIds);
      const shown = listProjects(view, leading);
      showRows(shown);
      empty.hidden = shown.length > 0;
    },
  };
}

function listProjects({ draft, snapshot }: DetailsView, leading: ReadonlySet<string>): ShownProject[] {
  const selected = new Set(draft.projectIds);
  const { compare } = new Intl.Collator("ru");
  return snapshot.projects
    .filter(({ id, detached }) => !detached || selected.has(id))
    .sort(
      (left, right) =>
        Number(leading.has(right.id)) - Number(leading.has(left.id)) || compare(left.title ?? "", right.title ?? ""),
    )
    .map((project) => ({ project, isSelected: selected.has(project.id) }));
}

function createProjectRow({ project: { id, title: name } }: ShownProject): Row<ShownProject> {
  const box = createInput("projectId", { type: "checkbox", class: "checkbox", value: id });
  const sign = element("span");
  const title = element("span", { class: "tasks-details-project-title" });
  const place = element("span", { class: "field-hint" });
  const color = createChoice("projectColor", "project-color", {
    "data-project-id": id,
    "aria-label": `Цвет проекта ${name || id}`,
  });
  const row = element(
    "div",
    {},
    element(
      "label",
      { class: "tasks-details-project-main" },
      box,
      sign,
      element("span", { class: "tasks-details-project-names" }, title, place),
    ),
    element("label", {}, element("span", { class: "visually-hidden" }, "Цвет"), color.element),
  );
  return {
    element: row,
    update({ project, isSelected }) {
      row.className = "tasks-details-project-row";
      row.classList.toggle("is-selected", isSelected);
      row.classList.toggle("is-detached", project.detached);
      row.dataset.projectColor = project.color || "gray";
      box.checked = isSelected;
      sign.replaceChildren(emoji(project.icon || "◫"));
      title.textContent = project.title || "Отсоединённый проект";
      title.title = title.textContent;
      place.textContent = describePlace(project);
      color.show(
        PROJECT_COLORS.map((value) => [value, PROJECT_COLOR_LABELS[value]]),
        project.color || "gray",
      );
    },
  };
}

function describePlace({ detached, archived }: ProjectEntry): string {
  if (detached) return "Detached tag · можно только отвязать";
  return archived ? "Проект из архивного Workspace" : "Проектная карточка Dashboard";
}
