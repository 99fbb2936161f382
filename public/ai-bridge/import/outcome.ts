import { createStatusPanel, type StatusPanel } from "../../ui/status-panel.ts";
import type { ImportKind } from "./import-kind.ts";

export interface Outcome<Result> {
  result: Result;
  /** Why the page could not show what was stored. */
  reloadError: Error | null;
}

/** Says what an import has stored, and that nobody needs to do it again. */
export function describeOutcome<Preview, Result>(
  kind: ImportKind<Preview, Result>,
  { result, reloadError }: Outcome<Result>,
  ways: { returnToOverview(): void; clear(): void; checkRest(): void },
): StatusPanel {
  const restCount = kind.countRest?.() ?? 0;
  return {
    kind: "success",
    ...kind.describeResult(result),
    tabIndex: -1,
    actions: [
      ...(restCount > 0
        ? [{ label: `Импортировать остальные карточки: ${restCount}`, primary: true, onClick: ways.checkRest }]
        : []),
      { label: "Вернуться к выбору сценария", primary: restCount === 0, onClick: ways.returnToOverview },
      { label: "Начать новый импорт", onClick: ways.clear },
    ],
    content: [
      reloadError &&
        createStatusPanel({
          kind: "warning",
          message: "Изменения уже сохранены. Не запускайте импорт повторно.",
          ...kind.reloadFailure,
          technicalMessage: reloadError.message || "Локальное обновление интерфейса не завершилось.",
        }),
    ],
  };
}
