import { afterEach, expect, it } from "vitest";
import { beginProject, keptNotes } from "./testing/musician.ts";
import { endStudios, startStudio } from "./testing/startStudio.ts";

afterEach(endStudios);

it("records the computer's keyboard over a loop, quantises the take, and takes that back", async () => {
  const started = await startStudio();
  const { studio, page, data } = started;
  await beginProject(started);
  await studio.getByRole("button", { name: "Arm for recording" }).click();
  await studio.getByRole("button", { name: "Loop", exact: true }).click();
  await studio.getByRole("button", { name: "Record", exact: true }).click();
  await studio.getByRole("button", { name: "Count-in..." }).waitFor();
  await studio.getByRole("button", { name: "Stop recording" }).waitFor();

  const position = studio.getByTestId("transport-position");
  const play = async (key: string, beat: string) => {
    await expect.poll(() => position.innerText(), { interval: 20 }).toBe(beat);
    await page.keyboard.press(key, { delay: 150 });
  };
  await play("a", "2.1");
  await play("d", "4.2");
  // The loop has come round: the take goes on, and keeps what was played before.
  await play("g", "1.3");
  await page.keyboard.press("r");
  await expect.poll(() => keptNotes(data).map((note) => note.split(" ")[1])).toEqual(["G3", "C3", "E3"]);
  const played = keptNotes(data);

  await studio.getByRole("button", { name: "Quantize all" }).click();
  const isOnBeat = (note: string) => /@\d+:\d+ /.test(note);
  expect(played.every(isOnBeat)).toBe(false);
  await expect.poll(() => keptNotes(data).every(isOnBeat)).toBe(true);
  await page.keyboard.press("Control+z");
  await expect.poll(() => keptNotes(data)).toEqual(played);
  expect(started.errors).toEqual([]);
}, 240_000);
