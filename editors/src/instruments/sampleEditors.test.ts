/*
 * Drives the drum and sampler editors in a browser page with clicks, keys and dropped files, then
 * compares the track's stored source, the notices and the reported auditions. The tests share one
 * page and one track and run in order: the second needs the pads that the first has filled.
 * `probe` lives in the page, so it can be used only in code handed to page.evaluate, and values
 * from here have to be passed in as arguments. Edits made through the interface arrive later,
 * which is why most checks on them poll.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import type { EngineProjectSnapshot, TrackRecord } from "@corvane/project-ops";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { beginSoundChoice } from "../media/index.ts";
import type * as room from "./index.ts";
import { fadingTone, type InstrumentsPage, openInstrumentsPage } from "./testing/openInstrumentsPage.ts";

interface Probe {
  readonly room: typeof room;
  readonly notices: string[];
  readonly auditions: unknown[][];
  readonly released: object[];
  readonly beginSoundChoice: typeof beginSoundChoice;
  drop(paths: string[], testId: string): boolean;
  automate(binding: Partial<room.InstrumentParameterAutomation>): void;
  undo(): Promise<unknown>;
  track(): TrackRecord;
  open(snapshot: EngineProjectSnapshot): Promise<void>;
}
/**
 * Exists for the type checker alone; the functions that mention it are run in the page, where the
 * object is found.
 */
declare const probe: Probe;

/**
 * Five files are enough to run past the last pad when they are dropped on 125. The comma in the
 * first name shows that a label loses its extension and nothing else.
 */
const FILES = ["Rim, attic.wav", "Two.wav", "Three.wav", "Four.wav", "Five.wav"];
let studio: InstrumentsPage;
let page: Page;
beforeAll(async () => {
  studio = await openInstrumentsPage();
  page = studio.page;
  // A drop hands over paths, so the files have to be on disk before a test starts.
  for (const name of FILES) writeFileSync(join(studio.folder, name), fadingTone(0.1));
  const kit = {
    presetId: "ElectronicDrumsKit:default",
    instrumentId: "ElectronicDrumsKit",
    deviceKind: "drums",
  } as const;
  await page.evaluate((snapshot) => probe.open(snapshot), testProject(testId(9), [testTrack(1, kit)], []));
});
// If opening the page failed, `studio` was never set, and the optional call keeps this from adding
// a second error.
afterAll(() => studio?.close());

/**
 * Paths are joined on this side, since the page has no node modules. page.evaluate takes a single
 * argument, hence the tuple.
 */
const drop = (names: readonly string[], target: string) =>
  page.evaluate(([paths, testid]) => probe.drop(paths, testid), [
    names.map((name) => join(studio.folder, name)),
    target,
  ] as const satisfies readonly [string[], string]);
const source = () => page.evaluate(() => probe.track().instrumentSource);
const pad = (note: number) => page.getByTestId(`drum-pad-${note}`);
/**
 * Writes straight to the track without going through a control, to set up the state that a test
 * starts from.
 */
const change = (edit: Parameters<typeof room.persistDeviceEdit>[1]) =>
  page.evaluate((given) => probe.room.persistDeviceEdit(probe.track().id, given as object), edit as object);

/** From the file browser. */
const load = (name: string, device: "drums" | "sampler" = "drums") =>
  page.evaluate(
    ([droppedPath, trackId, kind]) =>
      probe.room.INSTRUMENT_SAMPLE_TARGETS[kind]!(trackId, [
        { source: { kind: "dropped", droppedPath }, kind: "audio", name: droppedPath },
      ]),
    [join(studio.folder, name), testId(1), device] as const,
  );

it("puts dropped samples on a kit's pads, and gives the kit's back", async () => {
  // Scrolls to the top of the note range. From pad 125 only 125, 126 and 127 are left, so three of
  // the five files find a place and two are reported as skipped.
  await page.getByTestId("drum-pad-overview-row-124").click();
  expect(await page.getByTestId("drum-pad-grid").getAttribute("data-window-start")).toBe("112");
  await drop(FILES, "drum-pad-125");
  await expect.poll(async () => Object.keys((await source())?.drumPads ?? {})).toEqual(["125", "126", "127"]);
  await page.getByTestId("drum-pad-selection").getByText("Rim, attic").waitFor();
  expect(await page.evaluate(() => probe.notices)).toEqual([
    "2 files were skipped. Pads take audio files, up to note 127.",
  ]);

  // Pad 125 held "Rim, attic" and 126 held "Two". The second file lands on 126, so the last notice
  // names "Two" as replaced.
  await drop(["Two.wav", "Three.wav"], "drum-pad-125");
  const { name } = await page.evaluate(() => probe.track());
  await expect
    .poll(() => page.evaluate(() => probe.notices.at(-1)))
    .toBe(`“Two” was replaced in the instrument of “${name}”. Undo brings it back.`);

  await page.getByTestId("drum-pad-overview-row-40").click();
  await drop(["Two.wav"], "drum-pad-38");
  await expect.poll(() => pad(38).getAttribute("data-pad-source")).toBe("user");
  // Moves tone away from its preset value, so that the 0.5 expected below can only come from the
  // reset. The user's sample on pad 38 has to survive that reset.
  await change({ instrumentSource: { tone: 0.9 } });
  await page.getByRole("button", { name: "Reset Drums preset" }).click();
  await page.getByRole("button", { name: "Reset", exact: true }).click();
  await expect.poll(async () => (await source())?.tone).toBe(0.5);
  expect(await pad(38).innerText()).toContain("Two");

  // Resetting the pad itself does remove the sample and brings back the kit's "Snare". The click
  // also sounds the pad, and the exact list of auditions shows that the drops before it made no
  // sound.
  await pad(38).click();
  await page.getByRole("button", { name: "Pad menu" }).click();
  await page.getByRole("menuitem", { name: "Reset pad" }).click();
  await expect.poll(() => pad(38).innerText()).toContain("Snare");
  await expect
    .poll(() => page.evaluate(() => probe.auditions))
    .toEqual([
      ["on", testId(1), 38],
      ["off", testId(1), 38],
    ]);

  // Both drops happen in one turn of the page, so the second meets the first while its file is
  // still being added. Pad 44 gets the sample, and the drop on 45 is answered with a notice.
  await page.evaluate(
    (path) => ["drum-pad-44", "drum-pad-45"].map((target) => probe.drop([path], target)),
    join(studio.folder, "Two.wav"),
  );
  await expect.poll(() => pad(44).getAttribute("data-pad-source")).toBe("user");
  expect(await page.evaluate(() => probe.notices.at(-1))).toBe(
    "Another sample is still being added. Drop this one again when it is there.",
  );

  // The window began at 38 or lower, as pad 38 could be clicked. Moving the focus to 52 takes the
  // window along, and it now starts at 40.
  await pad(51).focus();
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute("data-midi"))).toBe("52");
  expect(await page.getByTestId("drum-pad-grid").getAttribute("data-window-start")).toBe("40");

  // With no pad selected, loading has to find a free pad in view. From 36 on that is pad 50, and
  // it is the last one, as the refusal at the end of this test shows.
  await page.evaluate((trackId) => {
    const { scrollDrumPadGrid, selectDrumPad } = probe.room.drumPadGridStore.getState();
    selectDrumPad(trackId, null);
    scrollDrumPadGrid(trackId, 36);
  }, testId(1));
  expect(await load("Two.wav")).toEqual({ status: "loaded", warnings: [] });
  // No polling is needed here: the promise of `load` has already reported "loaded", whereas a drop
  // returns before its file has arrived.
  expect(await pad(50).getAttribute("data-pad-source")).toBe("user");
  // A selected pad is replaced whether it holds a sample of the user's, as 50 does, or a sound of
  // the kit's, as 38 does. The warning names what was there.
  for (const [note, former] of [
    [50, "Two"],
    [38, "Snare"],
  ] as const) {
    await page.evaluate(
      ([trackId, selected]) => probe.room.drumPadGridStore.getState().selectDrumPad(trackId, selected),
      [testId(1), note] as const,
    );
    const warnings = [`“${former}” was replaced in the instrument of “${name}”. Undo brings it back.`];
    expect(await load("Three.wav")).toEqual({ status: "loaded", warnings });
  }
  // Without a selection and without a free pad in view, loading fails instead of choosing a pad to
  // overwrite.
  await page.evaluate((trackId) => probe.room.drumPadGridStore.getState().selectDrumPad(trackId, null), testId(1));
  expect(await load("Two.wav")).toEqual({
    status: "failed",
    message: "Every pad in view holds a sample. Select a pad to replace it.",
  });
});

/**
 * Replaces the track's sound with a synth preset through the picker and waits for the notice about
 * the lost samples. Callers check the stored source, undo the change and press Escape themselves.
 */
async function expectGoneWithSound(samples: string) {
  await page.getByRole("region", { name: "Track" }).getByRole("button").click();
  await page.getByRole("tab", { name: "Synth" }).click();
  await page.getByRole("option", { name: "Sub Bass" }).click();
  await expect
    .poll(() => page.evaluate(() => probe.notices.at(-1)))
    .toBe(`With the former sound went ${samples}. Undo brings it back.`);
}

it("says that the user's samples go with their kit, and how they come back", async () => {
  const ownPads = async () => Object.keys((await source())?.drumPads ?? {}).length;
  // Read from the track instead of being written down here: the first test leaves samples on 38,
  // 44, 50 and 125 to 127, so six. It has to be more than one, because the notice for a single
  // sample is worded without a number.
  const count = await ownPads();
  expect(count).toBeGreaterThan(1);
  await expectGoneWithSound(`your ${count} samples`);
  expect(await ownPads()).toBe(0);
  // One undo has to bring back all the pads together with the kit.
  await page.evaluate(() => probe.undo());
  await expect.poll(ownPads).toBe(count);
  await page.keyboard.press("Escape");
});

it("plays a file of the user's in place of an instrument, unless something newer was chosen", async () => {
  await change({ presetId: "GrandPiano:default", deviceKind: "sampler" });
  // Waits until the card shows the new instrument, as the card is the target of the drops that
  // follow.
  await page.getByTestId("sampler-source-card").getByText("Piano · 1 sample").waitFor();
  await page.evaluate(
    (path) => {
      // Emptied first, so that the count below belongs to this drop alone. A newer choice begins
      // and settles in the same turn, while the file is still on its way, and so the file must not
      // be loaded.
      probe.released.length = 0;
      probe.drop([path], "sampler-source-card");
      probe.beginSoundChoice(probe.track().id).settle();
    },
    join(studio.folder, "Two.wav"),
  );
  // The release marks the end of the overtaken drop. Checking for an absent sample any earlier
  // would prove nothing, since it could still arrive.
  await expect.poll(() => page.evaluate(() => probe.released.length)).toBe(1);
  expect((await source())?.samplerSample).toBeUndefined();
  // An undo that is pressed while the file is brought means this, and not the instrument that was chosen before.
  await page.evaluate(
    (path) => {
      probe.drop([path], "sampler-source-card");
      return probe.undo();
    },
    join(studio.folder, "Two.wav"),
  );
  expect(await page.evaluate(() => probe.track().presetId)).toBe("GrandPiano:default");
  const { name } = await page.evaluate(() => probe.track());
  // The first load replaces the piano, the second the sample that the first one put there, so the
  // warnings name "Grand Piano" and then "Two".
  for (const former of ["Grand Piano", "Two"]) {
    const warnings = [`“${former}” was replaced in the instrument of “${name}”. Undo brings it back.`];
    expect(await load("Two.wav", "sampler")).toEqual({ status: "loaded", warnings });
  }

  // Of four files the sampler takes the first, and the other three are counted in the notice.
  await drop(FILES.slice(0, 4), "sampler-source-card");
  await expect.poll(async () => (await source())?.samplerSample?.label).toBe("Rim, attic");
  expect(await page.evaluate(() => probe.notices.at(-1))).toBe(
    "The sampler holds one sample, so 3 other files were skipped.",
  );
  await page.getByTestId("sampler-root-note-value").focus();
  await page.keyboard.press("ArrowUp");
  await expect.poll(async () => (await source())?.samplerSample?.rootMidiNote).toBe(61);
  // Enter opens the field and a second Enter takes the text. A note may be typed by name, where
  // "c2" is 36, or as a number. Ending on 61 matters, because the checks after the reset and the
  // undo look for it.
  for (const [typed, note] of [
    ["c2", 36],
    ["61", 61],
  ] as const) {
    await page.keyboard.press("Enter");
    await page.keyboard.type(typed);
    await page.keyboard.press("Enter");
    await expect.poll(async () => (await source())?.samplerSample?.rootMidiNote).toBe(note);
  }
  await page.getByRole("spinbutton", { name: "Instrument source Level" }).focus();
  await page.keyboard.press("Shift+ArrowUp");
  await expect.poll(async () => (await source())?.levelDb).toBe(1);
  // The reset puts the level back from 1 to 0 but leaves the root note, which belongs to the
  // user's sample.
  await page.getByRole("button", { name: "Reset Sampler preset" }).click();
  await page.getByRole("button", { name: "Reset", exact: true }).click();
  await expect.poll(async () => (await source())?.levelDb).toBe(0);
  expect((await source())?.samplerSample?.rootMidiNote).toBe(61);

  await expectGoneWithSound("your sample");
  expect((await source())?.samplerSample).toBeUndefined();
  await page.evaluate("probe.undo()");
  await expect.poll(async () => (await source())?.samplerSample?.rootMidiNote).toBe(61);
  await page.keyboard.press("Escape");
});

it("shows a value to type in as it was typed", async () => {
  await change({ presetId: "GrandPiano:default", deviceKind: "sampler" });
  await page.getByRole("spinbutton", { name: "Instrument source Tone" }).focus();
  // Types 57, accepts it and opens the field again. Were it kept as the fraction 0.57, multiplying
  // by 100 would give 56.99999999999999 in floating point, so this number reveals a field that
  // doesn't round.
  for (const key of ["Enter", "5", "7", "Enter", "Enter"]) await page.keyboard.press(key);
  expect(await page.getByLabel("Set Instrument source Tone").inputValue()).toBe("57");
});

it("leaves a knob to its automation", async () => {
  await change({ presetId: "GrandPiano:default", deviceKind: "sampler", instrumentSource: { attack: 0.4 } });
  const knob = page.getByRole("spinbutton", { name: "Instrument source Attack" });
  // Clears the list, applies the binding and turns the knob one step up, then returns what was
  // reported during that step.
  const press = async (binding: Parameters<Probe["automate"]>[0]) => {
    await page.evaluate((given) => {
      probe.auditions.length = 0;
      probe.automate(given);
    }, binding);
    await knob.focus();
    await page.keyboard.press("ArrowUp");
    return page.evaluate(() => probe.auditions);
  };
  // The step starts from the automation's 0.25 and not from the stored 0.4, so it reports 0.3 as a
  // whole gesture. The track's own value stays at 0.4.
  expect(await press({ readback: true, displayValue: 0.25, allowRecordingGesture: true })).toEqual([
    ["start", 0.25],
    ["move", 0.3],
    ["end", 0.3],
  ]);
  expect(await knob.getAttribute("aria-valuetext")).toBe("4.5 ms");
  expect((await source())?.attack).toBe(0.4);
  // Without a readback the step starts from the stored 0.4. The punch reports 0.45, and this time
  // the value is written to the track as well.
  expect(await press({ punchOutOnGesture: true })).toEqual([["punch", 0.45]]);
  await expect.poll(async () => (await source())?.attack).toBe(0.45);
  // A blocked knob says that it is disabled, and its title tells the user what to press.
  await page.evaluate(() => probe.automate({ blockManualMove: true }));
  await expect.poll(() => knob.getAttribute("aria-disabled")).toBe("true");
  expect(await knob.getAttribute("title")).toContain("press “Write”");
});
