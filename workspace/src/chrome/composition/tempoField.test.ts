import { join } from "node:path";
import { expect, it } from "vitest";
import { buildTestPage } from "../../signIn/testing/openTestPage.ts";

it("replaces the tempo with what is typed after a click, and sets the caret with the next one", async () => {
  const pages = await buildTestPage(join(import.meta.dirname, "testing", "tempoPage"));
  const page = await pages.open("studio");
  const field = page.getByRole("textbox", { name: "Tempo in BPM" });
  for (const target of [field, page.getByText("BPM")]) {
    await target.click();
    await page.keyboard.type("95");
    expect(await field.inputValue()).toBe("95");
    await field.blur();
  }
  for (const enter of [() => field.click(), () => field.press("Control+a")]) {
    await enter();
    await page.keyboard.type("95");
    await field.click();
    await page.keyboard.type("5");
    expect(await field.inputValue()).toHaveLength(3);
    await field.blur();
  }
  await pages.close();
});
