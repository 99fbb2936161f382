/*
 * Checks that redrawing touches as little of the page as it can. The first test draws keyed cards
 * several times and uses the window's title as a log of what was drawn; the second reorders a list
 * and counts the nodes that were put in.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openPieces } from "../pieces.ts";

/** Runs in the page: draws a card for each title, and notes in the window's title what it had to draw. */
function drawCards(titles: Record<string, string>): void {
  ui.drawSlots(
    "grid",
    Object.entries(titles).map(([key, title]) => ({
      key,
      data: title,
      draw() {
        document.title += ` ${title}`;
        const card = document.createElement("article");
        card.innerHTML = `<h2>${title}</h2><input placeholder="Название" value="old">`;
        return card;
      },
    })),
    () => {
      // Runs before the cards are drawn, and only if something changed: the second, equal drawing
      // adds nothing to the title.
      document.title += " change:";
    },
  );
}

test("what is drawn again keeps its place, and what did not change stays untouched", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    document.body.innerHTML = '<div id="grid"></div>';
    document.title = "";
  });
  // The function is sent to the page as source, so it can use only its argument and the page's own
  // globals.
  await page.evaluate(drawCards, { a: "A", b: "B" });
  await page.evaluate(drawCards, { a: "A", b: "B" });

  const first = page.locator("article", { hasText: "A" });
  const secondCard = await page.locator("article", { hasText: "B" }).elementHandle();
  await first.locator("input").fill("typed");
  // Puts the caret before the last letter. Card A is then redrawn with new data and moved, and the
  // "_" typed below shows that text, focus and caret all came through: "type_d".
  await first.locator("input").press("ArrowLeft");
  await page.evaluate(drawCards, { b: "B", a: "A2" });

  assert.equal(await page.title(), "change: A B change: A2");
  assert.deepEqual(await page.locator("h2").allTextContents(), ["B", "A2"]);
  // Card B has new neighbours but the same data, so it must be the very same element, not an equal
  // one.
  assert.ok(await secondCard?.evaluate((card) => card === document.querySelector("article")));
  await page.keyboard.type("_");
  assert.equal(await first.locator("input").inputValue(), "type_d");
});

test("only what changed its place is moved", async (context) => {
  const { page } = await openPieces(context);
  const orders = ["abcde", "bcdea", "ebcda", "edcba", "xacye", "ax"];
  const outcomes = await page.evaluate((orders) => {
    document.body.innerHTML = `<ul>${[..."abcdexy"].map((name) => `<li id="${name}">${name}</li>`).join("")}</ul>`;
    const list = document.querySelector("ul") as HTMLElement;
    const items = new Map([...list.children].map((item) => [item.id, item as HTMLElement]));
    // The callback stays empty because takeRecords collects the records within the same task, and
    // so empties the queue for the next order.
    const changes = new MutationObserver(() => {});
    changes.observe(list, { childList: true });
    return orders.map((order) => {
      ui.placeChildren(
        list,
        [...order].map((name) => items.get(name) ?? false),
      );
      // Moving a node gives one removal and one addition, so counting additions counts each move
      // once. Pure removals, like x and y in the first order, count as 0.
      const moved = changes.takeRecords().reduce((count, { addedNodes }) => count + addedNodes.length, 0);
      return `${list.textContent} ${moved}`;
    });
  }, orders);
  // Each order starts from the one before. From "ebcda" to "edcba" three items can stay, so two
  // move; "xacye" brings in x and y, and only one of e, c and a can stay, which makes four.
  assert.deepEqual(outcomes, ["abcde 0", "bcdea 1", "ebcda 1", "edcba 2", "xacye 4", "ax 1"]);
});
