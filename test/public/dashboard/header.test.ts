import assert from "node:assert/strict";
import test from "node:test";
import { openDashboard } from "./dashboard.ts";

test("the dashboard's title and edit mode follow the header", async (context) => {
  const { page } = await openDashboard(context);
  const title = page.locator("#appTitle");
  const input = page.locator("#appTitleInlineEditor input");
  const editTitle = async (text: string) => {
    await page.click("#appTitleEditButton");
    await page.waitForSelector("#appTitleInlineEditor input:focus");
    await page.keyboard.type(text);
  };

  await page.click("#editModeToggle");
  await editTitle("Моя ");
  // The rest of the name is copied in another window.
  await page.evaluate(() => {
    document.hasFocus = () => false;
    document.activeElement?.dispatchEvent(new FocusEvent("blur"));
  });
  await page.keyboard.type("панель");
  await page.keyboard.press("Enter");
  await page.getByText("Название панели сохранено").waitFor();

  // Pressed on the cancel button but released elsewhere, and asked but declined: the open title stays.
  await editTitle("Черновик");
  await page.hover("#editModeCancel");
  await page.mouse.down();
  await page.mouse.move(400, 500);
  await page.mouse.up();
  await page.click("#editModeCancel");
  await page.getByRole("button", { name: "Продолжить правку" }).click();
  assert.equal(await input.inputValue(), "Черновик");
  await page.click("#editModeCancel");
  await page.getByRole("button", { name: "Выйти без сохранения", exact: true }).click();
  await page.getByText("Незавершённые изменения отменены").waitFor();
  assert.equal(await title.textContent(), "Моя панель");

  // Leaving by the toggle saves what is open, with one press.
  await page.click("#editModeToggle");
  await editTitle("Вторая панель");
  await page.click("#editModeToggle");
  await title.getByText("Вторая панель").waitFor();
  await page.waitForSelector("#editModeToggle[aria-pressed='false']");

  // Whoever walks back up the page by Tab is not led under the header.
  await page.evaluate(() => window.scrollTo(0, 60));
  await page.locator("[data-workspace-id]").focus();
  const covered = await page.evaluate(() => {
    const { left, top } = (document.activeElement as HTMLElement).getBoundingClientRect();
    return document.elementFromPoint(left + 10, top + 1)?.closest(".header") !== null;
  });
  assert.equal(covered, false);
});
