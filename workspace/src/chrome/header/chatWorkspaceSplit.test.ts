/*
 * Checks that the wheel brings the right pane into view in a window too narrow for both.
 */
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { buildTestPage } from "../../signIn/testing/openTestPage.ts";

let pages: Awaited<ReturnType<typeof buildTestPage>>;
beforeAll(async () => {
  pages = await buildTestPage(join(import.meta.dirname, "testing", "splitPage"));
});
afterAll(() => pages?.close());

it("can be scrolled where the window is too narrow for both panels", async () => {
  const page = await pages.open("studio");
  // Each pane needs 360 pixels, so the right one starts beyond this window's edge.
  await page.setViewportSize({ width: 360, height: 400 });
  await page.mouse.move(100, 10);
  await page.mouse.wheel(1000, 0);
  // Polled, since scrolling may go on after the wheel call.
  const place = async () => (await page.getByRole("button", { name: "Export" }).boundingBox())!.x;
  await expect.poll(place).toBeLessThan(100);
});
