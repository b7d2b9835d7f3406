/*
 * Drives the tempo and meter fields on a built test page by click, key and drag. One build is
 * shared by the tests, and each opens its page from it, with a tempo of 120 and a meter of 4/4.
 * The page's song follows only when told: a "tempo" event sets its tempo, and a "meter" event ends
 * the oldest waiting change of meter. So a test can look at a field before and after the song has
 * caught up.
 */
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { buildTestPage } from "../../signIn/testing/openTestPage.ts";

let pages: Awaited<ReturnType<typeof buildTestPage>>;
beforeAll(async () => {
  pages = await buildTestPage(join(import.meta.dirname, "testing", "tempoPage"));
});
// The optional call lets the teardown pass when the build failed and pages was never set.
afterAll(() => pages?.close());

it("replaces the tempo with what is typed after a click, and sets the caret with the next one", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Tempo in BPM" });
  for (const target of [field, page.getByText("BPM")]) {
    await target.click();
    await page.keyboard.type("95");
    expect(await field.inputValue()).toBe("95");
    await field.blur();
  }
  // Either way in selects the old tempo, so 95 replaces it. The click after that must not select
  // again: the 5 is added to the 95, and only the length is checked because the caret may land
  // anywhere in it.
  for (const enter of [() => field.click(), () => field.press("Control+a")]) {
    await enter();
    await page.keyboard.type("95");
    await field.click();
    await page.keyboard.type("5");
    expect(await field.inputValue()).toHaveLength(3);
    await field.blur();
  }
});

it("goes up and down by key, and no further than a tempo can", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Tempo in BPM" });
  await field.press("ArrowUp");
  expect(await field.inputValue()).toBe("121");
  await field.press("Control+z");
  expect(await field.inputValue()).toBe("120");
  // 20 is the low end, so one more step down leaves it. The 95 typed next replaces it, which needs
  // the text to be selected after a step.
  await field.fill("20");
  await field.press("ArrowDown");
  expect(await field.inputValue()).toBe("20");
  await page.keyboard.type("95");
  expect(await field.inputValue()).toBe("95");
});

it("leaves the field and the tempo on Escape, so that the next keys are for what is chosen", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Tempo in BPM" });
  await field.fill("95");
  await field.press("Escape");
  await expect.poll(() => field.inputValue()).toBe("120");
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(false);
});

it("keeps what is being typed when an undo changes the tempo", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Tempo in BPM" });
  await field.fill("95");
  await page.evaluate(() => window.dispatchEvent(new CustomEvent("tempo", { detail: 100 })));
  // The output shows the song's own tempo, so the 100 has been rendered before the field is looked
  // at.
  await page.getByText("100").waitFor();
  expect(await field.inputValue()).toBe("95");
  await field.blur();
  await expect.poll(() => field.inputValue()).toBe("100");
});

it("shows the tempo that it is dragged to, not what was typed before", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Tempo in BPM" });
  await field.press("ArrowUp");
  const { x, y } = (await field.boundingBox())!;
  await page.mouse.move(x + 5, y + 5);
  await page.mouse.down();
  // draggedTempo counts 0.5 BPM a pixel, so 40 pixels down from 120 give 100, which the event then
  // reports as the song's tempo.
  await page.mouse.move(x + 5, y + 45);
  await page.evaluate(() => window.dispatchEvent(new CustomEvent("tempo", { detail: 100 })));
  await expect.poll(() => field.inputValue()).toBe("100");
  await page.mouse.up();
});

it("goes on from the meter that was chosen last while the song still takes it over, and back from a refused one", async () => {
  const page = await pages.open("studio");
  const field = page.getByRole("combobox", { name: "Time signature" });
  const follow = () => page.evaluate(() => window.dispatchEvent(new Event("meter")));
  for (const key of ["ArrowDown", "ArrowDown", "ArrowUp", "ArrowDown"]) await field.press(key);
  // Four changes are waiting, and each pass ends one. The field must stay at 6/8 while the song
  // goes through the earlier choices.
  for (const _ of [1, 2, 3, 4]) {
    expect(await field.inputValue()).toBe("6/8");
    await follow();
  }
  await expect.poll(() => field.inputValue()).toBe("6/8");
  // The page ends a change to 12/8 without setting the meter, so the field has to fall back to
  // 6/8.
  await field.selectOption("12/8");
  expect(await field.inputValue()).toBe("12/8");
  await follow();
  await expect.poll(() => field.inputValue()).toBe("6/8");
});
