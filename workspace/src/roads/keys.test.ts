import { afterEach, expect, it } from "vitest";
import { beginProject } from "./testing/musician.ts";
import { endStudios, startStudio } from "./testing/startStudio.ts";

afterEach(endStudios);

it("leads who goes by Tab back to where they opened the settings or a popup, or folded the sidebar", async () => {
  const started = await startStudio();
  const { page, studio } = started;
  await beginProject(started);
  const button = (name: string) => studio.getByRole("button", { name, exact: true });
  const focused = () => studio.evaluate(() => document.activeElement?.ariaLabel);

  await button("Loop").focus();
  for (const key of ["Tab", "Shift+Tab", "Control+,"]) await page.keyboard.press(key);
  await button("Recording").focus();
  for (const key of ["Enter", "Tab", "Escape"]) await page.keyboard.press(key);
  await expect.poll(focused).toBe("Loop");

  await studio.getByRole("button", { name: /^Key/ }).focus();
  for (const key of ["Enter", "Tab", "Tab"]) await page.keyboard.press(key);
  // Or at the next control, as the browser has it.
  const isNearKey = () => studio.evaluate(() => document.activeElement?.matches(".comp-key, [type=range]"));
  await expect.poll(isNearKey).toBe(true);
  expect(await studio.getByRole("dialog").count()).toBe(0);

  await button("Collapse sidebar").focus();
  for (const name of ["Expand sidebar", "Collapse sidebar"]) {
    await page.keyboard.press("Enter");
    await expect.poll(focused).toBe(name);
  }
}, 600_000);
