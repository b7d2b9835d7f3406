/*
 * Follows a newcomer from an empty machine to eight notes heard on a fetched piano, then starts
 * the studio again on the same data and expects the same notes. Sound is proven by the level of
 * the master meter.
 */
import { afterEach, expect, it } from "vitest";
import { beginProject, drawNotes, keptNotes, makeClip } from "./testing/musician.ts";
import { endStudios, startStudio } from "./testing/startStudio.ts";

afterEach(endStudios);

it("makes eight notes heard on a machine that has nothing, and has them at the next start", async () => {
  const first = await startStudio();
  const { studio, data } = first;
  await beginProject(first);
  await studio.getByRole("button", { name: "Init" }).click();
  await studio.getByText("Sampler", { exact: true }).click();
  await studio.getByText("Grand Piano", { exact: true }).click();
  // It belongs to the instruments that are fetched by themselves, unless it is chosen even before that has begun.
  const download = studio.getByRole("button", { name: "Download", exact: true });
  // Whichever comes first: the offer to download, or the piano already chosen.
  await download
    .or(studio.getByRole("button", { name: "Grand Piano", exact: true }))
    .first()
    .waitFor();
  if (await download.isVisible()) await download.click();
  await makeClip(first);
  await drawNotes(first, [0, 1, 2, 3, 4, 5, 6, 7]);
  await expect.poll(() => keptNotes(data)).toHaveLength(8);

  // It plays as soon as the piano has arrived.
  const play = studio.locator("button.play");
  await expect.poll(() => play.getAttribute("aria-label"), { timeout: 180_000 }).toBe("Play");
  await play.click();
  await studio.getByRole("radio", { name: "Mix" }).click();
  // The master's readout is the last of the meters.
  const masterPeak = studio.locator("[data-meter-readout]").last();
  // The meter writes a typographic minus, which parseFloat can't read. "−12.5" becomes -12.5 and
  // passes, while a readout without a number gives NaN and is polled again.
  await expect
    .poll(async () => Number.parseFloat((await masterPeak.innerText()).replace("−", "-")), {
      timeout: 400_000,
    })
    .toBeGreaterThan(-40);
  const notes = keptNotes(data);
  expect(first.errors).toEqual([]);
  // The first studio must be gone before another opens the same data.
  await first.quit();

  const second = await startStudio({ data });
  await second.studio.getByRole("button", { name: "Grand Piano" }).waitFor();
  await second.studio.getByRole("button", { name: "Quantize all" }).waitFor();
  expect(keptNotes(data)).toEqual(notes);
  expect(second.errors).toEqual([]);
}, 900_000);
