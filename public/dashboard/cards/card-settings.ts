/** What edit mode offers for a card as a whole: whether it is a project, and the project's status. */

import type { CardKind, CardRecord, ProjectStatus } from "../../../model/dashboard.ts";
import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { showStatus } from "../../ui/status-line.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { demand, findCard } from "../document.ts";
import { changeProjects } from "../project-lifecycle.ts";
import { getProjectStatusConfig } from "../project-status.ts";
import { saveAndRender } from "../saving.ts";
import { createProjectStatusPicker } from "./status-picker.ts";

export function createCardProjectSettings(card: CardRecord): HTMLElement {
  const isProject = card.kind === "project";
  const settings = element(
    "section",
    {
      class: `card-project-settings ${isProject ? "card-project-settings-active" : ""}`.trim(),
      "aria-label": "Свойства карточки",
    },
    element(
      "div",
      { class: "card-setting" },
      element(
        "div",
        { class: "card-setting-text" },
        element("p", { class: "card-setting-title" }, "Проектная карточка"),
        element(
          "p",
          { class: "card-setting-hint" },
          isProject ? "Статус проекта виден в обычном режиме." : "Включи, чтобы добавить статус и проектные свойства.",
        ),
      ),
      createKindSwitch(card),
    ),
  );
  if (isProject) settings.append(createStatusSetting(card));
  return settings;
}

const SWITCH_LABELS: Record<CardKind, string> = {
  collection: "Включить проектный режим карточки",
  project: "Отключить проектный режим карточки",
};

function createKindSwitch(card: CardRecord): HTMLElement {
  const isProject = card.kind === "project";
  const nextKind = isProject ? "collection" : "project";
  const button = createButton("switch", isProject ? "Вкл" : "Выкл");
  button.setAttribute("role", "switch");
  button.setAttribute("aria-checked", String(isProject));
  button.setAttribute("aria-label", SWITCH_LABELS[card.kind]);
  button.title = isProject ? "Сделать обычной карточкой" : "Пометить карточку как проект";
  button.dataset.successor = SWITCH_LABELS[nextKind];
  button.addEventListener("click", () => {
    whileBusy(button, () => saveCardKind(card, nextKind)).catch((error) =>
      showErrorNotification(error, "Не удалось изменить тип карточки."),
    );
  });
  return button;
}

async function saveCardKind(card: CardRecord, nextKind: CardKind): Promise<void> {
  const isChanged = await changeProjects(
    { type: "set_card_kind", cardId: card.id ?? "", nextKind },
    { analysing: "Анализирую связи проекта...", cancelled: "Изменение отменено" },
    nextKind === "project"
      ? {
          eyebrow: "Связи проекта",
          title: `Включить проектный режим «${card.title}»?`,
          text: "Сохранённые исторические связи будут автоматически подключены снова.",
        }
      : {
          eyebrow: "Связи проекта",
          title: `Отключить проектный режим «${card.title}»?`,
          text: "Проект исчезнет из каталога. Выберите, что сделать с каждой связанной задачей.",
          confirmLabel: "Отключить проект",
          cancelLabel: "Отмена",
        },
  );
  if (!isChanged) return;
  if (nextKind === "project") {
    showStatus("Карточка отмечена как проект", "success");
    showNotification({
      type: "success",
      title: "Проектный режим включён",
      message: "Проект добавлен в каталог. Исторические связи, если они были, восстановлены автоматически.",
    });
  } else {
    showStatus("Проектный режим отключён", "success");
    showNotification({
      type: "success",
      title: "Обычная карточка",
      message: "Связи проекта обработаны выбранным способом.",
    });
  }
}

function createStatusSetting(card: CardRecord): HTMLElement {
  const cardId = card.id ?? "";
  const picker = createProjectStatusPicker(card.projectMeta?.status ?? "active", async (next, previous) => {
    const shownCard = picker.closest<HTMLElement>(".project-card");
    if (shownCard) shownCard.dataset.projectStatus = next;
    try {
      await saveCardProjectStatus(cardId, next);
    } catch (error) {
      if (shownCard) shownCard.dataset.projectStatus = previous;
      throw error;
    }
    flashCard(cardId);
  });
  return element(
    "div",
    { class: "card-setting" },
    element("p", { class: "card-setting-title" }, "Статус проекта"),
    picker,
  );
}

async function saveCardProjectStatus(cardId: string, status: ProjectStatus): Promise<void> {
  await saveAndRender(`Статус проекта: ${getProjectStatusConfig(status).label}`, (draft) => {
    const card = demand(findCard(cardId, draft));
    if (card.kind === "project") card.projectMeta = { ...card.projectMeta, status };
  });
}

/** The card has been drawn anew by now. */
function flashCard(cardId: string): void {
  const card = document.querySelector(`.project-card[data-card-id="${cardId}"]`);
  card?.classList.add("project-status-changing");
  // A card that is moved later must not flash again.
  card?.addEventListener("animationend", () => card.classList.remove("project-status-changing"), { once: true });
}
