import assert from "node:assert/strict";
import test from "node:test";
import {
  createPersistentBrowserStorage,
  LEGACY_DASHBOARD_KEY,
  normalizeState,
  OnboardingStorage,
  STORAGE_KEY,
} from "../../../public/onboarding/progress.ts";

const NOW = "2026-03-04T05:06:07.000Z";
const COOKIE = `tamselQuilletOnboarding.${STORAGE_KEY}`;
const seen = (version: number) => JSON.stringify({ tours: { dashboard: { version, status: "skipped" } } });

interface BrowserLimits {
  hasStorage?: boolean;
  hasCookies?: boolean;
}

/** A page's storage and cookies, which a browser may refuse. */
function createBrowser({ hasStorage = true, hasCookies = true }: BrowserLimits = {}) {
  const stored = new Map<string, string>();
  const cookies = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  };
  const document = {
    get cookie() {
      return [...cookies].map(([name, value]) => `${name}=${value}`).join("; ");
    },
    set cookie(text: string) {
      const [, name = "", value = "", seconds] =
        /^(.*?)=(.*?); Path=\/; Max-Age=(\d+); SameSite=Strict$/.exec(text) ?? [];
      if (seconds === "0") cookies.delete(name);
      else if (hasCookies) cookies.set(name, value);
    },
  };
  const page = {
    document,
    get localStorage() {
      if (!hasStorage) throw new Error("SecurityError");
      return localStorage;
    },
  };
  const open = () =>
    new OnboardingStorage({ storage: createPersistentBrowserStorage(page as unknown as Window), now: () => NOW });
  return { stored, cookies, open };
}

test("progress outlives the page as long as the browser keeps storage or cookies", () => {
  for (const [limits, isKept] of [
    [{}, true],
    [{ hasStorage: false }, true],
    [{ hasCookies: false }, true],
    [{ hasStorage: false, hasCookies: false }, false],
  ] as const) {
    const browser = createBrowser(limits);
    const progress = browser.open();
    assert.ok(progress.shouldAutoStart("dashboard", 2));
    progress.setStatus("dashboard", 2, "completed");
    assert.equal(progress.shouldAutoStart("dashboard", 2), false, "this page remembers in any case");
    assert.equal(browser.open().shouldAutoStart("dashboard", 2), !isKept, JSON.stringify(limits));
    assert.ok(progress.shouldAutoStart("dashboard", 3), "another version is another tour");
  }
});

test("the cookie counts, unless it can't be read", () => {
  const { stored, cookies, open } = createBrowser();
  stored.set(STORAGE_KEY, seen(1));
  cookies.set(COOKIE, encodeURIComponent(seen(2)));
  assert.equal(open().getTourState("dashboard")?.version, 2);
  cookies.set(COOKIE, "%E0%A4%A");
  assert.equal(open().getTourState("dashboard")?.version, 1);
  assert.equal(decodeURIComponent(cookies.get(COOKIE) ?? ""), seen(1));

  const progress = open();
  cookies.set(COOKIE, "damaged");
  assert.equal(progress.getTourState("dashboard")?.version, 1, "what was known last still holds");
  progress.setStatus("kanban.board", 1, "skipped");
  assert.deepEqual(Object.keys(open().read().tours), ["dashboard", "kanban.board"]);
});

test("an earlier release's mark counts as the first version of the dashboard's tour, once", () => {
  const { stored, cookies, open } = createBrowser();
  stored.set(LEGACY_DASHBOARD_KEY, "true");
  const progress = open();
  assert.deepEqual(progress.read().tours, { dashboard: { version: 1, status: "completed", viewedAt: NOW } });
  assert.ok(progress.reset("dashboard"));
  assert.deepEqual([open().read().tours, stored.size, cookies.size], [{}, 1, 1]);
});

test("only what can be understood of a stored document is kept", () => {
  const tours = {
    " dashboard ": { version: "2", status: "completed", viewedAt: " ", extra: 1 },
    "kanban.board": { version: 0, status: "completed" },
    "recovery.center": { version: 1, status: "open" },
    " ": { version: 1, status: "skipped" },
    "recovery.source": null,
  };
  const kept = { schemaVersion: 1, tours: { dashboard: { version: 2, status: "completed" } } };
  assert.deepEqual(normalizeState({ schemaVersion: 7, tours }), kept);
  for (const damaged of [null, [], "text", { tours: [tours] }]) assert.deepEqual(normalizeState(damaged).tours, {});
});
