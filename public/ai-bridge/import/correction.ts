import { CONTRACTS } from "../../../model/ai-bridge/contracts.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import type { PanelAction } from "../../ui/status-panel.ts";
import { copyText } from "../../ui/take-text-away.ts";
import { groupIssues, type Issue } from "../issues.ts";
import { createReadOnlyText } from "../read-only-text.ts";

/** Lets the assistant itself put right what is wrong with its answer: few users can. */
export function createCorrectionAction(domain: AiBridgeDomain, faults: readonly Issue[]): PanelAction {
  return {
    label: "Скопировать замечания для нейросети",
    async onClick({ currentTarget }) {
      const button = currentTarget as HTMLButtonElement;
      const text = describeCorrection(domain, faults);
      if (await copyText(text)) {
        button.textContent = "Скопировано — отправьте это нейросети";
        return;
      }
      const field = createReadOnlyText(text, 8, "Замечания для нейросети");
      button.replaceWith(field);
      field.select();
    },
  };
}

function describeCorrection(domain: AiBridgeDomain, faults: readonly Issue[]): string {
  const lines = Array.from(groupIssues(faults), ([message, places]) => {
    return places.size > 0 ? `- ${[...places].join(", ")}: ${message}` : `- ${message}`;
  });
  return [
    "Quillet не принял твой ответ:",
    ...lines,
    "",
    `Исправь это и пришли весь ответ заново: один JSON-объект ${CONTRACTS[domain].name} по схеме из запроса, без текста до и после него, без комментариев и лишних запятых, с прямыми кавычками. Если он не помещается целиком, сократи его.`,
  ].join("\n");
}
