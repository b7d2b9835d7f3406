// Clips are moved, trimmed and faded in the real browser, over the real project store.
import type { ClipRecord } from "@corvane/project-ops";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { songProject } from "../pianoRoll/testing/song.ts";
import { missSounds } from "./testing/missSounds.ts";
import { type ClipsPages, openClipsPages } from "./testing/openClipsPage.ts";

/**
 * Fills the number up to twelve digits, so that id(2) ends in 000000000002 and has the form of a
 * UUID.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
/**
 * Pixels: a beat is 12 wide and a track's lane 48 high. All points in these tests are worked out
 * from them, so they must match the page that is opened.
 */
const [BEAT, LANE] = [12, 48];
const [BASS, VOCALS, RHODES] = [id(2), id(3), id(4)];
const [VERSE_BASS, BASS_ANSWER, VOICE, NEXT_VOICE, VERSE_CHORDS] = [202, 203, 302, 303, 402].map(id) as [
  string,
  string,
  string,
  string,
  string,
];

/**
 * Lives in the page, not in this process: it can be used only within functions that page.evaluate
 * runs there.
 */
declare const probe: {
  readonly notices: string[];
  mendStore(): void;
  undo(): Promise<void>;
  select(clipId: string | null): void;
  copy(clipId: string): void;
  paste(): Promise<ClipRecord>;
  clip(clipId: string): ClipRecord | undefined;
  update(clipId: string, change: object): Promise<unknown>;
};

/**
 * One page and one project serve all tests, in the order they are written. What a test doesn't
 * undo is there for the next ones, such as the trimmed length of VOICE.
 */
let pages: ClipsPages;
let page: Page;
beforeAll(async () => {
  pages = await openClipsPages();
  page = await pages.open(songProject(id(1)), VOICE);
});
// The pages are undefined if opening them has failed; the question mark keeps that first error
// from being followed by a second one.
afterAll(() => pages?.close());

/**
 * Reads the clip from the store and not from the screen. The exclamation mark holds only for clips
 * that exist: for others this is undefined.
 */
const clip = async (clipId: string) => (await page.evaluate((each) => probe.clip(each), clipId))!;
const undo = () => page.evaluate(() => probe.undo());
const notices = () => page.evaluate(() => probe.notices);
/**
 * Stands for a change that doesn't come from the pointer, for instance while a drag is going on.
 * It is a step of its own for undo.
 */
const updateElsewhere = (clipId: string, change: object) =>
  page.evaluate((call) => probe.update(...call), [clipId, change] as const);
const places = async (...clipIds: string[]) =>
  (await Promise.all(clipIds.map(clip))).map(({ trackId, startBeat, lengthBeats }) => [
    trackId,
    startBeat,
    lengthBeats,
  ]);
/** A point on a clip's title. */
const title = (row: number, beat: number) => [beat * BEAT, row * LANE + 9] as const;

/**
 * Goes half of the way in three small steps and the rest in one jump, then calls whileHeld before
 * the button is let go. That is the moment for Escape, for a change from elsewhere, or for a look
 * at what is shown during the drag.
 */
async function drag([x, y]: readonly [number, number], [dx, dy]: readonly [number, number], whileHeld?: () => unknown) {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + dx / 2, y + dy / 2, { steps: 3 });
  await page.mouse.move(x + dx, y + dy);
  await whileHeld?.();
  await page.mouse.up();
}

test("the audio editor says whether a missing sound comes by itself or has to be imported again", async () => {
  // The sound is named by its asset, not by the clip, so the clip's asset has to be read first.
  const { assetId } = (await clip(VOICE)).asset!;
  await missSounds(page, [{ assetId, remoteState: "available" }]);
  await page.getByText("This sound isn't here yet. It comes by itself.").waitFor();
  await missSounds(page, [{ assetId, remoteState: "missing" }]);
  await page.getByText("Import it again to bring it back.").waitFor();
  await missSounds(page, []);
  // Polled, as the message goes away only some time after the page is told that nothing is
  // missing.
  await expect.poll(() => page.getByText("Import it again").count()).toBe(0);
});

test("a clip moves to another track, makes room there, and comes back with one undo", async () => {
  // The bass is at beats 16 to 32 on the second lane, the chords at the same beats on the fourth,
  // two lanes further down.
  const before = await places(VERSE_BASS, VERSE_CHORDS);
  // Escape is pressed with the button still down, so letting go afterwards must not drop the clip.
  await drag(title(1, 20), [2 * BEAT, 2 * LANE], () => page.keyboard.press("Escape"));
  await drag(title(1, 20), [3, 0]);
  // A trembling click on an edge's handle, most of a beat beside the edge.
  await drag([32 * BEAT - 8, LANE + 30], [-1, 0]);
  expect(await places(VERSE_BASS, VERSE_CHORDS)).toEqual(before);

  // A hand that slips in a double click moves nothing.
  await page.mouse.click(...title(1, 20));
  // Five pixels, more than the three above, and still no move, because this press follows a click
  // at the same place.
  await drag(title(1, 20), [5, 0]);
  expect(await places(VERSE_BASS, VERSE_CHORDS)).toEqual(before);
  // At once, where it was clicked: only two clicks are a double click.
  await page.mouse.click(...title(1, 20));
  // 29 pixels are about 2.4 beats, and the clip lands on a whole one, at 18. It then covers 18 to
  // 34, so of the chords, which were at 16 to 32, only the two beats from 16 to 18 are left.
  await drag(title(1, 20), [2 * BEAT + 5, 2 * LANE]);
  const moved = [
    [RHODES, 18, 16],
    [RHODES, 16, 2],
  ];
  await expect.poll(() => places(VERSE_BASS, VERSE_CHORDS)).toEqual(moved);
  // A single undo must bring back both clips: the move and the cut that made room for it are one
  // step.
  await undo();
  await expect.poll(() => places(VERSE_BASS, VERSE_CHORDS)).toEqual(before);
});

test("on a Mac, a press with Ctrl opens the menu and drags no clip", async () => {
  const before = await places(VERSE_BASS);
  // Puts a property on the navigator object itself, in front of the inherited one. Deleting it
  // below brings the real value back for the tests that follow.
  await page.evaluate(() =>
    Object.defineProperty(navigator, "userAgent", { value: "Macintosh; Intel Mac OS X", configurable: true }),
  );
  await page.keyboard.down("Control");
  // Two beats would be enough to move the clip without Ctrl, as the test before shows.
  await drag(title(1, 20), [2 * BEAT, 0]);
  await page.keyboard.up("Control");
  await page.evaluate(() => Reflect.deleteProperty(navigator, "userAgent"));
  expect(await places(VERSE_BASS)).toEqual(before);
});

test("an edge that is pulled with an unsteady hand leaves the clip on its track", async () => {
  const before = await places(VERSE_BASS);
  // Four pixels inside the clip's end at beat 32, and six below the top of its lane.
  const edge = [32 * BEAT - 4, LANE + 6] as const;
  // Twelve pixels up from 54 is 42, already in the lane above. The clip is still only trimmed, by
  // 48 pixels or four beats.
  await drag(edge, [-4 * BEAT, -12]);
  await expect.poll(() => places(VERSE_BASS)).toEqual([[BASS, 16, 12]]);
  await undo();
  await expect.poll(() => places(VERSE_BASS)).toEqual(before);
  // Forty pixels up is meant: now the clip changes its track, with the same trim of four beats.
  await drag(edge, [-4 * BEAT, -40]);
  await expect.poll(() => places(VERSE_BASS)).toEqual([[id(1), 16, 12]]);
  await undo();
  await expect.poll(() => places(VERSE_BASS)).toEqual(before);
});

test("a copy takes the place of the clip that was clicked, also at its edge", async () => {
  const before = await places(VERSE_BASS, BASS_ANSWER);
  await page.evaluate((clipId) => probe.copy(clipId), VERSE_CHORDS);
  // Four pixels to the right of beat 32, where one bass clip ends and the next begins. The copy
  // has to start at 32 exactly, not at the place of the pointer.
  await page.mouse.click(32 * BEAT + 4, LANE + 30);
  expect(await page.evaluate(() => probe.paste())).toMatchObject({ trackId: BASS, startBeat: 32 });
  await undo();
  await expect.poll(() => places(VERSE_BASS, BASS_ANSWER)).toEqual(before);
});

test("clips that are picked together keep their distance, over several tracks", async () => {
  const picked = [VERSE_BASS, BASS_ANSWER, VERSE_CHORDS];
  const before = await places(...picked);
  // Three different parts of a clip are clicked: its name, its body and its edge. With Shift, each
  // has to add its clip to those that are picked.
  await page.getByRole("button", { name: "Select Verse bass" }).click();
  await page.getByRole("button", { name: "Set cursor inside Verse answer" }).click({ modifiers: ["Shift"] });
  await page.getByRole("button", { name: "Resize Verse chords start" }).click({ modifiers: ["Shift"] });
  await drag(title(1, 24), [16 * BEAT, 0]);
  // All go 16 beats to the right. The first bass clip lands where the second one was and must not
  // cut it, because that one moves away with it.
  const moved = [
    [BASS, 32, 16],
    [BASS, 48, 16],
    [RHODES, 32, 16],
  ];
  await expect.poll(() => places(...picked)).toEqual(moved);
  await undo();
  await expect.poll(() => places(...picked)).toEqual(before);
  // They are let go when another one is dragged.
  const other = page.getByRole("button", { name: "Select Verse 1 take 3" });
  // Asked for and not worked out, as the drag needs the clip's real place on the screen.
  const { x, y } = (await other.boundingBox())!;
  await drag([x + 40, y + 5], [BEAT, 0]);
  await undo();
  await page.evaluate((clipId) => probe.select(clipId), VERSE_BASS);
  await drag(title(1, 25), [0, 2 * LANE]);
  // Only the dragged clip has moved. The second bass clip, which was picked with it before, is
  // where it was.
  await expect.poll(() => places(VERSE_BASS, BASS_ANSWER)).toEqual([[RHODES, 16, 16], before[1]]);
  await undo();
  await expect.poll(() => places(...picked)).toEqual(before);
  // The list holds all notices since the page was opened, so nothing up to here may have caused
  // one.
  expect(await notices()).toEqual([]);
  await other.click();
});

test("a drag writes only the clip's place, and gives way where another hand was faster", async () => {
  // The new name arrives while the clip is held. If the drag wrote back the whole clip as it was
  // at the press, the name would be lost.
  await drag(title(1, 20), [-4 * BEAT, 0], () => updateElsewhere(VERSE_BASS, { name: "Low" }));
  await expect.poll(() => places(VERSE_BASS)).toEqual([[BASS, 12, 16]]);
  expect((await clip(VERSE_BASS)).name).toBe("Low");
  // Shorter by now, it may have been cut: its own end could lie where it is dropped.
  await drag(title(1, 16), [4 * BEAT, 0], () => updateElsewhere(VERSE_BASS, { lengthBeats: 12 }));
  await expect.poll(notices).toEqual(["“Low” was changed while you dragged it. It stays as it is now."]);
  // The start is still 12 and not 16: the drop was given up as a whole, and the length from
  // elsewhere stays. This isn't undone; the tests below don't use the clip.
  expect(await places(VERSE_BASS)).toEqual([[BASS, 12, 12]]);
});

test("an audio clip is trimmed and faded by its handles, and a refused fade goes back", async () => {
  const slider = (name: string) => page.getByRole("slider", { name });
  // The key makes the crossfade of 0.1 seconds that the next steps need, as none of them may
  // remove it.
  await slider("Create crossfade to Verse 2 take 1 for Verse 1 take 3").press("Shift+ArrowRight");
  const crossfade = async () => (await clip(VOICE)).audioState?.crossfadeToNext;
  await expect.poll(crossfade).toEqual({ nextClipId: NEXT_VOICE, durationSeconds: 0.1 });
  // A press that goes nowhere must not take the crossfade away.
  const end = page.getByRole("button", { name: "Trim Verse 1 take 3 end" });
  await end.click();
  expect(await crossfade()).toBeDefined();
  // Escape leaves the edge, and must not be heard by whoever would close the clip.
  const isTaken = page.evaluate(
    () =>
      new Promise((heard) => window.addEventListener("keydown", (key) => heard(key.defaultPrevented), { once: true })),
  );
  await end.press("Escape");
  expect(await isTaken).toBe(true);

  // Six pixels inside the clip's end. Given up with Escape, the pull of eight beats must leave the
  // clip at its full 16.
  await drag([32 * BEAT - 6, 2 * LANE + 30], [-8 * BEAT, 0], () => page.keyboard.press("Escape"));
  expect(await places(VOICE)).toEqual([[VOCALS, 16, 16]]);
  await drag([32 * BEAT - 6, 2 * LANE + 30], [-4 * BEAT, 0]);
  await expect.poll(() => places(VOICE)).toEqual([[VOCALS, 16, 12]]);
  // Twelve beats last six seconds here, half a second each. Trimming the end leaves the start in
  // the source at 4.
  expect((await clip(VOICE)).audioState).toMatchObject({ sourceStartSeconds: 4, sourceDurationSeconds: 6 });

  const fadeIn = slider("Fade in for Verse 1 take 3");
  // Four beats to the right are two seconds of fade. The comparison allows for 0.05, as the
  // pointer can't hit the number exactly.
  await drag([16 * BEAT + 6, 2 * LANE + 9], [4 * BEAT, 0]);
  await expect.poll(async () => (await clip(VOICE)).audioState?.fadeInSeconds).toBeCloseTo(2, 1);
  const faded = await fadeIn.getAttribute("aria-valuenow");
  await page.evaluate(() => {
    // The real function is kept within the page, since functions can't be handed out of
    // page.evaluate. The later call of mendStore puts it back.
    const { invokeStore } = globalThis;
    probe.mendStore = () => {
      globalThis.invokeStore = invokeStore;
    };
    // Refuses only requests that mention the fade, so that everything else the page stores
    // meanwhile goes on working.
    globalThis.invokeStore = async (channel, ...request) => {
      if (JSON.stringify(request).includes("fadeInSeconds")) throw new Error("The disk is full");
      return invokeStore(channel, ...request);
    };
  });
  await fadeIn.press("End");
  await expect.poll(async () => (await notices()).at(-1)).toBe("The disk is full");
  // The handle must go back to the value that is stored, not stay where the key had moved it.
  await expect.poll(() => fadeIn.getAttribute("aria-valuenow")).toBe(faded);
  await page.evaluate(() => probe.mendStore());
});

test("what a held arrow key does to a recording's edge or fade is one step to undo", async () => {
  const sound = async () => (await clip(VOICE)).audioState!;
  for (const [name, key, field, change] of [
    ["Trim Verse 1 take 3 end", "ArrowLeft", "sourceDurationSeconds", -0.05],
    ["Fade in for Verse 1 take 3", "ArrowRight", "fadeInSeconds", 0.05],
  ] as const) {
    const before = await sound();
    await page.getByLabel(name).focus();
    // Five times down without an up is how a held key repeats. Each press changes 0.01 seconds,
    // which makes the 0.05 that are expected.
    for (let repeat = 0; repeat < 5; repeat++) await page.keyboard.down(key);
    await page.keyboard.up(key);
    await expect.poll(async () => (await sound())[field]).toBeCloseTo(before[field] + change, 6);
    await undo();
    // All fields are compared, so a single undo has to take back the five repeats and whatever
    // else they changed.
    expect(await sound()).toEqual(before);
  }
});

test("a short audio clip is moved by its title, which its fades' handles would cover", async () => {
  const { audioState, startBeat } = await clip(NEXT_VOICE);
  // One beat is 12 pixels wide and three are 36, which leaves little or no room between the
  // handles.
  for (const length of [1, 3]) {
    // Half a second for each beat, so that the length of the sound goes with that of the clip.
    const sound = { ...audioState, sourceDurationSeconds: length / 2 };
    await updateElsewhere(NEXT_VOICE, { audioState: sound, lengthBeats: length });
    await page.getByRole("button", { name: "Set cursor inside Verse 2 take 1" }).click();
    // Three pixels from the clip's left edge, at the height of the title, where a handle for the
    // fade could lie.
    await drag([startBeat * BEAT + 3, 2 * LANE + 10], [4 * BEAT, 0]);
    await expect.poll(() => places(NEXT_VOICE)).toEqual([[VOCALS, startBeat + 4, length]]);
    // The first undo takes back the move, the second one the shortened length, so that each round
    // starts from the same clip.
    await undo();
    await undo();
  }
  await page.getByRole("button", { name: "Set cursor inside Verse 1 take 3" }).click();
});

test("a click on a fade's handle means its clip, as the next Delete does, and fades nothing if the hand trembles", async () => {
  // Another clip is chosen first, or the wait for the active one below would succeed without the
  // click having done anything.
  await page.getByRole("button", { name: "Set cursor inside Verse 2 take 1" }).click();
  const handle = page.getByRole("slider", { name: "Fade in for Verse 1 take 3" });
  const faded = await handle.getAttribute("aria-valuenow");
  const { x, y, width, height } = (await handle.boundingBox())!;
  // Two pixels would be a change of about 0.08 seconds if they counted as a drag.
  await drag([x + width / 2, y + height / 2], [2, 0]);
  await page.locator(`[data-clip-id="${VOICE}"][data-active]`).waitFor();
  expect(await handle.getAttribute("aria-valuenow")).toBe(faded);
});

test("a fade follows the pointer also while the lanes are only stretched", async () => {
  // Scales the whole body, so that pixels on the screen are no longer those of the lanes, though
  // the layout itself hasn't changed.
  const stretch = (scale: string) =>
    page.evaluate((value) => Object.assign(document.body.style, { scale: value, transformOrigin: "0 0" }), scale);
  await stretch("0.5 1");
  await page.getByRole("button", { name: "Set cursor inside Verse 2 take 1" }).click();
  const handle = (await page.getByRole("slider", { name: "Fade in for Verse 1 take 3" }).boundingBox())!;
  // At half the width, 12 pixels on the screen are two beats, or one second: the fade of two
  // seconds becomes one. Without regard to the scale, it would end at 1.5.
  await drag([handle.x + handle.width / 2, handle.y + handle.height / 2], [-BEAT, 0]);
  await stretch("none");
  await expect.poll(async () => (await clip(VOICE)).audioState?.fadeInSeconds).toBeCloseTo(1, 1);
  // Delete and Ctrl+D would take the other clip, if that was still the chosen one.
  await page.locator(`[data-clip-id="${VOICE}"][data-active]`).waitFor();
});

test("a fade isn't set on a clip that was cut during the drag, which is told", async () => {
  const { audioState, lengthBeats } = await clip(VOICE);
  // One second less of sound goes with two beats less of length, so the clip is cut as a real cut
  // would leave it.
  const cut = { ...audioState!, sourceDurationSeconds: audioState!.sourceDurationSeconds - 1 };
  const handle = (await page.getByRole("slider", { name: "Fade in for Verse 1 take 3" }).boundingBox())!;
  await drag([handle.x + handle.width / 2, handle.y + handle.height / 2], [BEAT, 0], () =>
    updateElsewhere(VOICE, { audioState: cut, lengthBeats: lengthBeats - 2 }),
  );
  await expect.poll(async () => (await notices()).at(-1)).toContain("was cut or trimmed meanwhile");
  // Equal to the whole state that was written during the drag, so the fade hasn't been written in
  // part either.
  expect((await clip(VOICE)).audioState).toEqual(cut);
  // One undo takes back the cut, the only change that was stored. The next tests count on the six
  // seconds of sound.
  await undo();
});

test("the editor draws the sound from edge to edge, where its handles and its playhead are", async () => {
  const edges = () =>
    page.locator(".source-detail canvas").evaluate((element) => {
      const { width, height } = element as HTMLCanvasElement;
      const context = (element as HTMLCanvasElement).getContext("2d")!;
      // Reads the first and the last column of pixels. A canvas that nothing was drawn on has only
      // zeros, so any other value means that the drawing gets there.
      return [0, width - 1].map((x) => context.getImageData(x, 0, 1, height).data.some((value) => value > 0));
    });
  await expect.poll(edges).toEqual([true, true]);
});

test("the editor trims the source, and an emptied number changes nothing", async () => {
  const source = async () => (await clip(VOICE)).audioState?.sourceDurationSeconds;
  const end = page.getByRole("slider", { name: "Trim audio source end" });
  const box = (await end.boundingBox())!;
  const handle = [box.x + box.width / 2, box.y + 50] as const;
  const hint = (text: string) => page.getByRole("status").filter({ hasText: text });
  // 600 pixels are more than 12 seconds, far past the end of the source, so the hint has to appear
  // while the handle is held. Escape then drops the change.
  await drag(handle, [600, 0], async () => {
    await hint("End of source").waitFor();
    await page.keyboard.press("Escape");
  });
  expect(await source()).toBe(6);
  const sourceEnd = await end.getAttribute("aria-valuenow");
  // A click by a hand that trembles.
  await drag(handle, [-2, 0], async () => expect(await end.getAttribute("aria-valuenow")).toBe(sourceEnd));
  // 788 pixels show 16 seconds.
  await drag(handle, [-788 / 16, 0]);
  // 788 / 16 is 49.25 pixels for a second, so the source goes from six seconds to five.
  await expect.poll(source).toBeCloseTo(5, 1);

  await page.getByRole("button", { name: "Show audio clip inspector" }).click();
  const duration = page.getByRole("spinbutton", { name: "Duration (s)" });
  const shown = await duration.inputValue();
  const before = await source();
  await duration.fill("");
  await duration.press("Tab");
  // The field shows its former text again, and the source is the same: an empty field isn't read
  // as zero.
  expect([await duration.inputValue(), await source()]).toEqual([shown, before]);
  await duration.fill("99");
  await duration.press("Enter");
  // As long as the file goes on after the clip's start, unless that would cover the next clip.
  await expect
    .poll(async () => (await notices()).at(-1))
    .toBe("Clip overlaps an existing clip on this track. Move that one away, then try again.");
  // A refused number is replaced by the one that holds, so that the field doesn't show a length
  // the clip hasn't got.
  expect(await duration.inputValue()).toBe(shown);
  await duration.fill("");
  // A comma is read as a decimal point. The text is typed key by key, so it also has to survive
  // being unfinished.
  await duration.pressSequentially("2,5");
  await duration.press("Enter");
  await expect.poll(source).toBe(2.5);
  await duration.fill("");
  // A unit may follow the number: 2400 milliseconds are 2.4 seconds.
  await duration.pressSequentially("2400 ms");
  await duration.press("Enter");
  await expect.poll(source).toBeCloseTo(2.4, 6);
  for (const unreadable of ["-1", "1/4"]) {
    await duration.fill(unreadable);
    await duration.press("Enter");
    // The field goes back to the last length that was accepted, written with three decimals.
    expect(await duration.inputValue()).toBe("2.400");
  }
  // Undo, Space and the other keys mean the studio again.
  expect(await duration.evaluate((field) => field === document.activeElement)).toBe(false);
  // In front of the digits that are there, a 1 would make it longer than the source.
  await duration.click({ position: { x: 3, y: 5 } });
  await page.keyboard.type("1");
  // The first key replaces the whole number, so the field reads 1 and not 12.400. Escape then
  // leaves it without storing that.
  expect(await duration.inputValue()).toBe("1");
  await duration.press("Escape");

  // The track isn't empty only because none of its clips is selected.
  await page.evaluate(() => probe.select(null));
  await page.getByText("Select a clip in the arrangement to edit its sound.").waitFor();
  // Looked for only once the other message is there, as a count of zero would also be true before
  // the page has changed.
  expect(await page.getByText("Empty track").count()).toBe(0);
});
