/*
 * Exercises a dropdown built over a native select: by keyboard, by pointer, and by where its list
 * lands in the window. Each test gets a fresh form from openForm, whose listeners write into the
 * page's global heard what bubbles up to the form and the document. Tests read that log to tell
 * which keys the open list kept to itself and how often a choice was announced. Some reads empty
 * the log with splice(0), so later checks count from there.
 */
import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { Page } from "playwright-core";
import { openPieces } from "../pieces.ts";

declare global {
  /** What listeners around the choice list heard. */
  var heard: string[];
}

const OPTIONS =
  "<option value=a>Альфа<option value=b disabled>Бета<option value=c selected>Гамма<option value=d>Дельта";

/** A labelled dropdown of four options, the second disabled and the third chosen, above a button. */
async function openForm(context: TestContext, style = "", viewport = { width: 600, height: 600 }): Promise<Page> {
  const { page } = await openPieces(context, { viewport });
  await page.evaluate(
    ([options, style]) => {
      globalThis.heard = [];
      document.body.innerHTML = `<form style="position: absolute; ${style}"><fieldset><label><span>Статус</span></label></fieldset></form><button>Рядом</button>`;
      const select = document.createElement("select");
      select.name = "status";
      select.dataset.field = "statusId";
      select.innerHTML = options as string;
      document.querySelector("label")?.append(ui.createDropdown(select, { variant: "details" }));
      for (const type of ["input", "change"]) {
        document.querySelector("form")?.addEventListener(type, (event) => {
          // The value is read from the select while the event is being handled, so "input a" also
          // proves that the select had changed before the event was sent.
          heard.push(`${type} ${(event.target as HTMLSelectElement).value}`);
        });
      }
      // Listens at the document, in the bubbling phase, so a key that the list stops on its way is
      // not written down.
      document.addEventListener("keydown", (event) => heard.push(event.key));
    },
    [OPTIONS, style],
  );
  return page;
}

const activeOption = (page: Page) => page.locator(".tasks-dropdown-option.is-active").innerText();

test("the keyboard opens the list, walks past what can't be chosen, and chooses once", async (context) => {
  const page = await openForm(context);
  const trigger = page.getByRole("combobox", { name: "Статус Гамма" });
  await trigger.focus();
  const walk: string[] = [];
  // The first ArrowDown only opens the list, on the chosen Гамма. The next reaches Дельта, and the
  // third stays there, as the walk does not wrap. After Home, ArrowUp stays on Альфа, and
  // ArrowDown skips the disabled Бета to land on Гамма.
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "Home", "ArrowUp", "ArrowDown", "ArrowUp"]) {
    await page.keyboard.press(key);
    walk.push((await activeOption(page)).replace(/\s*✓/, ""));
  }
  assert.deepEqual(walk, ["Гамма", "Дельта", "Дельта", "Альфа", "Альфа", "Гамма", "Альфа"]);
  assert.deepEqual(await page.evaluate(() => heard.splice(0)), ["ArrowDown"], "only the key that opened it goes on");

  await page.keyboard.down("Enter");
  // A second down without an up is a repeat of the held key. The first one chose Альфа and closed
  // the list, with the focus back on the trigger, where a repeat could open it again.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  assert.equal(await page.locator(".tasks-dropdown-listbox").isVisible(), false, "a held key does not open it again");
  const chosen = await page.evaluate(() => [
    new FormData(document.querySelector("form") as HTMLFormElement).get("status"),
    document.activeElement?.textContent,
    heard.splice(0).filter((entry) => entry !== "Enter"),
  ]);
  assert.deepEqual(chosen, ["a", "Альфа⌄", ["input a", "change a"]]);

  // End opens the closed list on its last option, and as the opening key it reaches the document.
  // The first Escape closes the list unheard, the second finds it closed and goes on.
  await page.keyboard.press("End");
  assert.match(await activeOption(page), /Дельта/);
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  assert.deepEqual(await page.evaluate(() => heard), ["End", "Escape"], "the first Escape is the list's alone");
});

test("the pointer opens, chooses and turns away, and a redraw takes the list along", async (context) => {
  const page = await openForm(context);
  const list = page.getByRole("listbox");
  await page.getByText("Статус").click();
  await page.getByRole("option", { name: "Дельта" }).click();
  assert.equal(await list.isVisible(), false);
  assert.deepEqual(await page.evaluate(() => heard.splice(0)), ["input d", "change d"]);

  // While another change takes long to save, the form around the open list rests: what is chosen there still counts.
  await page.getByRole("combobox").click();
  // Switches the fieldset off, and two lines below on again. The list hangs directly under the
  // body, outside the fieldset, so its options can still be clicked.
  await page.evaluate(() => document.querySelector("fieldset")?.toggleAttribute("disabled"));
  await page.getByRole("option", { name: "Альфа" }).click();
  await page.evaluate(() => document.querySelector("fieldset")?.toggleAttribute("disabled"));
  assert.deepEqual(await page.evaluate(() => heard), ["input a", "change a"]);

  await page.getByRole("combobox").click();
  await page.getByText("Рядом").focus();
  assert.equal(await list.isVisible(), false);

  await page.getByRole("combobox").click();
  await page.evaluate(() => {
    const select = document.querySelector("select") as HTMLSelectElement;
    // Takes Дельта out of the select while the list is open; the list has to follow down to three
    // options without being opened again.
    select.options[3]?.remove();
  });
  await page.waitForFunction(() => document.querySelectorAll("[role=option]").length === 3);
  // With its select gone, the list must go too: it lives under the body, so emptying the form does
  // not remove it by itself.
  await page.evaluate(() => document.querySelector("form")?.replaceChildren());
  await page.waitForFunction(() => !document.querySelector("body > [role=listbox]"));
});

test("the list stays inside the window, where there is more room", async (context) => {
  const boxOf = async (style: string, viewport?: { width: number; height: number }) => {
    const page = await openForm(context, style, viewport);
    // Makes the trigger narrower than the list, so that the list's width and its shift into the
    // window can be told from the trigger's own box.
    await page.locator(".tasks-dropdown").evaluate((wrapper) => {
      (wrapper as HTMLElement).style.width = "90px";
    });
    await page.getByRole("combobox").click();
    const list = page.getByRole("listbox");
    return { placement: await list.getAttribute("data-placement"), box: await list.boundingBox(), page };
  };
  const low = await boxOf("bottom: 20px; right: 0");
  assert.equal(low.placement, "top");
  assert.equal(low.box?.width, 168);
  // The list is wider than its trigger at the right edge, so it moves left: it starts at 422 and
  // ends at 590, which leaves 10 of the 600 pixels free.
  assert.equal((low.box?.x ?? 0) + 168, 590);

  const narrow = await boxOf("top: 0; left: 0", { width: 150, height: 400 });
  // A list of 168 does not fit into a window of 150, so it shrinks to 140 and starts at 10.
  assert.deepEqual([narrow.placement, narrow.box?.x, narrow.box?.width], ["bottom", 10, 140]);
});
