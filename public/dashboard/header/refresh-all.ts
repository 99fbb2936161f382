import { getWebAddress } from "../../../model/link-text.ts";
import { labelButton } from "../../ui/buttons.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { showStatus } from "../../ui/status-line.ts";
import { renewSiteIcons } from "../links/link-icon.ts";
import { reloadConfig, updateTasks } from "../loading.ts";
import { renderNews } from "../render.ts";
import { type FaviconRefresh, refreshFaviconCache } from "../requests.ts";
import { saveLeftovers } from "../saving.ts";
import { dashboard } from "../state.ts";

const REFRESHING = "Обновляю конфиг, задачи и иконки...";

export async function refreshAll(button: HTMLButtonElement): Promise<void> {
  const label = button.title;
  labelButton(button, REFRESHING);
  button.classList.add("loading");
  showStatus(REFRESHING, "loading", 0);
  await refreshParts();
  button.classList.remove("loading");
  labelButton(button, label);
}

/** Loads both documents again, then the icons of all linked sites. Each part may fail by itself. */
async function refreshParts(): Promise<void> {
  const [config, tasks] = await Promise.allSettled([saveLeftovers().then(reloadConfig), updateTasks()]);
  const [favicons] = await Promise.allSettled([refreshFavicons()]);
  showOutcome({ конфиг: config, задачи: tasks, иконки: favicons }, favicons);
}

/** Null when no site is linked. */
async function refreshFavicons(): Promise<FaviconRefresh | null> {
  const urls = linkedSites();
  if (urls.length === 0) return null;
  const refresh = await refreshFaviconCache(urls);
  renewSiteIcons();
  await renderNews();
  return refresh;
}

/** One address for each site: its icon is looked for by nothing else, and long ones together are too much to send. */
function linkedSites(): string[] {
  const links = dashboard.currentConfig?.workspaces.flatMap(({ blocks }) => blocks.flatMap((card) => card.links)) ?? [];
  const addresses = links.flatMap(({ type, value }) => (type === "url" && getWebAddress(value)) || []);
  return [...new Map(addresses.map(({ hostname, origin }) => [hostname, origin])).values()];
}

function showOutcome(
  parts: Record<string, PromiseSettledResult<unknown>>,
  favicons: PromiseSettledResult<FaviconRefresh | null>,
): void {
  const failed = Object.entries(parts).filter(([, part]) => part.status === "rejected");
  const first = failed[0]?.[1];
  if (first?.status === "rejected") {
    showStatus(`Обновлено частично: ошибка — ${failed.map(([name]) => name).join(", ")}`, "warning", 4200);
    showErrorNotification(first.reason, "Часть данных не удалось обновить.");
    return;
  }
  const refresh = favicons.status === "fulfilled" ? favicons.value : null;
  const text = refresh?.requested
    ? `Всё обновлено · иконки ${refresh.refreshed}/${refresh.requested}`
    : "Конфиг и задачи обновлены · сайтов для иконок нет";
  showStatus(text, "success", 3200);
}
