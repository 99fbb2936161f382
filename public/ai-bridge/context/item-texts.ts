import type { Availability } from "../../../model/ai-bridge/context.ts";
import type { CatalogItem, GroupKey } from "./groups.ts";

/** What a row says: an icon that the user chose, a title, and a quieter line. */
export interface ItemTexts {
  icon?: string;
  title: string;
  meta: string;
}

/** The words for an item of the catalogue, by the group that it stands in. */
export function describeItem<Key extends GroupKey>(key: Key, item: CatalogItem): ItemTexts {
  return DESCRIPTIONS[key](item as CatalogItem<Key>);
}

const DESCRIPTIONS: { [Key in GroupKey]: (item: CatalogItem<Key>) => ItemTexts } = {
  tasks: ({ displayNumber, title, statusLabel, priority }) => ({
    title: `${displayNumber} · ${title}`,
    meta: `${statusLabel} · ${PRIORITY_LABELS[priority] ?? (priority || "приоритет не указан")}`,
  }),
  projects: ({ icon, title, archived, detached }) => ({
    icon: icon || "📦",
    title,
    meta: [archived && "в архиве", detached && "отсоединён"].filter(Boolean).join(" · ") || "доступный проект",
  }),
  workspaces: ({ icon, title, archived }) => ({
    icon: icon || "🌙",
    title,
    meta: archived ? "в архиве" : "активен",
  }),
  cards: ({ icon, title, workspaceTitle, slot }) => ({
    icon: icon || "📦",
    title,
    meta: `${workspaceTitle} · место ${slot}`,
  }),
  cardUrls: (link) => ({ title: link.label, meta: describeAddress(link) }),
  cardLinks: (link) => ({
    title: link.label,
    meta: `${link.cardTitle} · ${
      link.type === "url"
        ? describeAddress(link, "URL будет исключён")
        : `${describeSource(link.type)} · путь не передаётся`
    }`,
  }),
  taskAttachments: (attachment) => ({
    title: `${attachment.taskDisplayNumber} · ${attachment.title}`,
    meta:
      attachment.type === "url"
        ? describeAddress(attachment)
        : `${describeSource(attachment.type)} · только название и тип, без локального пути`,
  }),
};

const PRIORITY_LABELS: Readonly<Record<string, string>> = {
  low: "низкий приоритет",
  normal: "обычный приоритет",
  high: "высокий приоритет",
};

function describeAddress(link: Availability, refusal = "Недоступно"): string {
  if (link.available) return link.displayUrl ?? "";
  const reason = link.unavailableReason ?? "";
  return `${refusal}: ${REASONS[reason] ?? reason}`;
}

/** Why an address is not shown to an assistant. */
const REASONS: Readonly<Record<string, string>> = {
  url_empty: "адрес не указан",
  url_too_long: "слишком длинный адрес",
  url_invalid: "адрес не распознан",
  protocol_forbidden: "не веб-адрес",
  non_standard_port: "нестандартный порт",
  private_host: "внутренний адрес сети",
  display_url_too_long: "слишком длинный адрес",
};

const describeSource = (type: string) => (type === "local_file" ? "локальный файл" : "локальный источник");
