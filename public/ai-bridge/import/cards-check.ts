import type { CardMapping, CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import { errorCode } from "../../../model/coded-error.ts";
import { cloneJson } from "../../../model/json.ts";
import { getErrorMessage } from "../../ui/api-error.ts";
import { formatDateTime } from "../../ui/date-time.ts";
import { AiBridgeApiError } from "../api-error.ts";
import type { FlowSurroundings } from "../flow.ts";
import { forgetPromptContext } from "../prompt/prompt-context.ts";
import { type CardsDecisions, carryPlaces, carryProjects, listResolutions, readDecisions } from "./cards-decisions.ts";
import { createContextNote } from "./context-note.ts";
import { REQUEST_LOST } from "./import-status.ts";
import type { ProjectDecision } from "./lifecycle.ts";
import { isPreviewOver } from "./preview-end.ts";

/** The server has been started anew since the request was made, or it was too long ago. */
const REQUEST_ENDED = /^AI_CARDS_IMPORT_PROMPT_CONTEXT_(TOKEN_NOT_FOUND|EXPIRED)$/;

/** Has the server look at an answer and at the places of its cards, which it has to be told with every new look. */
export function createCardsCheck({ api, saveLeftovers }: FlowSurroundings) {
  const contextNote = createContextNote();
  let decisions: CardsDecisions | null = null;
  /** Cards of this answer that are on the dashboard by now. */
  const imported = new Set<string | null>();

  async function check(jsonText: string, decidedText: string | null, signal: AbortSignal): Promise<CardsImportPreview> {
    await saveDashboard();
    const preview = await readAnswer(jsonText, signal);
    if (decidedText === null) imported.clear();
    if (decidedText === null || decisions === null) return preview;
    const mappings = carryPlaces(preview, decisions);
    if (!preview.previewToken || !mappings.some(({ included }) => included)) return { ...preview, mappings };
    const placed = await place(preview, mappings, [], signal);
    const projects = carryProjects(placed, decisions);
    return projects.length > 0 ? place(placed, mappings, projects, signal) : placed;
  }

  /** An import loads the dashboard anew: what could not be stored until now would be gone. */
  async function saveDashboard(): Promise<void> {
    try {
      await saveLeftovers();
    } catch (cause) {
      const reason = getErrorMessage(cause, "").replace(/\.$/, "");
      throw new AiBridgeApiError(
        `Изменение на главном экране не удалось сохранить, а импорт заменил бы его. ${reason}.`,
        { code: errorCode(cause), cause },
      );
    }
  }

  async function readAnswer(jsonText: string, signal: AbortSignal): Promise<CardsImportPreview> {
    const promptContextToken = contextNote.refresh();
    if (promptContextToken !== null) {
      try {
        return await api.createCardsImportPreview({ jsonText, promptContextToken }, { signal });
      } catch (failure) {
        if (!REQUEST_ENDED.test((failure as AiBridgeApiError).code)) throw failure;
        forgetPromptContext();
        contextNote.showExpired();
      }
    }
    // New cards need no request to be read against.
    const preview = await api.createCardsImportPreview({ jsonText }, { signal });
    if (preview.errors.some(({ code }) => code === "AI_CARDS_IMPORT_PROMPT_CONTEXT_REQUIRED")) {
      throw new AiBridgeApiError("Связь с подготовленным запросом не найдена.", { code: REQUEST_LOST });
    }
    return preview;
  }

  function place(
    { previewToken, checksums }: CardsImportPreview,
    mappings: CardMapping[],
    projects: ProjectDecision[],
    signal: AbortSignal,
  ): Promise<CardsImportPreview> {
    return api.updateCardsImportMapping(
      {
        previewToken: previewToken ?? "",
        expectedPreviewChecksum: checksums.previewChecksum,
        mappings: mappings.map((mapping) => ({ ...cloneJson(mapping), clientKey: mapping.clientKey ?? "" })),
        lifecycleResolutions: listResolutions(projects),
      },
      { signal },
    );
  }

  return {
    contextNote,
    check,

    async checkDecisions(jsonText: string, preview: CardsImportPreview, signal: AbortSignal) {
      const { mappings, projects } = decisions ?? readDecisions(preview);
      try {
        return await place(preview, mappings, projects, signal);
      } catch (failure) {
        // The dashboard has changed, or the last look was never heard of here.
        if (!isPreviewOver(failure as AiBridgeApiError)) throw failure;
        return check(jsonText, jsonText, signal);
      }
    },

    /** Gives what the user changes in place from now on. */
    show(preview: CardsImportPreview): CardsDecisions {
      decisions = readDecisions(preview);
      return decisions;
    },

    /** An assistant that was asked twice may speak of other cards under the same names. */
    describeRequest({ promptContext: { createdAt, goal } }: CardsImportPreview): string {
      return createdAt ? `Прочитано как ответ на запрос от ${formatDateTime(createdAt)}: «${goal}».` : "";
    },

    describeImported: () => (imported.size > 0 ? `Уже импортировано карточек из этого ответа: ${imported.size}.` : ""),

    isImported: (clientKey: string | null) => imported.has(clientKey),
    countRest: () => decisions?.mappings.filter(({ clientKey }) => !imported.has(clientKey)).length ?? 0,

    /** What was included is stored. */
    finish(): void {
      for (const mapping of decisions?.mappings ?? []) {
        if (!mapping.included) continue;
        imported.add(mapping.clientKey);
        mapping.included = false;
      }
    },

    reset(): void {
      decisions = null;
      imported.clear();
      contextNote.refresh();
    },
  };
}
