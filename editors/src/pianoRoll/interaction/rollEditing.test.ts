// Notes are edited by hand in the real browser: what the clip's text says afterwards counts.
import { stopClock } from "@corvane/page/testing";
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openRollPages, type RollPages } from "../testing/openRollPage.ts";
import { songProject } from "../testing/song.ts";

let pages: RollPages;
let page: Page;
let roll: Locator;
/**
 * Goes into the song's id, so that tests don't share a project. The first gets 701; tests that
 * build a song of their own take 794 to 799, which this count doesn't reach.
 */
let songNumber = 0;

beforeAll(async () => {
  pages = await openRollPages();
});
afterAll(() => pages?.close());
beforeEach(async () => {
  await page?.close();
  songNumber += 1;
  const notes = [
    [72, 4, 1, 100],
    [72, 6, 1, 60],
    [67, 8, 2, 100],
  ] as const;
  const id = `00000000-0000-4000-8000-${String(700 + songNumber).padStart(12, "0")}`;
  page = await pages.open(songProject(id, notes), { view: "?edit" });
  roll = page.getByTestId("studio-piano-roll");
});

const FIRST = ["N: C5 @2:1 → 1", "N: C5 @2:3 → 1 ~60", "N: G4 @3:1 → 2"];
const script = () => page.evaluate("probe.script()");
/**
 * Polls, since an edit reaches the script some time after the key or the mouse. The whole list is
 * compared in order, so a note too many fails as well.
 */
const expectScript = (...lines: string[]) => expect.poll(script).toEqual(lines);
const expectSelected = (title: string) => expect.poll(() => page.locator("aside h2").textContent()).toBe(title);

/** The middle of a pitch's row at a beat; without a pitch, a height in the velocity lane. */
async function at(beat: number, pitch: number | null, lane = 0) {
  // A beat is 762 / 16 = 47.625 pixels wide. Rows are 12 pixels high, with pitch 76 on top: 72
  // gives 36 + 4 * 12 + 6 = 90, the middle of the fifth row. Once the view has scrolled or is
  // folded, a pitch here only names a height.
  const { x, y } = (await roll.boundingBox())!;
  return [x + 50 + beat * (762 / 16), y + (pitch === null ? 328 + lane : 36 + (96 - pitch - 20) * 12 + 6)] as const;
}
type Place = Parameters<typeof at>;
/**
 * With `drop: false` the button stays down, and the test has to release it itself. With one step,
 * the page sees no point between the two ends.
 */
async function drag(from: Place, to: Place, { button = "left" as "left" | "right", steps = 4, drop = true } = {}) {
  await page.mouse.move(...(await at(...from)));
  await page.mouse.down({ button });
  await page.mouse.move(...(await at(...to)), { steps });
  if (drop) await page.mouse.up({ button });
}
/** The store answers nothing until what this gives is called. */
async function holdStore() {
  await page.evaluate(() => {
    // Taken before it is replaced, or the new function would call itself. Calls that wait on the
    // one promise go on in the order in which they came.
    const { invokeStore } = globalThis;
    const { promise, resolve } = Promise.withResolvers<void>();
    globalThis.invokeStore = (...call) => promise.then(() => invokeStore(...call));
    Object.assign(globalThis, { releaseStore: resolve });
  });
  return () => page.evaluate("releaseStore()");
}
const click = async (...place: Place) => page.mouse.click(...(await at(...place)));

test("notes are moved, copied and pulled, each as one step to undo, and Escape takes a drag back", async () => {
  // The rectangle from beat 1 to 7.5 and from pitch 74 to 70 takes in both C5, at 4 and 6. The G4
  // at 8 lies outside it.
  await drag([1, 74], [7.5, 70]);
  await expectSelected("2 notes");
  // Escape comes while the button is down, so the release after it must find nothing to commit.
  await drag([4.5, 72], [5.5, 70], { drop: false });
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await expectScript(...FIRST);
  await expectSelected("2 notes");

  // 1.1 beats snap to 1 on the grid of 0.25, and two rows down turn 72 into 70. Both notes move
  // alike: 4 to 5 is `2:2`, 6 to 7 is `2:4`.
  await drag([4.5, 72], [5.6, 70]);
  await expectScript("N: A#4 @2:2 → 1", "N: A#4 @2:4 → 1 ~60", FIRST[2]!);
  await page.keyboard.press("Control+z");
  await expectScript(...FIRST);

  await page.keyboard.down("Alt");
  await drag([8.5, 67], [12.5, 67]);
  await page.keyboard.up("Alt");
  await expectScript(...FIRST, "N: G4 @4:1 → 2");
  await expectSelected("1 note");

  // The end of the first note, and with it that of the other one.
  await page.keyboard.press("Control+z");
  await drag([1, 74], [7.5, 70]);
  // The note ends at 5, so 4.95 is some two pixels before its edge and takes the handle, not the
  // body. 5.49 snaps to 5.5, which makes the length 1.5; the other note's end goes from 7 to 7.5.
  await drag([4.95, 72], [5.49, 72], { drop: false });
  await expect.poll(() => roll.getAttribute("data-gesture")).toBe("resizing");
  await page.mouse.up();
  await expectScript("N: C5 @2:1 → 1.5", "N: C5 @2:3 → 1.5 ~60", FIRST[2]!);
});

test("a click on one of several selected notes selects that one, and Delete leaves the others", async () => {
  await drag([1, 74], [7.5, 70]);
  await expectSelected("2 notes");
  await click(4.5, 72);
  await expectSelected("1 note");
  await page.keyboard.press("Delete");
  await expectScript(...FIRST.slice(1));
});

test("a press on a note only selects it, and a click on the grid sets the cursor for new notes", async () => {
  await click(4.5, 72);
  await expectSelected("1 note");
  const cursor = page.locator(".roll-cursor");
  expect(await cursor.count()).toBe(0);
  // Beat 1.1 lies in the cell that begins at 1, so Enter's note stands at `1:2` and is one cell of
  // 0.25 long.
  await click(1.1, 70);
  await expectSelected("No selection");
  await cursor.waitFor();
  await page.keyboard.press("Enter");
  await expectScript("N: A#4 @1:2 → 0.25", ...FIRST);
  await page.mouse.dblclick(...(await at(2.1, 70)));
  await expectScript("N: A#4 @1:2 → 0.25", "N: A#4 @1:3 → 0.25", ...FIRST);
  // One row above the highest: 36 - 12 + 6 = 30 pixels down, which is in the ruler. A click there
  // sets where playback starts.
  await page.mouse.click(...(await at(3, 96 - 20 + 1)));
  // The clip begins at beat 32.
  await expect.poll(() => page.evaluate("probe.startPosition()")).toBe(35);
});

test("a drag right after a click isn't a double click: it writes no note where it ends", async () => {
  await click(1, 74);
  // The pointer still rests where the click was. A `clickCount` of 2 makes the browser report this
  // press as the second of a double click, while the moves make it a marquee.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.move(...(await at(7.5, 70)), { steps: 4 });
  await page.mouse.up({ clickCount: 2 });
  await expectSelected("2 notes");
  // With both C5 gone, a note written by mistake would stand beside the G4.
  await page.keyboard.press("Delete");
  await expectScript(FIRST[2]!);
});

test("only who comes to the notes with keys sees a ring around them", async () => {
  const hasRing = () => roll.evaluate((element) => element.matches(":focus-visible"));
  // Browsers decide on `:focus-visible` by how the focus came. After Tab the keyboard was used
  // last, which makes it harder for the click to show no ring.
  await page.keyboard.press("Tab");
  await click(4.5, 72);
  await expectSelected("1 note");
  expect(await hasRing()).toBe(false);
  await page.mouse.click(...(await at(4.5, 72)), { button: "right" });
  await page.getByRole("menuitem", { name: "Select all notes" }).click();
  await expectSelected("3 notes");
  expect(await hasRing()).toBe(false);
  // From a button that was clicked, the keys take the focus to the notes.
  await roll.getByRole("button").first().click({ timeout: 5000 });
  await page.keyboard.press("ArrowUp");
  await expect.poll(() => roll.evaluate((element) => element === document.activeElement)).toBe(true);
  expect(await hasRing()).toBe(false);
  await page.keyboard.press("Tab");
  await page.keyboard.press("Shift+Tab");
  expect(await hasRing()).toBe(true);
});

test("keys write notes one behind the other", async () => {
  // Three notes are there already, hence 4 and 5. After Escape, the arrow brings the cursor back
  // behind the note just written: first at 0, then at 0.25.
  for (const length of [4, 5]) {
    await page.keyboard.press("ArrowRight");
    await page.locator(".roll-cursor").waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(script).toHaveLength(length);
    await page.keyboard.press("Escape");
  }
  await expectScript("N: C4 @1:1 → 0.25", "N: C4 @1:1.25 → 0.25", ...FIRST);
  // One that is there already isn't written, and leads nowhere.
  await click(0.1, 61);
  // The click was on C#4 at beat 0, and ArrowDown leads to the C4 written there before. Enter adds
  // nothing, and the cursor comes back at 0.5, behind the last note written, not at 0.25 behind
  // this one.
  for (const key of ["ArrowDown", "Enter", "Escape", "ArrowRight"]) await page.keyboard.press(key);
  await page.locator(".roll-cursor").waitFor();
  await page.keyboard.press("Enter");
  await expectScript("N: C4 @1:1 → 0.25", "N: C4 @1:1.25 → 0.25", "N: C4 @1:1.5 → 0.25", ...FIRST);
});

test("while the rows are folded, keys write notes only on those that are shown", async () => {
  await page.getByTestId("piano-roll-fold-toggle").click();
  await page.keyboard.press("ArrowRight");
  await page.locator(".roll-cursor b").waitFor();
  for (const key of ["ArrowUp", "Enter"]) await page.keyboard.press(key);
  await expectScript("N: C5 @1:1 → 0.25", ...FIRST);
  // Only C5 and G4 have rows, so two steps down end on G4 and go no further.
  for (const key of ["Escape", "ArrowRight", "ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await expectScript("N: C5 @1:1 → 0.25", "N: G4 @1:1.25 → 0.25", ...FIRST);
});

test("a note that is dragged on folded rows stays on its own when others write notes of new pitches", async () => {
  await page.getByTestId("piano-roll-fold-toggle").click();
  // Folded, the G4 stands in the second row, which is where `at` puts pitch 75: 36 + 12 + 6 = 54
  // pixels down.
  const [x, y] = await at(8.5, 96 - 20 - 1);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 762 / 16, y, { steps: 4 });
  await expect.poll(() => roll.getAttribute("data-gesture")).toBe("dragging");
  // E5 gets a row above the others, so the G4's row goes from second to third while the pointer
  // keeps its height. Were the pitch read from the row under it, the drop would give C5.
  const others = "N: E5 @1:1 → 1";
  await page.evaluate(`probe.writeScript(${JSON.stringify([...FIRST, others].join("\n"))})`);
  await expectScript(...FIRST, others);
  // One more pixel makes the drag work out its place with the new rows. A beat to the right takes
  // the start from 8 to 9, `3:2`.
  await page.mouse.move(x + 762 / 16 + 1, y);
  await page.mouse.up();
  await expectScript(FIRST[0]!, FIRST[1]!, "N: G4 @3:2 → 2", others);
});

test("keys begin anew in another clip, and not where a click was in the former one", async () => {
  await click(11.1, 70);
  await page.locator(".roll-cursor").waitFor();
  await page.evaluate(`probe.showClip("Lift")`);
  await expect.poll(script).not.toEqual(FIRST);
  await page.keyboard.press("ArrowRight");
  await page.locator(".roll-cursor").waitFor();
  // One semitone above C4 at the clip's start. Had the click at beat 11 been kept, the note would
  // stand at `3:4`.
  for (const key of ["ArrowUp", "Enter"]) await page.keyboard.press(key);
  await expect.poll(script).toContain("N: C#4 @1:1 → 0.25");
});

test("a track's first note can be written by keys alone, and is undone together with its clip", async () => {
  await page.close();
  page = await pages.open({ ...songProject("00000000-0000-4000-8000-000000000799"), clips: [] }, { view: "?edit" });
  roll = page.getByTestId("studio-piano-roll");
  const clipCount = () => page.evaluate("probe.clipCount()");
  await page.keyboard.press("ArrowRight");
  await page.locator(".roll-cursor").waitFor();
  // The first arrow only brought up the cursor, on C4 at beat 0. These two move it by 0.25 and by
  // a semitone.
  for (const key of ["ArrowRight", "ArrowUp"]) await page.keyboard.press(key);
  await page.keyboard.press("Enter");
  await expectScript("N: C#4 @1:1.25 → 0.25");
  await expect.poll(clipCount).toBe(1);
  await expectSelected("1 note");
  await page.keyboard.press("Control+z");
  await expect.poll(clipCount).toBe(0);
});

test("a stroke's notes go to the empty track on which it began, also when another is chosen at once", async () => {
  await page.close();
  const song = songProject("00000000-0000-4000-8000-000000000797");
  page = await pages.open({ ...song, clips: [] }, { view: "?edit" });
  roll = page.getByTestId("studio-piano-roll");
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  // Held before the stroke, so that the track changes while the page still waits for the store.
  const release = await holdStore();
  await drag([1.1, 70], [1.9, 70], { steps: 1 });
  await page.evaluate(`probe.showTrack("Bass")`);
  await release();
  await expect.poll(() => page.evaluate("probe.notesByTrack()")).toEqual([["Rhodes", 4]]);
});

test("a track's first note leaves alone what is selected in another clip by the time it is there", async () => {
  await page.close();
  const song = songProject("00000000-0000-4000-8000-000000000796");
  const clips = song.clips.filter(({ trackId }) => trackId !== song.tracks.at(-1)!.id);
  page = await pages.open({ ...song, clips }, { view: "?edit" });
  roll = page.getByTestId("studio-piano-roll");
  await page.keyboard.press("ArrowRight");
  await page.locator(".roll-cursor").waitFor();
  const release = await holdStore();
  await page.keyboard.press("Enter");
  await page.evaluate(`probe.showClip("Verse bass")`);
  // Were the new note selected when it arrives, the inspector would say `1 note` instead of 2.
  await page.evaluate("probe.select(2)");
  await release();
  await expect.poll(() => page.evaluate("probe.notesByTrack()")).toContainEqual(["Rhodes", 1]);
  await expectSelected("2 notes");
});

test("the pencil fills the cells that it crosses and erases notes, a stroke at a time", async () => {
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  // A single move jumps from 1.1 to 1.9, and still the cells between are filled: 1, 1.25, 1.5 and
  // 1.75.
  await drag([1.1, 70], [1.9, 70], { steps: 1 });
  const painted = ["1:2", "1:2.25", "1:2.5", "1:2.75"].map((place) => `N: A#4 @${place} → 0.25`);
  await expectScript(...painted, ...FIRST);
  await expectSelected("4 notes");
  await page.keyboard.press("Control+z");
  await expectScript(...FIRST);

  // The right button erases. The move starts on the first C5 and ends on the second, and one undo
  // brings both back.
  await drag([4.2, 72], [6.5, 72], { button: "right", steps: 1 });
  await expectScript(FIRST[2]!);
  expect(await page.getByRole("status").count()).toBe(0);
  await page.keyboard.press("Control+z");
  await expectScript(...FIRST);

  // In the lane it sets velocities: down here, none is left.
  await drag([6, null, 50], [6, null, 98]);
  // Only the stem at beat 6 was dragged, so the others keep their velocity. The note stays: 0 is a
  // velocity, not a deletion.
  await expectScript(FIRST[0]!, "N: C5 @2:3 → 1 ~0", FIRST[2]!);
});

test("the pencil selects all that it painted, also in a meter whose steps are rounded", async () => {
  await page.close();
  const song = songProject("00000000-0000-4000-8000-000000000795", [[72, 12, 1, 100]]);
  page = await pages.open({ ...song, project: { ...song.project, timeSignature: "6/8" } }, { view: "?edit" });
  roll = page.getByTestId("studio-piano-roll");
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  // Beats 1 to 3 would hold eight cells of 0.25. Here they are six, which makes seven lines with
  // the note at 12. The selection has to find all six, though their steps are rounded.
  await drag([1.1, 70], [2.9, 70]);
  await expect.poll(script).toHaveLength(7);
  await expectSelected("6 notes");
});

test("a stroke along the highest row in view stays on it", async () => {
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  // Pitch 76 is the row right under the header. Forty small moves give the view as many chances to
  // scroll; if it did, later cells would land on a higher pitch.
  await drag([1.1, 76], [1.9, 76], { steps: 40 });
  await expectScript(...["1:2", "1:2.25", "1:2.5", "1:2.75"].map((place) => `N: E5 @${place} → 0.25`), ...FIRST);
});

test("what is drawn on a drum kit stays the drum that was meant, whatever scale the song has", async () => {
  await page.close();
  const song = songProject("00000000-0000-4000-8000-000000000794", [[72, 12, 1, 100]]);
  const kit = { presetId: "AcousticDrumKit:default", instrumentId: "AcousticDrumKit", deviceKind: "drums" } as const;
  const tracks = song.tracks.map((track) => ({ ...track, ...kit }));
  page = await pages.open({ ...song, tracks }, { view: "?edit" });
  roll = page.getByTestId("studio-piano-roll");
  await page.evaluate(`probe.chooseScale("D", "Minor")`);
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  // F#4 isn't in D minor, so a roll that fitted it to the scale would write a neighbour, F4 or G4.
  await click(0.1, 66);
  await expectScript("N: F#4 @1:1 → 0.25", "N: C5 @4:1 → 1");
});

test("a stroke leaves the notes of another clip alone that is shown before it ends", async () => {
  await page.getByRole("button", { name: "Draw", exact: true }).click();
  await drag([15, 70], [15.4, 70], { button: "right", drop: false });
  await page.evaluate(`probe.showClip("Lift")`);
  await expect.poll(script).not.toEqual(FIRST);
  const others = (await script()) as string[];
  // With the button still down, the pointer goes to the left end at pitch 67, back to the right at
  // 68 and up along that side. What it crosses in Lift must stay.
  for (const pitch of [67, 68, 70, 72])
    await page.mouse.move(...(await at(pitch % 2 ? 0.1 : 15.9, pitch)), { steps: 20 });
  await page.mouse.up({ button: "right" });
  await drag([15, 74], [15.4, 74], { drop: false });
  await page.evaluate(`probe.showClip("Verse chords 2")`);
  await expect.poll(script).toEqual(FIRST);
  await page.mouse.move(...(await at(1.1, 74)), { steps: 20 });
  await page.mouse.up();
  await expectScript(...FIRST);
  await page.evaluate(`probe.showClip("Lift")`);
  // More than `others` is allowed, since the second stroke may have painted in Lift before the
  // other clip was shown.
  await expect.poll(script).toEqual(expect.arrayContaining(others));
});

test("the pencil and the keys write nothing while no clip is shown, also where the track has only one", async () => {
  const song = songProject("00000000-0000-4000-8000-000000000798");
  const clips = song.clips.filter(({ name }) => name === "Verse chords 2");
  const other = await pages.open({ ...song, clips }, { view: "?edit" });
  await other.getByRole("button", { name: "Draw", exact: true }).click();
  const before = await other.evaluate("probe.script()");
  await other.evaluate("probe.select(1)");
  // Gives Control+v something to paste, so that only the lack of a clip can stop it.
  await other.keyboard.press("Control+c");
  await other.evaluate("probe.leaveClip()");
  const message = other.getByText("No clip selected");
  await message.click();
  await message.dblclick();
  for (const key of ["ArrowUp", "ArrowRight", "Enter", "Control+v"]) await other.keyboard.press(key);
  expect(await message.count()).toBe(1);
  await other.evaluate(`probe.showClip("Verse chords 2")`);
  await message.waitFor({ state: "detached" });
  expect(await other.evaluate("probe.script()")).toEqual(before);
  await other.close();
});

test("a click counts that follows at once on a stroke with the other button", async () => {
  const [draw, select] = ["Draw", "Select"].map((name) => page.getByRole("button", { name, exact: true }));
  await draw!.click();
  // A page that is busy hears the next press before its timers have run.
  await stopClock(page);
  await drag([4.2, 72], [6.5, 72], { button: "right", steps: 1 });
  await select!.click();
  await expect.poll(() => select!.getAttribute("aria-pressed")).toBe("true");
});

test("a velocity's stem is dragged with those of the other selected notes", async () => {
  // The press at 3.5 misses the stem at 4 and so draws a marquee, over the stems at 4 and 6.
  await drag([3.5, null, 5], [6.5, null, 90]);
  await expectSelected("2 notes");
  // Ten pixels down take 14 off both: 100 becomes 86 and 60 becomes 46, so the difference of 40
  // stays.
  await drag([4, null, 20], [4, null, 30]);
  await expectScript("N: C5 @2:1 → 1 ~86", "N: C5 @2:3 → 1 ~46", FIRST[2]!);
  // Copies go behind their notes, not onto them.
  await page.keyboard.press("Control+c");
  await page.keyboard.press("Control+v");
  await expect.poll(async () => ((await script()) as string[]).length).toBe(5);
});

test("the menu offers what belongs to the note that was clicked", async () => {
  await page.keyboard.press("Control+a");
  await expectSelected("3 notes");
  await page.keyboard.press("Escape");
  await page.mouse.click(...(await at(8.5, 67)), { button: "right" });
  await page.getByRole("menuitem", { name: "Quantize 1 selected" }).waitFor();
});

test("the view goes where keys scroll it, follows notes that they move, and goes to what the chat shows", async () => {
  await click(4.5, 72);
  await expectSelected("1 note");
  await page.keyboard.press("PageDown");
  // The same spot on the screen, but PageDown has scrolled the C5 away from it.
  await click(4.5, 72);
  await expectSelected("No selection");
  await page.keyboard.press("PageUp");
  await click(4.5, 72);
  await expectSelected("1 note");
  // An octave up, to C6, which is eight rows above the highest in view at first. The view has to
  // follow.
  await page.keyboard.press("Control+ArrowUp");
  await expect.poll(script).toContain("N: C6 @2:1 → 1");
  await page.keyboard.press("Escape");
  await expectSelected("No selection");
  // It stands in the highest row now.
  await click(4.5, 76);
  await expectSelected("1 note");

  await page.mouse.wheel(0, 3000);
  await page.evaluate("probe.focus()");
  await page.keyboard.press("Escape");
  // `at` gives mere heights here, from the first row to the 23rd. C6 down to G4 takes 18 rows, so
  // one marquee can reach all three notes, but only if the view has left the place where the wheel
  // took it.
  await drag([0.1, 76], [15.9, 54]);
  await expectSelected("3 notes");
});

test("the keys copy, paste, duplicate, move and delete", async () => {
  await click(8.5, 67);
  // The copy goes right behind its note: 8 + 2 = 10, `3:3`. It is selected then, so Delete takes
  // it and not the original.
  await page.keyboard.press("Control+d");
  await expectScript(...FIRST, "N: G4 @3:3 → 2");
  await page.keyboard.press("Delete");
  await expectScript(...FIRST);
  await click(8.5, 67);
  await page.keyboard.press("Control+x");
  await expectScript(...FIRST.slice(0, 2));
  for (const pasted of ["3:3", "4:1"]) {
    await page.keyboard.press("Control+v");
    await expect.poll(script).toContain(`N: G4 @${pasted} → 2`);
    // After an undo, the next one goes to the same place.
    await page.keyboard.press("Control+z");
    await expect.poll(script).not.toContain(`N: G4 @${pasted} → 2`);
    await page.keyboard.press("Control+v");
    await expect.poll(script).toContain(`N: G4 @${pasted} → 2`);
  }
  // This one fills 14 to 16 and still fits. The next would begin at 16, and brings the message.
  await page.keyboard.press("Control+v");
  expect(await page.getByRole("status").count()).toBe(0);
  // The message goes by itself.
  await stopClock(page);
  await page.keyboard.press("Control+v");
  await expect.poll(() => page.getByRole("status").textContent()).toContain("after the clip's end");
});

test("notes are pasted at the cursor only while it is shown", async () => {
  const cursor = page.locator(".roll-cursor");
  await click(12.1, 67);
  await cursor.waitFor();
  await click(4.5, 72);
  await expectSelected("1 note");
  // The click on the note has hidden the cursor at 12, so the paste goes right behind the copied
  // note, at 5.
  for (const key of ["Control+c", "Control+v"]) await page.keyboard.press(key);
  await expectScript(FIRST[0]!, "N: C5 @2:2 → 1", ...FIRST.slice(1));
  // Now the cursor shows at beat 0 and gives the time. The pitch stays that of the copy, C5,
  // though the click was on the row of G4.
  await click(0.1, 67);
  await page.keyboard.press("Control+v");
  await expectScript("N: C5 @1:1 → 1", FIRST[0]!, "N: C5 @2:2 → 1", ...FIRST.slice(1));
  // The next one goes behind that, also when the pasted note was moved.
  for (const key of ["ArrowUp", "Control+v"]) await page.keyboard.press(key);
  await expectScript("N: C#5 @1:1 → 1", "N: C5 @1:2 → 1", FIRST[0]!, "N: C5 @2:2 → 1", ...FIRST.slice(1));
  for (let step = 0; step < 3; step++) await page.keyboard.press("Control+z");
  await expectScript(FIRST[0]!, "N: C5 @2:2 → 1", ...FIRST.slice(1));

  await click(12.1, 67);
  await cursor.waitFor();
  await click(8.5, 67);
  await expectSelected("1 note");
  // The clipboard still holds the C5, whatever is selected. It goes to 7, `2:4`; the hidden cursor
  // would have made that `4:1`.
  await page.keyboard.press("Control+v");
  await expectScript(FIRST[0]!, "N: C5 @2:2 → 1", FIRST[1]!, "N: C5 @2:4 → 1", FIRST[2]!);
  await click(12.1, 67);
  await cursor.waitFor();
  await click(8.5, 67);
  await page.keyboard.press("Control+x");
  await expectScript(FIRST[0]!, "N: C5 @2:2 → 1", FIRST[1]!, "N: C5 @2:4 → 1");
  expect(await cursor.count()).toBe(0);
});

test("the inspector says why a note becomes neither shorter nor longer", async () => {
  await click(8.5, 67);
  const press = (name: string) => page.getByText(name, { exact: true }).click();
  const message = () => page.getByRole("status").textContent({ timeout: 5000 });
  // Three presses take the length from 2 to 0.25. The fourth is the one that changes nothing and
  // has to say why.
  for (const length of [1, 0.5, 0.25]) {
    await press("Halve");
    await expectScript(...FIRST.slice(0, 2), `N: G4 @3:1 → ${length}`);
  }
  await stopClock(page);
  await press("Halve");
  await expect.poll(message).toContain("as short as Halve makes them");
  // The second message comes 3900 ms after the first. When 3000 more have passed, the first would
  // be 6900 ms old, and its timer must not have taken the second away.
  await page.clock.runFor(3900);
  await press("Legato");
  await expect.poll(message).toContain("next note of the same pitch");
  // The time of the former one has passed.
  await page.clock.runFor(3000);
  expect(await message()).toContain("next note of the same pitch");
  await expectScript(...FIRST.slice(0, 2), "N: G4 @3:1 → 0.25");
});

test("the inspector doesn't call a grid of triplets 1/1", async () => {
  const grid = page.getByRole("combobox", { name: "Grid size" }).locator("option:checked");
  // A beat is a quarter note here, so 0.25 is a sixteenth. A third of a beat has no such name.
  for (const [beats, label] of [
    [1 / 3, "Custom"],
    [0.25, "1/16"],
  ] as const) {
    await page.evaluate(`probe.chooseGrid(${beats})`);
    await expect.poll(() => grid.textContent()).toBe(label);
  }
});

test("the inspector changes a note, and leaves it alone for what isn't a value", async () => {
  await click(8.5, 67);
  const field = (name: string) => page.getByTestId(`studio-midi-inspector-${name}`);
  // Each is refused, and the field shows its former text again. `8.1` is a number, but the note
  // begins at 8 and would be only 0.1 long.
  for (const [name, text] of [
    ["start", ""],
    ["end", "8.1"],
    ["vel", "loud"],
    ["pitch", "H2"],
  ] as const) {
    const before = await field(name).inputValue();
    await field(name).fill(text);
    await field(name).press("Enter");
    expect(await field(name).inputValue()).toBe(before);
  }
  await field("pitch").fill("72");
  await field("pitch").press("Escape");
  await expectSelected("1 note");
  await expectScript(...FIRST);
  // Too low a number is raised, not refused: with C5 as 72, C0 is 12, and 1 ends there.
  await field("pitch").fill("1");
  await field("pitch").press("Enter");
  await expectScript(...FIRST.slice(0, 2), "N: C0 @3:1 → 2");
  expect(await field("pitch").inputValue()).toBe("C0");
  // Undo, Space and the other keys mean the studio again.
  expect(await field("pitch").evaluate((each) => each === document.activeElement)).toBe(false);
  // No Enter this time: the click into another field takes the value over. From 8 to 9.5 is a
  // length of 1.5.
  await field("end").fill("9.5");
  await field("start").click();
  await expectScript(...FIRST.slice(0, 2), "N: C0 @3:1 → 1.5");
});
