import assert from "node:assert/strict";
import test from "node:test";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { collectProjectCatalog } from "../../../model/tasks/selectors.ts";

test("the catalogue holds every project card once, in the place where it first stands", () => {
  const [first, second] = [`card_${"a".repeat(32)}`, `card_${"b".repeat(32)}`];
  const config = {
    workspaces: [
      {
        id: "main",
        blocks: [
          { id: first, kind: "project", title: "Старое" },
          { id: second, kind: "project", title: 2025, icon: " 📦 " },
          { id: `card_${"c".repeat(32)}`, kind: "collection", title: "Ссылки" },
          { id: "card_1", kind: "project", title: "Без ID" },
          null,
        ],
      },
      { id: "old", archived: true, blocks: [{ id: first, kind: "project", title: " Новое " }] },
      { id: "empty" },
    ],
  } as unknown as DashboardConfig;
  assert.deepEqual(
    [...collectProjectCatalog(config).values()],
    [
      { id: first, title: "Новое", icon: "", workspaceId: "old", archived: true },
      { id: second, title: "2025", icon: "📦", workspaceId: "main", archived: false },
    ],
  );
  assert.equal(collectProjectCatalog({} as DashboardConfig).size, 0);
});
