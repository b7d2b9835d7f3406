/*
 * Drives a built test page and checks what comes up around the status chips: the engine's card,
 * the notices, the cloud delete chip and the key picker. The page is built once, and each test
 * opens "studio" from it anew. Tests act on the page through the keyboard, through clicks and
 * through the page's global `probe`, which publishes notices, changes the catalogue and sets the
 * project list.
 */
import { join } from "node:path";
import { stopClock } from "@corvane/page/testing";
import { afterAll, beforeAll, expect, it } from "vitest";
import { buildTestPage } from "../../signIn/testing/openTestPage.ts";

let pages: Awaited<ReturnType<typeof buildTestPage>>;
beforeAll(async () => {
  pages = await buildTestPage(join(import.meta.dirname, "testing", "statusPage"));
});
// `pages` is still undefined if the build has failed, and the `?.` keeps that first error from
// being joined by a second one.
afterAll(() => pages?.close());

it("keeps the notices in the corner off the engine's details", async () => {
  const page = await pages.open("studio");
  await page.getByTestId("audio-engine-status").click();
  const card = page.getByRole("dialog", { name: "Audio engine details" });
  // Measured once, with the card open, so both notices are compared with the same top edge.
  const details = (await card.boundingBox())!;
  // It goes by itself.
  await page.evaluate("probe.publishNotification('error', 'Not renamed.')");
  for (const notice of [page.getByTestId("studio-notification-toast"), page.getByText("Instruments missing")]) {
    const isAbove = async () => {
      const { y, height } = (await notice.boundingBox())!;
      // The notice's lower edge mustn't pass the card's top: a notice at y 440 with height 50 ends
      // at 490, which clears a card at 500.
      return y + height <= details.y;
    };
    await expect.poll(isAbove).toBe(true);
  }
  // Tab leads away from the chip, also out of the page, and the details aren't wanted any more.
  for (const key of ["Tab", "Shift+Tab"]) {
    // The click above has left the card open for the first key. That key closes it, so the second
    // round opens it again from the chip.
    if ((await card.count()) === 0) await page.getByTestId("audio-engine-status").press("Enter");
    await card.waitFor();
    await page.keyboard.press(key);
    await card.waitFor({ state: "detached" });
  }
});

it("keeps a notice until somebody could have read it", async () => {
  const page = await pages.open("studio");
  const hide = (isHidden: boolean) =>
    page.evaluate(`Object.defineProperty(document, "hidden", { value: ${isHidden}, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"))`);
  const notice = page.getByTestId("studio-notification-toast");
  await stopClock(page);
  await hide(true);
  await page.evaluate("probe.publishNotification('error', 'Not exported.')");
  await notice.waitFor();
  await page.clock.runFor(60_000);
  expect(await notice.count()).toBe(1);
  await hide(false);
  await expect
    .poll(async () => {
      // The page's clock stands still, so each poll has to move it on itself, or the notice's time
      // would never run out.
      await page.clock.runFor(8000);
      return notice.count();
    })
    .toBe(0);
});

it("says that a deleted project is still in the cloud, for as long as it is", async () => {
  const page = await pages.open("studio");
  const chip = page.getByRole("button", { name: "Cloud delete pending" });
  // It goes from the list at once, is archived after that, and then the list is read again.
  await page.evaluate("probe.listProjects([])");
  // `count()` answers at once, so a chip that came up wrongly gets a moment to do so.
  await page.waitForTimeout(100);
  expect(await chip.count()).toBe(0);
  // The bridge copies this same array for each answer, so the next reading finds the entry.
  await page.evaluate(`probe.catalog.push({
    projectId: "song", name: "Song", lifecycle: "archived",
    pendingRemoteDelete: true, remoteDeleteCompletedAt: null, remoteRevision: 3,
  })`);
  await page.evaluate("probe.listProjects([])");
  await chip.waitFor();

  await page.evaluate("probe.catalog.pop()");
  await page.evaluate("probe.listProjects([])");
  await chip.waitFor({ state: "detached" });
});

it("leads the keys into the song's key and scale, and back", async () => {
  const page = await pages.open("studio");
  const focused = () => page.evaluate("document.activeElement.ariaLabel ?? document.activeElement.textContent");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await expect.poll(focused).toBe("Key");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("Scale");
  await page.keyboard.press("Escape");
  await expect.poll(focused).toMatch(/^KeyD/);

  // Also when a click has opened it.
  await page.getByRole("button", { name: /^Key/ }).click();
  await expect.poll(focused).toBe("Key");
  // A letter typed into the key's field mustn't change where Tab leads.
  await page.keyboard.press("e");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("Scale");
});
