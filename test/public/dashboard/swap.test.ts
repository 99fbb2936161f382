import assert from "node:assert/strict";
import test from "node:test";
import { openDashboard } from "./dashboard.ts";

const link = { label: "План", type: "folder", value: "C:\\План" };

test("cards of two workspaces change places whole", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context, {
    workspaces: [
      { title: "Работа", blocks: [{ title: "Сайт", links: [link] }] },
      { title: "Дом", blocks: [{}, { title: "Ремонт", kind: "project", projectMeta: { status: "paused" } }] },
      { title: "Старое", archived: true },
    ],
  });
  const stored = () => readConfig().workspaces.map((workspace) => workspace.blocks);
  const [[site] = [], [, repair] = []] = stored();
  await page.click("#editModeToggle");
  const opener = page.getByRole("article", { name: "Сайт" }).getByRole("button", { name: "Обменять карточку" });
  const dialog = page.getByRole("dialog", { name: "Обмен карточками" });
  const confirm = dialog.getByRole("button", { name: "Обменять карточки" });

  await opener.click();
  assert.deepEqual(await dialog.locator(".workspace-button-title").allTextContents(), ["Дом"]);
  await dialog.getByRole("button", { name: "Дом" }).click();
  assert.ok(await confirm.isDisabled());
  await dialog.getByRole("button", { name: "Ремонт" }).click();
  await dialog.getByText("Перейдёт в «Работа»").waitFor();

  await page.route("**/api/config", (route) => route.abort());
  await confirm.click();
  await page.getByRole("alert").waitFor();
  assert.equal(await page.locator(".project-card .card-title").first().textContent(), "Сайт");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);

  await page.unroute("**/api/config");
  await confirm.click();
  await page.getByText("«Сайт» теперь в «Дом», а «Ремонт» — в «Работа».").waitFor();
  const [[first] = [], [, second] = []] = stored();
  assert.deepEqual([first, second], [repair, site]);
  await page.locator(".project-card", { hasText: "Ремонт" }).locator(".card-swap-button:focus").waitFor();
});
