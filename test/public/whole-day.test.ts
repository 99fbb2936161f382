/*
 * Plays a whole session in the browser: fills an empty card with links, a name and a note, kills
 * the program, and starts another on the same data folder. What the card shows then is compared
 * with what it showed before. The locators are looked up anew at each use, so the same ones serve
 * both programs.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { startProgram } from "../src/program.ts";
import { openDashboard } from "./dashboard/dashboard.ts";

test("what somebody builds up from nothing is there again after the program was killed", async (context) => {
  const { page, program } = await openDashboard(context);
  const card = page.locator(".project-card").first();
  // Typing goes wherever the form has put the focus after a type is chosen, as no field is
  // clicked. The wait for the form to vanish keeps the next call from meeting the old one.
  const addLink = async (type: string, value: string) => {
    await card.getByRole("button", { name: /^Добавить (первую )?ссылку$/ }).click();
    await card.getByRole("radio", { name: type }).click();
    await page.keyboard.type(value);
    await card.getByRole("button", { name: "Добавить", exact: true }).click();
    await card.locator(".link-form-panel").waitFor({ state: "detached" });
  };
  const content = () => card.locator(".link-button > :not(.link-button-icon)").allInnerTexts(); // icons may come later

  await page.click("#editModeToggle");
  await addLink("Сайт", "example.com/news");
  await addLink("Папка", "C:\\Projects\\site");
  await addLink("Приложение", "notepad");
  await card.getByRole("button", { name: "Изменить название карточки" }).click();
  await page.keyboard.type("Сайт студии");
  await page.keyboard.press("Enter");
  await card.getByRole("button", { name: "Добавить заметку карточки" }).click();
  await page.locator(".note-editor").fill("Созвон в среду");
  await page.getByRole("button", { name: "Сохранить заметку" }).click();
  // The button that opens a note takes the place of the one that adds it, which shows that the
  // page has taken in the saved note.
  await card.getByRole("button", { name: "Открыть заметку карточки" }).waitFor();
  await page.click("#editModeToggle");
  const before = await content();
  // Three links with two texts each, icons left out. The count also keeps two empty lists from
  // passing as equal later.
  assert.equal(before.length, 6, before.join());
  await program.kill();

  const again = await startProgram({ dataDir: program.dataDir });
  context.after(again.stop);
  await page.goto(again.url);
  // allInnerTexts does not wait for anything, so the heading has to be there before the links are
  // read.
  await card.getByRole("heading", { name: "Сайт студии" }).waitFor();
  assert.deepEqual(await content(), before);
  await card.getByRole("button", { name: "Открыть заметку карточки" }).click();
  await page.locator(".note-editor", { hasText: "Созвон в среду" }).waitFor();
});
