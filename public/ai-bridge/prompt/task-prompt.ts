import type { PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { TasksContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import { formatCount } from "../../ui/count.ts";
import type { PromptKind } from "./composer.ts";
import { createTaskForm, type TaskFormSettings } from "./task-form.ts";

export const TASK_PROMPT: PromptKind<TasksContextPreview, TaskFormSettings, PromptResult> = {
  domain: "tasks",
  tourName: "ai-bridge-task-prompt",
  title: "Что должна подготовить нейросеть?",
  text: "Опишите нужный результат. Quillet соберёт готовый текст, который вы сможете скопировать в выбранную нейросеть.",
  promise: "Quillet только подготовит текст. Задачи и настройки приложения не изменятся.",
  loadingTitle: "Готовим запрос для задач",
  resultTexts: {
    fileName: "tamsel-task-prompt-v1.txt",
    promptRows: 18,
    schemaCopyFailure: "Не удалось скопировать схему автоматически. Текст выделен.",
    summarize: () => "Скопируйте его и отправьте в выбранную нейросеть.",
    technicalFacts: ({ metrics: { promptCharacterCount, utf8Bytes, estimatedTokens } }) => [
      `${formatCount(promptCharacterCount, "символ")} · ${formatCount(utf8Bytes, "байт")} · примерно ${formatCount(estimatedTokens, "токен")}`,
    ],
  },
  createForm: createTaskForm,
  generate: (api, request, options) => api.createTaskPrompt(request, options),
};
