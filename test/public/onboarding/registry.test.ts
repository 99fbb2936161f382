import assert from "node:assert/strict";
import test from "node:test";
import { normalizeStep, OnboardingRegistry, type TourDraft } from "../../../public/onboarding/registry.ts";

const STEP = { target: "#grid", title: "Карточки", text: "Здесь они лежат." };

test("a tour with a mistake is refused by name, and the one before it stays", () => {
  const registry = new OnboardingRegistry();
  const known = registry.register({ screenId: " dashboard ", version: "3" as unknown as number, steps: [STEP] });
  assert.deepEqual([known.screenId, known.version, known.steps[0]?.id], ["dashboard", 3, "step-1"]);
  const cases: [object | null, string][] = [
    [null, "Onboarding tour configuration is required."],
    [{ screenId: " " }, "Onboarding tour requires screenId."],
    [{ version: 1.5 }, "Onboarding tour dashboard requires a positive integer version."],
    [{ steps: [] }, "Onboarding tour dashboard requires at least one step."],
    [{ steps: [STEP, 7] }, "Onboarding step 2 must be an object."],
    [{ steps: [{ ...STEP, title: " " }] }, "Onboarding step 1 requires title and text."],
    [{ steps: [{ ...STEP, target: null }] }, "Onboarding step 1 requires a selector or target resolver."],
  ];
  for (const [mistake, message] of cases) {
    const draft = mistake && { screenId: "dashboard", version: 4, steps: [STEP], ...mistake };
    assert.throws(() => registry.register(draft as TourDraft), { message });
  }
  assert.equal(registry.get("dashboard"), known);
});

test("a step's frame keeps a sensible distance", () => {
  const paddings = [undefined, 2, 30, "12", null, "wide"].map(
    (padding) => normalizeStep({ ...STEP, padding }, 1).padding,
  );
  assert.deepEqual(paddings, [8, 4, 24, 12, 4, 8]);
});
