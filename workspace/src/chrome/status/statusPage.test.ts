import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { buildTestPage } from "../../signIn/testing/openTestPage.ts";

it("keeps the notices in the corner off the engine's details", async () => {
  const pages = await buildTestPage(join(import.meta.dirname, "testing", "statusPage"));
  onTestFinished(() => pages.close());
  const page = await pages.open("studio");
  await page.getByTestId("audio-engine-status").click();
  const details = (await page.getByRole("dialog", { name: "Audio engine details" }).boundingBox())!;
  // It goes by itself.
  await page.evaluate("probe.publishNotification('error', 'Not renamed.')");
  for (const notice of [page.getByTestId("studio-notification-toast"), page.getByText("Instruments missing")]) {
    const isAbove = async () => {
      const { y, height } = (await notice.boundingBox())!;
      return y + height <= details.y;
    };
    await expect.poll(isAbove).toBe(true);
  }
});
