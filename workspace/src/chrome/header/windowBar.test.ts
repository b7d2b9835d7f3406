/*
 * Checks the window's bar on a page without a song: while a project opens, at narrow widths and
 * with hidden tracks. The page's probe sets the shell and session state that the studio would
 * otherwise set.
 */
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { buildTestPage } from "../../signIn/testing/openTestPage.ts";

let pages: Awaited<ReturnType<typeof buildTestPage>>;
beforeAll(async () => {
  pages = await buildTestPage(join(import.meta.dirname, "testing", "barPage"));
});
afterAll(() => pages?.close());

it("says nothing of a project that is still being read, and can't play it", async () => {
  const page = await pages.open("studio");
  const position = page.getByTestId("transport-position");
  const buttons = page.getByRole("group", { name: "Transport" });
  const isInert = () => buttons.evaluate((group) => group.matches("[inert]"));
  await position.waitFor();
  expect(await isInert()).toBe(false);
  // This only names a project and nothing here reads it, so the bar stays in its opening state.
  await page.evaluate("probe.beginOpening()");
  await position.waitFor({ state: "hidden" });
  expect([await isInert(), await page.getByText("BPM").isVisible()]).toEqual([true, false]);
});

it("keeps its parts beside each other at a large zoom", async () => {
  const page = await pages.open("studio");
  const bar = page.getByTestId("studio-window-bar");
  await page.evaluate("probe.openWorkspace()");
  await bar.locator(".panel-tabs").waitFor();
  const zones = bar.locator(".panel-tabs, .transport-bar, .window-bar-zone.end");
  for (const width of [500, 340, 268]) {
    await page.setViewportSize({ width, height: 400 });
    const boxes = await zones.evaluateAll((found) => found.map((zone) => zone.getBoundingClientRect().toJSON()));
    const ends = boxes.flatMap(({ left, right }) => [left, right]);
    // Left and right edges are listed in document order, so they are sorted already only if no
    // part overlaps the next: 0, 100, 90, 200 would fail. The count makes sure that no part is
    // missing.
    expect([boxes.length, ends], `${width} px`).toEqual([3, ends.toSorted((one, other) => one - other)]);
    // Parts beside each other could still run out of the window, so the last right edge is checked
    // too.
    expect(ends.at(-1), `${width} px`).toBeLessThanOrEqual(width);
  }
});

it("brings the hidden tracks back when “Arrange” is pressed where it is on already", async () => {
  const page = await pages.open("studio");
  await page.evaluate("probe.openWorkspace(); probe.hideArrangement()");
  // Leaves the workspace tab, so that the first press on "Arrange" only switches back and the
  // second finds it on already.
  await page.getByRole("button", { name: "Changes" }).click();
  const arrange = page.getByRole("button", { name: "Arrange workspace" });
  await arrange.click();
  expect(await page.evaluate("probe.isArrangementShown()")).toBe(false);
  await arrange.click();
  expect(await page.evaluate("probe.isArrangementShown()")).toBe(true);
});
