import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

declare global {
  var deletions: number;
}

test("whoever ticks off a list at full speed misses one row at most", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    document.body.innerHTML = "<button>Готово</button>".repeat(10);
    document.body.addEventListener("click", ({ target }) => (target as Element).closest("button")?.remove());
  });
  await page.getByText("Готово").first().hover();
  await page.getByText("Готово").first().click({ clickCount: 10 });
  assert.equal(await page.getByText("Готово").count(), 1);
});

test("the second press of a double click does nothing to what has taken the first one's place", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    globalThis.deletions = 0;
    document.body.innerHTML = "<button>Изменить</button>";
    document.querySelector("button")?.addEventListener("click", () => {
      document.body.innerHTML = "<button>Удалить</button><input>";
      document.querySelector("button")?.addEventListener("click", () => (deletions += 1));
      document.querySelector("input")?.focus();
    });
  });
  await page.getByText("Изменить").dblclick();
  assert.deepEqual(await page.evaluate(() => [deletions, document.activeElement?.tagName]), [0, "INPUT"]);
  await page.getByText("Удалить").click();
  assert.equal(await page.evaluate(() => deletions), 1);
});
