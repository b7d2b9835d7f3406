import { join } from "node:path";
import { expect, it } from "vitest";
import { buildTestPages } from "../testing/buildTestPages.ts";
import type { forgetText, keepText, restoreKeptTexts } from "./keptTexts.ts";

declare const probe: {
  keepText: typeof keepText;
  forgetText: typeof forgetText;
  restoreKeptTexts: typeof restoreKeptTexts;
};

it("what was written just before the browser was killed is there again", async () => {
  const pages = await buildTestPages(join(import.meta.dirname, "testing", "keptTextsPage"));
  const page = await pages.open();
  const restored = async () => {
    await page.reload();
    return page.evaluate(async () => {
      await probe.restoreKeptTexts();
      return [localStorage.take, localStorage.saved, localStorage.draft];
    });
  };
  const write = (text: string) =>
    page.evaluate((text) => {
      probe.keepText("take", text);
      // Reads the copies, and so waits until this one is safe.
      return probe.restoreKeptTexts();
    }, text);

  await page.evaluate(async () => {
    await probe.restoreKeptTexts();
    probe.keepText("saved", "a take");
    probe.keepText("draft", "Hel");
  });
  const onDisk = await page.evaluate(() => ({ ...localStorage }));
  await page.evaluate(() => probe.forgetText("saved"));
  await write("one note");
  await write("two notes");
  expect(await restored()).toEqual(["two notes", undefined, "Hel"]);

  // The browser writes late: after it was killed, this is all that there is.
  await page.evaluate((onDisk) => {
    localStorage.clear();
    Object.assign(localStorage, onDisk);
  }, onDisk);
  expect(await restored()).toEqual(["two notes", undefined, "Hel"]);
  // Nor is it lost when the next page has written something else before it could look.
  await page.evaluate((onDisk) => {
    localStorage.clear();
    Object.assign(localStorage, onDisk);
  }, onDisk);
  await page.reload();
  await page.evaluate(() => {
    probe.keepText("draft", "Hello");
    return probe.restoreKeptTexts();
  });
  expect(await restored()).toEqual(["two notes", undefined, "Hello"]);
  await write("three notes");
  expect(await restored()).toEqual(["three notes", undefined, "Hello"]);
  await pages.close();
});
