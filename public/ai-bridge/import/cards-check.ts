import type { CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import { cloneJson } from "../../../model/json.ts";
import { AiBridgeApiError } from "../api-error.ts";
import type { FlowSurroundings } from "../flow.ts";
import { forgetPromptContext } from "../prompt/prompt-context.ts";
import { type CardsDecisions, listResolutions, readDecisions } from "./cards-decisions.ts";
import { createContextNote } from "./context-note.ts";
import { REQUEST_LOST } from "./import-status.ts";

/** The dashboard or the server is not the same as when the request was made, or that was too long ago. */
const REQUEST_ENDED = /^AI_CARDS_IMPORT_(PROMPT_CONTEXT_(TOKEN_NOT_FOUND|EXPIRED)|REFERENCE_CONTEXT_STALE)$/;

const NO_DECISIONS: CardsDecisions = { mappings: [], projects: [] };

/** Has the server look at an answer and at the places of its cards, which it has to be told with every new look. */
export function createCardsCheck({ api }: FlowSurroundings) {
  const contextNote = createContextNote();
  let decisions = NO_DECISIONS;
  /** Cards of this answer that are on the dashboard by now. */
  const imported = new Set<string | null>();
  let checkedText = "";

  async function check(jsonText: string, signal: AbortSignal): Promise<CardsImportPreview> {
    const preview = await readAnswer(jsonText, signal);
    if (jsonText !== checkedText) imported.clear();
    checkedText = jsonText;
    return preview;
  }

  async function readAnswer(jsonText: string, signal: AbortSignal): Promise<CardsImportPreview> {
    const promptContextToken = contextNote.refresh();
    try {
      const preview = await api.createCardsImportPreview({ jsonText, promptContextToken }, { signal });
      if (!preview.errors.some(({ code }) => code === "AI_CARDS_IMPORT_PROMPT_CONTEXT_REQUIRED")) return preview;
      throw new AiBridgeApiError("Связь с подготовленным запросом не найдена.", { code: REQUEST_LOST });
    } catch (failure) {
      const { code, message } = failure as AiBridgeApiError;
      if (!REQUEST_ENDED.test(code)) throw failure;
      forgetPromptContext();
      contextNote.showExpired();
      throw new AiBridgeApiError(message, { code: REQUEST_LOST, cause: failure });
    }
  }

  return {
    contextNote,
    check,

    checkDecisions(preview: CardsImportPreview, signal: AbortSignal): Promise<CardsImportPreview> {
      const { mappings, projects } = decisions;
      return api.updateCardsImportMapping(
        {
          previewToken: preview.previewToken ?? "",
          expectedPreviewChecksum: preview.checksums.previewChecksum,
          mappings: mappings.map((mapping) => ({ ...cloneJson(mapping), clientKey: mapping.clientKey ?? "" })),
          lifecycleResolutions: listResolutions(projects),
        },
        { signal },
      );
    },

    /** Gives what the user changes in place from now on. */
    show(preview: CardsImportPreview): CardsDecisions {
      decisions = readDecisions(preview);
      return decisions;
    },

    describeImported: () =>
      imported.size > 0
        ? `Уже импортировано карточек из этого ответа: ${imported.size}. Ссылки, которые переходят из них в остальные, останутся и там: лишние можно удалить на главном экране.`
        : "",

    isImported: (clientKey: string | null) => imported.has(clientKey),
    countRest: () => decisions.mappings.filter(({ clientKey }) => !imported.has(clientKey)).length,

    /** What was included is stored. */
    finish(): void {
      for (const mapping of decisions.mappings) {
        if (!mapping.included) continue;
        imported.add(mapping.clientKey);
        mapping.included = false;
      }
    },

    reset(): void {
      decisions = NO_DECISIONS;
      imported.clear();
      forgetPromptContext();
      contextNote.refresh();
    },
  };
}
