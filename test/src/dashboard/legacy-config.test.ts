import assert from "node:assert/strict";
import { test } from "node:test";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { normalizeAndValidateCompleteConfig } from "../../../src/dashboard/complete-config.ts";
import { detectSchemaProfile, migrateLegacyConfig, semanticFingerprint } from "../../../src/dashboard/legacy-config.ts";

const cardId = (n: number) => `card_${String(n).padStart(32, "0")}`;
const cardIds = (config: DashboardConfig) =>
  config.workspaces.flatMap((workspace) => workspace.blocks.map(({ id }) => id));

test("a configuration from before workspaces becomes a complete one, always the same", () => {
  const source = {
    blocks: [{ title: "Сайт", projectMeta: { status: "odd" } }, { kind: "Project" }, { kind: "project" }],
  };
  const before = JSON.stringify(source);
  const { config, configText, report } = migrateLegacyConfig(source, { sourceChecksum: "s" });
  assert.equal(migrateLegacyConfig(source, { sourceChecksum: "s" }).configText.text, configText.text);
  assert.notEqual(migrateLegacyConfig(source, { sourceChecksum: "t" }).configText.text, configText.text);
  assert.equal(JSON.stringify(source), before);

  assert.equal(new Set(cardIds(config)).size, 3);
  assert.deepEqual(
    config.workspaces[0]?.blocks.map((card) => [card.kind, card.projectMeta?.status]),
    [
      ["project", "active"],
      ["collection", undefined],
      ["project", "active"],
    ],
  );
  assert.deepEqual(
    report.steps.map(({ code, ...step }) => [code, "before" in step ? step.before : step.reason]),
    [
      ["LEGACY_CARD_KIND_INFERRED", null],
      ["LEGACY_PROJECT_STATUS_DEFAULTED", "odd"],
      ["LEGACY_CARD_KIND_INFERRED", "Project"],
      ["LEGACY_PROJECT_STATUS_DEFAULTED", null],
      ["LEGACY_CARD_ID_GENERATED", "no_exact_match"],
      ["LEGACY_CARD_ID_GENERATED", "no_exact_match"],
      ["LEGACY_CARD_ID_GENERATED", "no_exact_match"],
    ],
  );
});

test("workspaces get identifiers of their own", () => {
  const source = {
    workspaces: [
      { id: " work ", title: "Work" },
      { id: "work", title: "Home" },
      { title: "Alpha" },
      { title: "Alpha" },
    ],
  };
  const { config, report } = migrateLegacyConfig(source);
  const ids = config.workspaces.map((workspace) => workspace.id);
  assert.deepEqual(ids.slice(0, 3), ["work", "home", "alpha"]);
  assert.match(ids[3] ?? "", /^alpha-[0-9a-f]{8}$/);
  assert.deepEqual([report.preservedWorkspaceIds, report.generatedWorkspaceIds], [1, 3]);
  assert.equal(report.steps[0]?.code, "LEGACY_WORKSPACE_ID_DEDUPLICATED");
});

test("a card takes the identifier of the one current card that says the same", () => {
  const currentConfig = normalizeAndValidateCompleteConfig({
    workspaces: [
      {
        id: "a",
        blocks: [
          { id: cardId(1), title: "Одна" },
          { id: cardId(2), title: "Две" },
          { id: cardId(3), title: "Две" },
        ],
      },
      { id: "b", blocks: [{ id: cardId(4), title: "Занята" }, { id: cardId(5), title: "Дом" }, { id: cardId(6) }] },
    ],
  });
  const source = {
    workspaces: [
      { id: "x", blocks: [{ kind: "collection", title: "Одна" }, { title: "Две" }, { title: "Занята" }] },
      { id: "y", blocks: [{ id: cardId(4), title: "Своя" }, { title: "Дом" }, { title: "Дом" }] },
    ],
  };
  const { config, report } = migrateLegacyConfig(source, { currentConfig });
  assert.deepEqual([cardIds(config)[0], cardIds(config)[3]], [cardId(1), cardId(4)]);
  assert.deepEqual(report.identityMatches, [
    {
      cardId: cardId(1),
      method: "exact_semantic_match",
      sourceWorkspaceId: "x",
      sourceCardIndex: 0,
      currentWorkspaceId: "a",
      currentCardIndex: 0,
    },
  ]);
  const reasons = report.steps.flatMap((step) => ("reason" in step ? [step.reason.split("_")[0]] : []));
  assert.deepEqual(reasons, ["ambiguous", "no", "ambiguous", "ambiguous"]);
});

test("odd sources are judged, not crashed on", () => {
  for (const source of [null, [], "text"]) {
    assert.throws(() => migrateLegacyConfig(source), { code: "RECOVERY_LEGACY_CONFIG_INVALID", statusCode: 422 });
    assert.equal(detectSchemaProfile(source).layout, "legacy_blocks");
  }
  assert.throws(() => migrateLegacyConfig({ blocks: [{ id: "card_1" }] }), { code: "CARD_ID_INVALID" });
  const profile = detectSchemaProfile({ workspaces: [null, { archived: false, blocks: [1, { id: cardId(1) }] }] });
  assert.deepEqual(Object.values(profile), ["workspaces", true, false, false, true, 2, 2]);

  const [one, same, other] = [
    '{"b":[{"y":1,"x":2}],"a":1}',
    '{"a":1,"b":[{"x":2,"y":1}]}',
    '{"a":1,"b":[],"__proto__":{}}',
  ];
  assert.equal(semanticFingerprint(JSON.parse(one)), semanticFingerprint(JSON.parse(same)));
  assert.notEqual(semanticFingerprint(JSON.parse(other)), semanticFingerprint({ a: 1, b: [] }));
});
