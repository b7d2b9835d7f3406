/*
 * Plays two agent turns with a scripted model in a real studio, edits notes by hand, and then
 * takes back one step and a whole turn. The hand edits have to survive both. The steps build on
 * each other: the bass and the tempo come from the second turn, and the edited notes belong to the
 * tune of the first. Note positions are computed from the size of the piano roll, so the roll must
 * be showing the tune as first opened.
 */
import { startSongModel } from "@corvane/chat/tools/testing";
import type { Frame, Page } from "playwright-core";
import { afterEach, expect, it } from "vitest";
import { endStudios, startStudio } from "./testing/startStudio.ts";
import { call, writePart } from "./testing/writePart.ts";

/**
 * Kept outside the test so that the cleanup can reach it, also when the test fails halfway.
 */
let model: Awaited<ReturnType<typeof startSongModel>> | undefined;

// The studios end before the model they talk to. The optional call covers a test that failed
// before the model had started.
afterEach(async () => {
  await endStudios();
  model?.stop();
});

it("keeps what the person has done when a step and then the turn of the agent are taken back", async () => {
  // The question holds a turn open until Skip is pressed, which gives the test time to look at the
  // page while the agent is at work.
  const askForMore = () => [call("ask_question", { questions: [{ id: "more", question: "Shall I write more?" }] })];
  // The replies are used up in order. The first turn ends with "Here is a tune."; the second adds
  // a bass, sets the tempo to 90, asks, and ends with "It has a bass now."
  model = await startSongModel([
    ...writePart("Melody", "Tune", ["C4", "D4", "E4", "F4", "G4", "F4", "E4", "D4"]),
    askForMore,
    () => "Here is a tune.",
    ...writePart("Bass", "Low part", ["C2", "G1", "C2", "G1"]),
    () => [call("edit_project", { updates: { tempo: 90 } })],
    askForMore,
    () => "It has a bass now.",
  ]);
  const { studio, page, errors } = await startStudio({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  await studio.getByRole("button", { name: "Skip tour" }).click();
  await page.keyboard.press("Control+n");
  await studio.getByRole("button", { name: /Create project/ }).click();
  await studio.getByRole("button", { name: "Track 1", exact: true }).waitFor();
  const message = studio.getByRole("textbox", { name: "Message" });
  const skip = studio.getByRole("button", { name: "Skip", exact: true });
  // Runs one whole turn: it sends the text, checks the Changes panel while the question is open,
  // then skips the question and waits until the turn is listed as finished. It ends in the
  // Workspace panel, so that the next call starts from the same place.
  const ask = async (text: string, answer: string) => {
    await message.click();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
    await skip.waitFor();
    await studio.getByRole("button", { name: "Changes" }).click();
    await studio.getByText("Your agent is still at work.").waitFor();
    // The turn before is none that anybody wants to take back now.
    const undo = studio.getByRole("button", { name: "Undo turn", disabled: false });
    // Counts just the enabled buttons, so a disabled one may be there. During the second turn this
    // also covers the first one, which is finished by then.
    await expect.poll(() => undo.count()).toBe(0);
    await skip.click();
    await studio.getByText(answer).waitFor();
    await studio.getByText("Latest turn", { exact: true }).waitFor();
    await studio.getByRole("button", { name: "Workspace" }).click();
  };
  await ask("Write me a tune", "Here is a tune.");
  await ask("Now a slower one, with a bass", "It has a bass now.");
  const tempo = studio.getByRole("textbox", { name: "Tempo in BPM" });
  await expect.poll(() => tempo.inputValue()).toBe("90");

  await studio.getByRole("button", { name: "Select Tune" }).click();
  const dragNote = await noteDragger(page, studio);
  // Pitch 60 at beat 0 is the C4 that opens the tune; moving it up six semitones to 66 makes it
  // the F#4 named in the next line.
  await dragNote({ beat: 0, pitch: 60 }, 66);
  await studio.getByText("F#4 · L 1/4 · Vel 90").waitFor();
  // The eighth note, at beat 7, is D4 or 62, and goes down to 60. The label proves that the drag
  // hit the note.
  await dragNote({ beat: 7, pitch: 62 }, 60);
  await studio.getByText("C4 · L 1/4 · Vel 90").waitFor();

  await studio.getByRole("button", { name: "Changes" }).click();
  await studio.getByText("Project settings", { exact: true }).hover();
  // Takes back a single step of the second turn. The tempo returns from 90 to 120, while the bass
  // is still there.
  await studio.getByRole("button", { name: "Revert Project settings" }).click();
  await expect.poll(() => tempo.inputValue()).toBe("120");
  // The first button belongs to the latest turn, as the disappearing Bass track shows below.
  await studio.getByRole("button", { name: "Undo turn" }).first().click();
  await studio.getByRole("button", { name: "Workspace" }).click();
  await studio.getByRole("button", { name: "Select Tune" }).click();
  await studio.getByRole("button", { name: "Bass", exact: true }).waitFor({ state: "detached" });
  // Measured again, because the layout may have changed since the first drags.
  const clickNote = await noteDragger(page, studio);
  // Equal start and end pitches make this a click, which selects the note and shows its label. If
  // the undo had put the C4 back, there would be no F#4 to find here.
  await clickNote({ beat: 0, pitch: 66 }, 66);
  await studio.getByText("F#4 · L 1/4 · Vel 90").waitFor();
  await clickNote({ beat: 7, pitch: 60 }, 60);
  await studio.getByText("C4 · L 1/4 · Vel 90").waitFor();
  expect(errors).toEqual([]);
}, 600_000);

/** For notes as the piano roll first shows them: from its middle on, which lies between the lowest and the highest. */
async function noteDragger(page: Page, studio: Frame) {
  // Needs a visible piano roll: the bounding box is null otherwise, and the assertion would let
  // that through to the next line.
  const roll = (await studio.getByTestId("studio-piano-roll").boundingBox())!;
  const middle = roll.y + roll.height / 2;
  // A beat is 47.5 pixels wide and a semitone 16 high, and the half beat aims at the middle of a
  // quarter note. Beat 0 lies 73.75 pixels from the left edge and beat 7 lies 406.25. Pitch 60 is
  // 37.5 below the middle and pitch 66 is 58.5 above it, as y grows downwards.
  const at = (beat: number, pitch: number) =>
    [roll.x + 50 + 47.5 * (beat + 0.5), middle + 37.5 - 16 * (pitch - 60)] as const;
  return async ({ beat, pitch }: { beat: number; pitch: number }, toPitch: number) => {
    await page.mouse.move(...at(beat, pitch));
    await page.mouse.down();
    // The beat stays the same, so the note changes its pitch and not its time. Several steps send
    // moves in between, as a hand would.
    await page.mouse.move(...at(beat, toPitch), { steps: 4 });
    await page.mouse.up();
  };
}
