import type { CardRecord, ProjectStatus } from "../../model/dashboard.ts";
import { element } from "../ui/element.ts";

export interface ProjectStatusChoice {
  value: ProjectStatus;
  label: string;
  description: string;
  tone: string;
}

/** In the order in which they are offered. Whatever has none of them is active. */
export const PROJECT_STATUSES: readonly [ProjectStatusChoice, ...ProjectStatusChoice[]] = [
  { value: "active", label: "Активный", description: "Основная работа по проекту идёт сейчас.", tone: "green" },
  {
    value: "support",
    label: "Поддержка",
    description: "Проект работает и требует периодических изменений.",
    tone: "blue",
  },
  { value: "paused", label: "Пауза", description: "Работа по проекту временно остановлена.", tone: "amber" },
  { value: "idea", label: "Идея", description: "Проект находится на стадии идеи или подготовки.", tone: "purple" },
  { value: "completed", label: "Завершён", description: "Основная работа по проекту закончена.", tone: "gray" },
];

export function getProjectStatusConfig(value: unknown): ProjectStatusChoice {
  return PROJECT_STATUSES.find((choice) => choice.value === value) ?? PROJECT_STATUSES[0];
}

export function createProjectStatusBadge(card: CardRecord): HTMLElement {
  const status = getProjectStatusConfig(card.projectMeta?.status);
  return element(
    "span",
    {
      class: "badge badge-dot project-status-badge",
      "data-status": status.value,
      "data-tone": status.tone,
      title: status.description,
      role: "img",
      "aria-label": describeStatus(status),
    },
    status.label,
  );
}

/** The status in full, for those who don't see its colour or its place. */
export function describeStatus({ label, description }: ProjectStatusChoice): string {
  return `Статус проекта: ${label}. ${description}`;
}
