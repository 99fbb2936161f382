/** How the recovery center names what the server tells by a word of its own. */

import { ownMember } from "../../model/json.ts";
import { DISK_REFUSALS } from "../ui/api-error.ts";

type Labels = Readonly<Record<string, string>>;

/** Adds what the disk has refused, if it has, to the message about what came of it. */
export function addCause(message: string, codes: unknown[]): string {
  const cause = codes.map((code) => ownMember(DISK_REFUSALS, String(code))).find(Boolean);
  return cause ? `${message} ${cause}` : message;
}

const SOURCE_TYPES: Labels = {
  unified_snapshot: "Полная резервная копия",
  protected_config_snapshot: "Защитная копия настроек",
  legacy_latest_config: "Старая копия настроек",
  legacy_config_history: "Старая копия настроек из истории",
  snapshot: "Резервная копия",
};

const REASONS: Labels = {
  task_create: "До создания задачи",
  task_update: "До изменения задачи",
  task_move: "До перемещения задачи",
  task_trash: "До перемещения задачи в корзину",
  task_restore: "До восстановления задачи",
  task_delete: "До удаления задачи",
  task_settings_update: "До изменения настроек задач",
  task_status_create: "До создания статуса",
  task_status_update: "До изменения статуса",
  task_status_delete: "До удаления статуса",
  task_status_reorder: "До изменения порядка статусов",
  task_workflow_reset: "До сброса рабочего процесса",
  project_appearance_update: "До изменения цвета проекта",
  project_lifecycle: "До изменения жизненного цикла проекта",
  pre_ai_task_import_apply: "До импорта задач",
  pre_ai_cards_import_apply: "До импорта карточек",
  pre_unified_restore: "Перед восстановлением полной копии",
  pre_legacy_config_restore: "Перед восстановлением старых настроек",
  stable_card_id_migration: "Перед обновлением структуры данных",
  initial_tasks_storage: "Перед первой настройкой задач",
  latest_config_backup: "Последняя резервная копия настроек",
};

const CAPABILITIES: Labels = {
  recoveryCenter: "Recovery Center",
  recoveryCatalog: "список резервных копий",
  catalog: "список резервных копий",
  recoveryPreview: "сравнение с резервной копией",
  preview: "сравнение с резервной копией",
  recoveryApply: "восстановление данных",
  applyRestore: "восстановление данных",
  diagnostics: "подробная диагностика",
  diagnosticBundle: "сохранение диагностики",
  protectedSnapshot: "защитная копия текущих данных",
  dashboard: "главный экран",
  taskBoard: "доска задач",
  normalMutations: "обычные изменения данных",
};

const CHANGED_FIELDS: Labels = {
  number: "номер",
  title: "название",
  description: "описание",
  status: "статус",
  priority: "приоритет",
  projects: "проекты",
  dates: "даты",
  rank: "порядок",
  attachments: "вложения",
  previousStatus: "предыдущий статус",
  createdAt: "дата создания",
  updatedAt: "дата изменения",
  statusChangedAt: "дата смены статуса",
  completedAt: "дата завершения",
  trashedAt: "дата удаления",
  label: "название",
  color: "цвет",
  position: "порядок",
  enabled: "доступность",
  protected: "защита",
  terminalType: "итоговое действие",
  systemKey: "системное назначение",
  icon: "значок",
  archived: "архив",
  cards: "карточки",
  workspace: "Workspace",
  workspaceArchived: "архив Workspace",
  workspacePosition: "порядок Workspace",
  links: "ссылки",
  note: "заметка",
  kind: "тип карточки",
  detached: "связь с проектом",
  defaultStatusId: "статус по умолчанию",
  defaultPriority: "приоритет по умолчанию",
  doneStatusId: "статус завершения",
  trashStatusId: "статус Trash",
  dateFields: "поля дат",
  board: "доска",
  widget: "виджет",
};

export const formatSourceType = (type: string): string =>
  ownMember(SOURCE_TYPES, type) ?? "Резервная копия неизвестного формата";

export const formatCapabilityLabel = (name: string): string => ownMember(CAPABILITIES, name) ?? "часть обычных функций";

export const formatChangedField = (field: string): string => ownMember(CHANGED_FIELDS, field) ?? formatReason(field);

/** Why a copy was made. A reason that was written in words is shown as it stands, a program's word never. */
export function formatReason(reason: string | null | undefined): string {
  const text = reason?.trim() ?? "";
  return ownMember(REASONS, text) ?? (/^[\w-]*$/.test(text) ? "Резервная копия" : text);
}
