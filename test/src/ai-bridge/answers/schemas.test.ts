import assert from "node:assert/strict";
import test from "node:test";
import { cloneJson, type JsonObject } from "../../../../model/json.ts";
import {
  type CardsImportConstraints,
  createCardsImportExample,
  createCardsImportSchema,
} from "../../../../src/ai-bridge/answers/cards-schema.ts";
import { validateJsonSchema } from "../../../../src/ai-bridge/answers/schema-validator.ts";
import { createTaskImportExample, createTaskImportSchema } from "../../../../src/ai-bridge/answers/task-schema.ts";

const taskConstraints = {
  statusRefs: ["status_to_do"],
  priorities: ["high", "low"],
  projectRefs: ["card_a", "card_b"],
  dateFields: ["startDate", "dueDate"],
  maxTasks: 2,
};
const cardsConstraints: Partial<CardsImportConstraints> = {
  allowedOperations: ["update_existing_card", "propose_new_card"],
  cardRefs: ["C2", "C1"],
  projectStatuses: ["active"],
};

const task = createTaskImportExample(taskConstraints);
const cards = createCardsImportExample(cardsConstraints);

/** The example with members, given by their path, changed; undefined removes one. */
function answerWith(example: JsonObject, changes: Record<string, unknown>): JsonObject {
  const answer = cloneJson(example);
  for (const [path, value] of Object.entries(changes)) {
    const names = path.split(".");
    const last = names.pop() as string;
    const owner = names.reduce((record, name) => record[name] as JsonObject, answer);
    if (value === undefined) delete owner[last];
    else owner[last] = value;
  }
  return answer;
}

const address = "tasks.0.urlAttachments";
const withAddress = (url: string) => ({ [address]: [{ title: "Сайт", url }] });

const cases: [example: JsonObject, changes: Record<string, unknown>, issues: string[]][] = [
  [task, {}, []],
  [task, { version: "1", schema: "tasks" }, ["SCHEMA_INVALID schema", "VERSION_INVALID version"]],
  [task, { tasks: [] }, ["ARRAY_LIMIT_EXCEEDED tasks"]],
  [
    task,
    { "tasks.0.title": undefined, "tasks.0.dates": { dueDate: "завтра", id: 1 } },
    [
      "REQUIRED_FIELD_MISSING tasks[0].title",
      "REQUIRED_FIELD_MISSING tasks[0].dates.startDate",
      "TYPE_INVALID tasks[0].dates.dueDate",
      "FIELD_FORBIDDEN tasks[0].dates.id",
    ],
  ],
  [task, { "tasks.0.title": `${"x".repeat(199)}🔗` }, ["STRING_TOO_LONG tasks[0].title"]],
  [task, { "tasks.0.title": 5 }, ["TYPE_INVALID tasks[0].title"]],
  [task, { "tasks.0.clientKey": "T 1" }, ["FORMAT_INVALID tasks[0].clientKey"]],
  [task, { "tasks.0.priority": "normal" }, ["VALUE_INVALID tasks[0].priority"]],
  [task, { "tasks.0.projectRefs": ["card_b", "card_b"] }, ["ARRAY_DUPLICATE_VALUE tasks[0].projectRefs[1]"]],
  [task, withAddress("https://a.b/x@y"), []],
  [task, withAddress("https://me@a.b/"), [`FORMAT_INVALID tasks[0].urlAttachments[0].url`]],
  [task, withAddress("https://a.b/?q"), [`FORMAT_INVALID tasks[0].urlAttachments[0].url`]],
  [task, withAddress("file:///etc"), [`FORMAT_INVALID tasks[0].urlAttachments[0].url`]],
  [cards, { "cards.0.project": { status: "active" }, "cards.0.title": null }, []],
  [cards, { "cards.0.referenceCardRef": "C3" }, ["TYPE_INVALID cards[0].referenceCardRef"]],
  [cards, { "cards.0.cardType": "empty" }, ["VALUE_INVALID cards[0].cardType"]],
  [cards, { "cards.0.intendedOperation": "toString" }, ["VALUE_INVALID cards[0].intendedOperation"]],
  [cards, { "cards.0.links.0.linkType": "command" }, ["VALUE_INVALID cards[0].links[0].linkType"]],
];

test("an answer is tested against what its prompt allowed, and each fault is told at its place", () => {
  for (const [example, changes, issues] of cases) {
    const schema =
      example === task ? createTaskImportSchema(taskConstraints) : createCardsImportSchema(cardsConstraints);
    const found = validateJsonSchema(answerWith(example, changes), schema);
    assert.deepEqual(
      found.map(({ code, path }) => `${code.replace("AI_TASK_IMPORT_", "")} ${path}`),
      issues,
    );
  }
});

test("without anything to name, an answer may name nothing", () => {
  const answer = answerWith(createTaskImportExample(), { "tasks.0.projectRefs": ["card_a"] });
  const found = validateJsonSchema(answer, createTaskImportSchema());
  assert.deepEqual(
    found.map(({ code, path, details }) => [code, path, details]),
    [
      ["AI_TASK_IMPORT_VALUE_INVALID", "tasks[0].priority", { allowed: [] }],
      ["AI_TASK_IMPORT_ARRAY_LIMIT_EXCEEDED", "tasks[0].projectRefs", null],
      ["AI_TASK_IMPORT_FIELD_FORBIDDEN", "tasks[0].projectRefs[0]", null],
      ["AI_TASK_IMPORT_VALUE_INVALID", "tasks[0].statusRef", { allowed: [] }],
    ],
  );
  assert.deepEqual(validateJsonSchema(createCardsImportExample(), createCardsImportSchema()), []);
});

test("a document full of faults is left at the cap, and keywords that can't be read test nothing", () => {
  const numbers = Array.from({ length: 600 }, () => 0.5);
  assert.equal(validateJsonSchema(numbers, { items: { type: "integer" } }).length, 500);
  assert.equal(validateJsonSchema(numbers, { items: { minimum: 1 } }, { maxErrors: 0 }).length, 1);
  assert.deepEqual(validateJsonSchema("text", { pattern: "(", minLength: "9", maxLength: 4.5, enum: "text" }), []);
});
