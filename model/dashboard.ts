/** The dashboard document ("config.json"): workspaces of three cards with links and notes. */

export const ALLOWED_CARD_KINDS = ["collection", "project"] as const;
export const ALLOWED_PROJECT_STATUSES = ["active", "support", "paused", "idea", "completed"] as const;

export type LinkType = "url" | "folder" | "file" | "command";
export type CardKind = (typeof ALLOWED_CARD_KINDS)[number];
export type ProjectStatus = (typeof ALLOWED_PROJECT_STATUSES)[number];

/** Tasks refer to a project by the identifier of its card. */
const CARD_ID_PATTERN = /^card_[0-9a-f]{32}$/;

export function isValidCardId(value: unknown): value is string {
  return typeof value === "string" && CARD_ID_PATTERN.test(value);
}

/** Members that the program doesn't know pass through every record unchanged. */
export interface LinkRecord {
  label: string;
  /** Usually a `LinkType`; other texts are stored without complaint. */
  type: string;
  value: string;
  [member: string]: unknown;
}

export interface ProjectMetaRecord {
  status: ProjectStatus;
  [member: string]: unknown;
}

export type NoteTextSize = "small" | "normal" | "large";

export interface NoteRun {
  text: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  size: NoteTextSize;
}

export type NoteBlock = { type: "paragraph"; runs: NoteRun[] } | { type: "ordered-list"; items: NoteRun[][] };

export interface CardNote {
  version: 1;
  blocks: NoteBlock[];
}

export interface CardRecord {
  /** Absent until the server gives the card its identifier. */
  id?: string;
  title: string;
  icon: string;
  kind: CardKind;
  links: LinkRecord[];
  projectMeta?: ProjectMetaRecord;
  note?: CardNote;
  [member: string]: unknown;
}

export interface WorkspaceRecord {
  id: string;
  title: string;
  icon: string;
  archived?: boolean;
  /** Always three. */
  blocks: CardRecord[];
  [member: string]: unknown;
}

export interface TaskTrackerRecord {
  enabled: boolean;
  title: string;
  icon: string;
}

export interface DashboardConfig {
  appTitle: string;
  activeWorkspaceId: string;
  workspaces: WorkspaceRecord[];
  taskTracker: TaskTrackerRecord;
  [member: string]: unknown;
}
