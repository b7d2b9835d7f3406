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
  await page.evaluate("probe.beginOpening()");
  await position.waitFor({ state: "hidden" });
  expect([await isInert(), await page.getByText("BPM").isVisible()]).toEqual([true, false]);
});
