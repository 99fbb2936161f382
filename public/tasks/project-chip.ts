import type { ProjectEntry } from "../../model/tasks/api.ts";
import { element } from "../ui/element.ts";
import { emoji } from "../ui/icons.ts";

type ShownProject = Pick<ProjectEntry, "title" | "icon" | "color" | "detached">;

/** The mark of a project on its tasks. */
export function createProjectChip({ title, icon: sign, color, detached }: ShownProject): HTMLElement {
  const picture = sign && emoji(sign);
  if (picture) picture.classList.add("tasks-project-chip-icon");
  return element(
    "span",
    {
      class: `tasks-project-chip${detached ? " tasks-project-chip-detached" : ""}`,
      "data-project-color": color || "gray",
      title: detached ? "Проект больше не существует в активном Dashboard" : title,
    },
    picture,
    element("span", { class: "tasks-project-chip-title" }, title || "Отсоединённый проект"),
  );
}
