import type { HealthReport } from "../../model/health.ts";
import { showRuntimePanel } from "../runtime/panel.ts";

/** Tells why normal work has stopped, as long as the page has no recovery center to do more about it. */
export function showRecoveryNotice({ blockingIssues, primaryState }: HealthReport): void {
  const reasons = blockingIssues.map(({ message }) => message.replace(/\.?$/, ".")).join(" ");
  showRuntimePanel({
    kind: "error",
    title: "Обычная работа приостановлена",
    message: `${reasons} Данные не удалены: работа остановлена, чтобы защитить их.`.trim(),
    primaryState,
  });
}
