import type { TaskStoreState } from "../store/store.ts";
import type { StatePanel } from "./state-panel.ts";

/** Why there is nothing to work with. A short reload leaves the tasks in sight. */
export function describeObstacle({ phase, snapshot, error }: TaskStoreState, isWaiting: boolean): StatePanel | null {
  if (phase === "idle" || (phase === "loading" && (isWaiting || snapshot.revision === null))) {
    return {
      kind: "loading",
      glyph: "◌",
      title: "Загружаем Kanban",
      text: "Получаем workflow и задачи с локального сервера Task.",
    };
  }
  if (phase === "blocked") {
    return {
      kind: "blocked",
      glyph: "!",
      title: "Хранилище Task заблокировано",
      text: error?.message || "Хранилище переведено в защитный режим для защиты данных.",
      canRetry: true,
      needsRecovery: true,
    };
  }
  if (phase === "error") {
    return {
      kind: "error",
      glyph: "!",
      title: "Не удалось открыть Task Tracker",
      text: error?.message || "Проверьте локальный сервер и повторите загрузку.",
      canRetry: true,
      needsRecovery: error !== null && error.status > 0 && !error.isDiskRefusal,
    };
  }
  return null;
}
