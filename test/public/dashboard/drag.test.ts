import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import { openDashboard, whenSettled } from "./dashboard.ts";

const links = (...labels: string[]) => labels.map((label) => ({ label, type: "folder", value: `C:\\${label}` }));
const blocks = [
  { title: "Сайт:", links: links("а", "б", "в") },
  { title: "Пусто:" },
  { title: "Счета:", links: links("г") },
];

/** Opens three cards for editing. `shown` and `stored` give their titles and links in order. */
async function openCards(context: TestContext) {
  const opened = await openDashboard(context, { workspaces: [{ title: "Работа", blocks }] });
  const { page, readConfig } = opened;
  await page.click("#editModeToggle");
  const saves: string[] = [];
  page.on("request", (request) => request.method() === "PUT" && saves.push(request.url()));
  const card = (title: string) => page.getByRole("article", { name: title });
  const texts = page.locator(".project-card :is(.card-title, .link-item .link-button-text)");
  const stored = () => {
    const cards = readConfig().workspaces[0]?.blocks ?? [];
    return cards.flatMap(({ title, links }) => [title, ...links.map(({ label }) => label)]).join(" ");
  };
  return {
    ...opened,
    saves,
    card,
    row: (label: string) => page.locator(".link-item", { has: page.getByText(label, { exact: true }) }),
    cardHandle: (title: string) => card(title).getByRole("button", { name: "Перетащить карточку" }),
    shown: async () => (await texts.allTextContents()).join(" "),
    stored,
  };
}

/** Presses a handle and moves the pointer over the lower half of the target, in steps as a hand does. */
async function drag(page: Page, handle: Locator, target: Locator): Promise<void> {
  await handle.hover();
  await page.mouse.down();
  const box = await target.boundingBox();
  assert.ok(box);
  await page.mouse.move(box.x + box.width / 2, box.y + box.height * 0.7, { steps: 8 });
}

const handleOf = (row: Locator) => row.getByRole("button", { name: "Перетащить ссылку" });

test("a link is dragged within its card and into an empty one", async (context) => {
  const { page, saves, card, row, shown, stored } = await openCards(context);
  const dragged = await row("а").elementHandle();
  await drag(page, handleOf(row("а")), row("б"));
  await page.mouse.up();
  assert.equal(await shown(), "Сайт: б а в Пусто: Счета: г");
  assert.ok(await dragged?.isVisible(), "the row itself stays: to draw the card anew would take longer than a frame");
  await page.getByText("Ссылка перемещена").waitFor();
  assert.equal(stored(), "Сайт: б а в Пусто: Счета: г");

  const invitation = "Карточка готова к работе";
  await drag(page, handleOf(row("г")), card("Пусто").locator(".links"));
  assert.equal(await shown(), "Сайт: б а в Пусто: г Счета:");
  await card("Счета").getByText(invitation).waitFor();
  assert.equal(await card("Пусто").getByText(invitation).count(), 0);
  await page.mouse.up();
  await card("Пусто").getByText("1 ссылка").waitFor();
  await page.getByText("Ссылка перемещена").waitFor();
  assert.equal(stored(), "Сайт: б а в Пусто: г Счета:");

  // Dragged away and back: nothing has changed.
  const home = await row("б").boundingBox();
  await drag(page, handleOf(row("б")), row("в"));
  assert.equal(await shown(), "Сайт: а в б Пусто: г Счета:");
  await page.mouse.move((home?.x ?? 0) + 100, (home?.y ?? 0) + 5, { steps: 8 });
  await page.mouse.up();
  assert.equal(await shown(), "Сайт: б а в Пусто: г Счета:");
  assert.equal(saves.length, 2);
});

test("a card is dragged past the task widget, which keeps its place", async (context) => {
  const { page, card, cardHandle, stored } = await openCards(context);
  // The press on the handle ends the editing of a title, and begins the drag.
  await card("Сайт").getByRole("button", { name: "Изменить название карточки" }).click();
  await drag(page, cardHandle("Сайт"), card("Пусто"));
  await page.mouse.up();
  const titles = await page.locator("#grid > .card h2").allTextContents();
  assert.deepEqual(titles, ["Пусто:", "Tamsel Tasks", "Сайт:", "Счета:"]);
  await page.getByText("Карточка перемещена").waitFor();
  assert.equal(stored(), "Пусто: Сайт: а б в Счета: г");
});

test("links and cards are moved with the arrow keys", async (context) => {
  const { page, row, cardHandle, stored } = await openCards(context);
  const hasFocus = (handle: Locator) => handle.evaluate((element) => element === document.activeElement);
  await handleOf(row("а")).press("ArrowDown");
  await page.keyboard.press("ArrowRight");
  await page.getByText("Ссылка перемещена: карточка 2, место 1").waitFor();
  assert.ok(await hasFocus(handleOf(row("а"))));
  await cardHandle("Пусто").press("ArrowLeft");
  await page.getByText("Карточка перемещена: место 1").waitFor();
  assert.ok(await hasFocus(cardHandle("Пусто")));
  assert.equal(stored(), "Пусто: а Сайт: б в Счета: г");
});

test("a drag that is broken off leaves everything as it was", async (context) => {
  const { page, saves, card, row, cardHandle, shown } = await openCards(context);
  const before = await shown();
  const endings = {
    "by Escape": () => page.keyboard.press("Escape"),
    "by the end of edit mode": () => page.locator("#editModeToggle").dispatchEvent("click"),
  };
  for (const [name, breakOff] of Object.entries(endings)) {
    await drag(page, cardHandle("Счета"), card("Сайт"));
    await page.keyboard.press("Escape");
    await page.mouse.up();

    await drag(page, handleOf(row("г")), card("Пусто").locator(".links"));
    assert.notEqual(await shown(), before, name);
    await breakOff();
    await page.mouse.up();
    assert.equal(await shown(), before, name);
    assert.equal(await page.locator(".drag-preview, .dragging, .drop-zone-active, .link-drag-active").count(), 0, name);
  }
  assert.equal(saves.length, 0);
});

test("a drop that can't be saved is taken back", async (context) => {
  const { page, errors, card, row, cardHandle, shown, stored } = await openCards(context);
  const before = await shown();
  await page.route("**/api/config", (route) => route.abort());
  await drag(page, handleOf(row("а")), card("Пусто").locator(".links"));
  await page.mouse.up();
  await page.getByRole("button", { name: "Закрыть уведомление" }).click();
  await page.getByRole("alert").waitFor({ state: "detached" });
  assert.equal(await shown(), before);
  await drag(page, cardHandle("Сайт"), card("Пусто"));
  await page.mouse.up();
  await page.getByRole("alert").waitFor();
  assert.equal(await shown(), before);

  // An earlier failure doesn't break off a drag.
  await page.unroute("**/api/config");
  const failures: (() => Promise<void>)[] = [];
  await page.route("**/api/config", (route) => void failures.push(() => route.abort()), { times: 1 });
  await handleOf(row("а")).press("ArrowDown");
  await drag(page, handleOf(row("г")), card("Пусто").locator(".links"));
  await failures[0]?.();
  await whenSettled(page); // until then the drop's save would take the other move along
  await page.mouse.up();
  await page.getByText("Ссылка перемещена").waitFor();
  assert.equal(stored(), "Сайт: а б в Пусто: г Счета:");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});
