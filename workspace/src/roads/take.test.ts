/*
 * Records notes from the computer's keyboard in two ways: over a loop with the transport's own
 * controls, and from the chat, where letters could also land in the message. Both tests press keys
 * as a player would and read the result from the stored notes. The second has a scripted model in
 * place of a real one.
 */
import { startSongModel } from "@corvane/chat/tools/testing";
import type { Frame } from "playwright-core";
import { afterEach, expect, it } from "vitest";
import { beginProject, keptNotes } from "./testing/musician.ts";
import { endStudios, startStudio } from "./testing/startStudio.ts";
import { call } from "./testing/writePart.ts";

afterEach(endStudios);

it("records the computer's keyboard over a loop, quantises the take, and takes that back", async () => {
  const started = await startStudio();
  const { studio, page, data } = started;
  await beginProject(started);
  await studio.getByRole("button", { name: "Loop", exact: true }).click();
  const arm = studio.getByRole("button", { name: "Arm for recording" });
  await arm.focus();
  // Focus set by a script isn't focus reached by keys. Going away and back by Tab makes it so
  // before Enter arms the track.
  for (const key of ["Shift+Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => arm.getAttribute("aria-pressed")).toBe("true");
  const record = studio.getByRole("button", { name: "Record", exact: true });
  const { height } = (await record.boundingBox())!;
  // Begun before the key is pressed and awaited after it, since the count-in could otherwise come
  // and go unseen. Its button must be as high as Record, so that nothing jumps.
  const countInHeight = heightWhenSeen(studio, "Count-in...");
  await page.keyboard.press("r");
  expect(await countInHeight).toBe(height);
  await studio.getByRole("button", { name: "Stop recording" }).waitFor();

  const position = studio.getByTestId("transport-position");
  // With seconds between them, on a busy machine none overtakes another.
  const play = async (key: string, beat: string) => {
    // Looks every 20 milliseconds for a place such as "2.1", bar 2 and beat 1, and presses the key
    // as soon as it shows.
    await expect.poll(() => position.innerText(), { interval: 20, timeout: 120_000 }).toBe(beat);
    await page.keyboard.press(key, { delay: 150 });
  };
  await play("a", "2.1");
  await play("d", "3.2");
  // The loop has come round: the take goes on, and keeps what was played before.
  await play("g", "1.1");
  // The focus is still on the Arm button.
  await page.keyboard.press("Space");
  // The keys a, d and g give C3, E3 and G3. G3 was played last but stands first, because it lies
  // at 1.1 in the loop, before 2.1 and 3.2.
  await expect.poll(() => keptNotes(data).map((note) => note.split(" ")[1])).toEqual(["G3", "C3", "E3"]);
  const played = keptNotes(data);

  await studio.getByRole("button", { name: "Quantize all" }).click();
  const isOnBeat = (note: string) => /@\d+:\d+ /.test(note);
  // At least one note must be off the beat, or quantising would have nothing to show.
  expect(played.every(isOnBeat)).toBe(false);
  await expect.poll(() => keptNotes(data).every(isOnBeat)).toBe(true);
  await page.keyboard.press("Control+z");
  // One undo has to bring back the very notes that were played, not just their number.
  await expect.poll(() => keptNotes(data)).toEqual(played);
  expect(started.errors).toEqual([]);
}, 600_000);

it("leaves the letter keys to a take that was begun beside the message", async () => {
  const request = { action: "record_midi", trackName: "Track 1", newClipName: "Tapped" };
  // The first answer asks for a recording, and the second is plain text once the take has been
  // accepted.
  const model = await startSongModel([() => [call("request_media_action", request)], () => "There it is."]);
  try {
    const started = await startStudio({ environment: { RAVO_MODEL_BASE_URL: model.url } });
    const { studio, page, data } = started;
    const button = (name: string) => studio.getByRole("button", { name, exact: true });
    await beginProject(started);
    await studio.getByRole("textbox", { name: "Message" }).fill("I tap it for you");
    await page.keyboard.press("Enter");
    await button("Start").click();
    await button("Stop & accept").waitFor();
    await page.keyboard.press("a", { delay: 50 });
    await button("Stop & accept").click();
    await page.keyboard.type("Thanks");
    // Exactly "Thanks" shows two things: the "a" of the take didn't land in the message, and the
    // field has the focus again without a click.
    expect(await studio.getByRole("textbox", { name: "Message" }).inputValue()).toBe("Thanks");
    await studio.getByText("There it is.").waitFor();
    expect(keptNotes(data).join()).toMatch(/C3/);

    // The same once more, but begun from the menu beside the message while its field has the
    // focus.
    await studio.getByRole("textbox", { name: "Message" }).click();
    await button("Attach or record").click();
    await studio.getByRole("menuitem", { name: "Record MIDI" }).click();
    await button("Stop recording").waitFor();
    await page.keyboard.press("d", { delay: 50 });
    await button("Stop recording").click();
    await page.keyboard.type("!");
    // Only the end is compared here, with what is typed after the take. The "d" must be found as
    // E3 among the notes.
    expect(await studio.getByRole("textbox", { name: "Message" }).inputValue()).toMatch(/!$/);
    await expect.poll(() => keptNotes(data).join()).toMatch(/E3/);
  } finally {
    // The model is stopped even when an expectation above fails.
    model.stop();
  }
}, 600_000);

/** Also what the page shows for so short a time that a busy machine would look too late. */
function heightWhenSeen(studio: Frame, name: string): Promise<number> {
  // It looks only when something changes, so it must be called before the element appears. If that
  // never happens, the promise stays open until the test's own time is up.
  return studio.evaluate(
    (label) =>
      new Promise<number>((resolve) => {
        // An observer is called right after the changes, before the page is painted again, so even
        // a label that is soon replaced is measured.
        const observer = new MutationObserver(() => {
          const seen = document.querySelector(`[aria-label="${label}"]`);
          if (!seen) return;
          observer.disconnect();
          resolve(seen.getBoundingClientRect().height);
        });
        // Attributes are watched as well, because an element that is already there may merely be
        // given the label.
        observer.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
      }),
    name,
  );
}
