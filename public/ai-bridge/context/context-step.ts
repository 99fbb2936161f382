/** The first step of a request: which of the user's data an assistant is to see. It never changes any. */

import type { ContextCatalog, ContextPreviewRequest } from "../../../model/ai-bridge/context.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { element } from "../../ui/element.ts";
import { placeChildren } from "../../ui/slots.ts";
import { createStatusPanel } from "../../ui/status-panel.ts";
import type { AiBridgeApiError } from "../api-error.ts";
import { createRecoveryAction, getErrorPresentation } from "../error-texts.ts";
import type { Flow, FlowSurroundings } from "../flow.ts";
import { ask, createRequestController } from "../flow-state.ts";
import { createNote } from "../note.ts";
import type { PromptComposer } from "../prompt/composer.ts";
import { collectBoardTaskIds } from "./board-tasks.ts";
import { createPicker } from "./picker.ts";
import { createPreparedData } from "./prepared-data.ts";
import { createSelection } from "./selection.ts";

export type ContextSurroundings = Pick<FlowSurroundings, "api" | "tours" | "taskStore" | "openRecovery">;

const AUTOMATIC_DATA: Readonly<Record<AiBridgeDomain, string>> = {
  tasks:
    "Quillet добавит доступные статусы, приоритеты и включённые поля дат. Существующие задачи и проекты попадут в запрос только после вашего выбора.",
  cards:
    "Quillet добавит правила для карточек и публичных веб-ссылок. Локальные пути не попадут в запрос. Дополнительные данные выбираете вы.",
};

const WAITS = {
  loading: {
    title: "Загружаем доступные данные",
    message: "Quillet читает текущее состояние только на этом устройстве.",
  },
  "preview-loading": {
    title: "Подготавливаем данные для запроса",
    message: "Проверяем выбранные элементы. Данные Quillet не изменяются.",
  },
} as const;

type FailureTexts = Readonly<Record<"title" | "message" | "nextStep" | "retryLabel", string>>;

const LOAD_FAILURE: FailureTexts = {
  title: "Не удалось загрузить доступные данные",
  message: "Quillet не смог прочитать текущее состояние. Ничего не изменено.",
  nextStep: "Повторите загрузку. Если ошибка останется, обновите Dashboard.",
  retryLabel: "Повторить загрузку",
};
const PREVIEW_FAILURE: FailureTexts = {
  title: "Не удалось подготовить выбранные данные",
  message: "Quillet остановился до создания запроса. Данные не отправлялись.",
  nextStep: "Проверьте выбор и повторите подготовку.",
  retryLabel: "Повторить подготовку",
};
/** Whoever takes all tasks along meets this one, and would else only try again. */
const TOO_MUCH_DATA: FailureTexts = {
  ...PREVIEW_FAILURE,
  nextStep: "Выбрано слишком много данных. Снимите часть отметок и повторите подготовку.",
};

/** The composer takes over with each finished preview, and forgets it when anything here changes. */
export function createContextStep(
  domain: AiBridgeDomain,
  composer: PromptComposer,
  { api, tours, taskStore, openRecovery }: ContextSurroundings,
): Flow {
  const screenId = tours.getPromptScreenId(domain);
  const request = createRequestController();
  const selection = createSelection(domain);
  const picker = createPicker({
    domain,
    selection,
    collectBoardTaskIds: () => collectBoardTaskIds(taskStore, catalog),
    onChange() {
      clearPreview();
      draw();
    },
    onContinue: () => void buildPreview(),
  });
  const note = createNote("i", "Что Quillet добавит автоматически", AUTOMATIC_DATA[domain], {
    "data-onboarding-id": "ai-bridge-context-safety",
  });

  let root: HTMLElement | null = null;
  let status: "ready" | keyof typeof WAITS = "ready";
  let catalog: ContextCatalog | null = null;
  /** Why the last attempt failed. It stays in view until the next one. */
  let failure: HTMLElement | null = null;
  let preview: { element: HTMLElement; composerRoot: HTMLElement } | null = null;

  function clearPreview(): void {
    request.cancel();
    preview = null;
    composer.invalidateContext();
  }

  /** Each time that something is chosen: the server would refuse whatever is built on older data. */
  async function loadCatalog(): Promise<void> {
    clearPreview();
    tours.setPending(screenId, { reason: "context-loading" });
    status = "loading";
    failure = null;
    draw();
    const answer = await ask(request, (signal) => api.getContextCatalog(domain, { signal }));
    if (!answer) return;
    status = "ready";
    if (answer instanceof Error) {
      catalog = null;
      showFailure(answer, LOAD_FAILURE, () => void loadCatalog());
      return;
    }
    catalog = answer;
    selection.useCatalog(answer.catalog);
    draw();
    if (document.activeElement === document.body) picker.focus();
  }

  async function buildPreview(): Promise<void> {
    if (!catalog) return;
    const contextRequest: ContextPreviewRequest = {
      domain,
      binding: { ...catalog.binding },
      ...selection.toPayload(),
    };
    tours.beginOperation("context-preview");
    status = "preview-loading";
    failure = null;
    draw();
    const answer = await ask(request, (signal) => api.createContextPreview(contextRequest, { signal }));
    if (!answer) return;
    status = "ready";
    if (!(answer instanceof Error)) {
      showPreview(contextRequest, answer);
    } else if (answer.code === "AI_BRIDGE_CONTEXT_STALE") {
      catalog = null;
      showFailure(answer, LOAD_FAILURE, () => void loadCatalog());
    } else {
      const texts = answer.category === "limit" ? TOO_MUCH_DATA : PREVIEW_FAILURE;
      showFailure(answer, texts, () => void buildPreview());
    }
  }

  function showFailure(error: AiBridgeApiError, { retryLabel, ...texts }: FailureTexts, retry: () => void): void {
    const { title, message, nextStep } = texts;
    failure = createStatusPanel({
      ...getErrorPresentation(error, { ...texts, inputTitle: title, inputMessage: message, inputNextStep: nextStep }),
      actions: [createRecoveryAction(error, openRecovery) ?? { label: retryLabel, primary: true, onClick: retry }],
      tabIndex: -1,
    });
    draw();
    failure.focus();
  }

  function showPreview(contextRequest: ContextPreviewRequest, answer: ContextPreview): void {
    const composerRoot = element("div", {
      class: `bridge-part ai-${domain === "tasks" ? "task" : "cards"}-prompt-root`,
    });
    preview = { element: createPreparedData(answer, () => void loadCatalog()), composerRoot };
    draw();
    composer.mount(composerRoot, { contextRequest, preview: answer });
    composer.focus();
  }

  function draw(): void {
    if (root) placeChildren(root, drawView());
  }

  function drawView(): (HTMLElement | false)[] {
    if (status !== "ready") return [createStatusPanel({ kind: "loading", ...WAITS[status] })];
    if (!catalog) {
      tours.setPending(screenId, { reason: "context-error" });
      return [failure ?? false];
    }
    if (preview) return [note, preview.element, preview.composerRoot];
    picker.update();
    tours.setReady(screenId);
    return [note, failure ?? false, ...picker.elements];
  }

  return {
    mount(newRoot) {
      root = newRoot;
      void loadCatalog();
      return true;
    },
    suspend() {
      clearPreview();
      root = null;
      failure = null;
    },
  };
}
