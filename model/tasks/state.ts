/** The task document ("tasks.json") and its vocabularies. */

export const TASKS_SCHEMA_VERSION = 1;
export const PRIORITIES = ["low", "normal", "high", "critical"] as const;
export const PROJECT_COLORS = ["cyan", "blue", "purple", "green", "amber", "orange", "pink", "gray"] as const;
export const ATTACHMENT_TYPES = ["url", "local_file", "local_folder"] as const;
export const TERMINAL_TYPES = ["done", "trash"] as const;
export const DATE_FIELDS = ["startDate", "dueDate", "releaseDate"] as const;
export const BOARD_SORTS = ["manual", "priority", "startDate", "dueDate", "releaseDate", "updated", "overdue"] as const;
export const TRASH_DISPLAY_MODES = ["separate", "column"] as const;
export const CARD_DENSITIES = ["compact", "standard"] as const;

export type Priority = (typeof PRIORITIES)[number];
export type ProjectColor = (typeof PROJECT_COLORS)[number];
export type AttachmentType = (typeof ATTACHMENT_TYPES)[number];
export type TerminalType = (typeof TERMINAL_TYPES)[number];
export type DateField = (typeof DATE_FIELDS)[number];
export type BoardSort = (typeof BOARD_SORTS)[number];
export type TrashDisplayMode = (typeof TRASH_DISPLAY_MODES)[number];
export type CardDensity = (typeof CARD_DENSITIES)[number];

/** Members that the program doesn't know pass through every record unchanged. */
export interface AttachmentRecord {
  id: string;
  type: AttachmentType;
  title: string;
  target: string;
  createdAt: string;
  [member: string]: unknown;
}

/** Each date is null or "YYYY-MM-DD". */
export interface TaskDates {
  startDate: string | null;
  dueDate: string | null;
  releaseDate: string | null;
  [member: string]: unknown;
}

export interface TaskRecord {
  id: string;
  number: number;
  title: string;
  description: string;
  statusId: string;
  priority: Priority;
  projectIds: string[];
  dates: TaskDates;
  rank: number;
  attachments: AttachmentRecord[];
  previousStatusId: string | null;
  createdAt: string;
  updatedAt: string;
  statusChangedAt: string;
  completedAt: string | null;
  trashedAt: string | null;
  [member: string]: unknown;
}

export interface StatusRecord {
  id: string;
  systemKey: string | null;
  label: string;
  color: string;
  position: number;
  enabled: boolean;
  protected: boolean;
  terminalType: TerminalType | null;
  [member: string]: unknown;
}

export interface DateFieldSetting {
  enabled: boolean;
  milestoneStatusId: string;
  [member: string]: unknown;
}

export interface BoardSettings {
  defaultSort: BoardSort;
  showDoneColumn: boolean;
  trashDisplayMode: TrashDisplayMode;
  cardDensity: CardDensity;
  [member: string]: unknown;
}

export interface TaskSettings {
  defaultStatusId: string;
  defaultPriority: Priority;
  doneStatusId: string;
  trashStatusId: string;
  dateFields: Record<DateField, DateFieldSetting> & { [member: string]: unknown };
  board: BoardSettings;
  widget: { todayLimit: number; overdueLimit: number; [member: string]: unknown };
  [member: string]: unknown;
}

export interface ProjectAppearanceRecord {
  color: ProjectColor;
  lastKnownTitle: string;
  lastKnownIcon: string;
  detached: boolean;
  [member: string]: unknown;
}

export interface TaskState {
  schemaVersion: 1;
  revision: number;
  nextTaskNumber: number;
  settings: TaskSettings;
  statuses: StatusRecord[];
  /** By project card identifier. */
  projectAppearance: Record<string, ProjectAppearanceRecord>;
  tasks: TaskRecord[];
  [member: string]: unknown;
}
