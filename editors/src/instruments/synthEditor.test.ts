/*
 * Operates the instrument editors in a browser page and checks the outcome in the stored patch as
 * well as on screen. A probe object inside the page gives access to the track, the engine and the
 * recorded calls. The page and its single track are opened once and shared, so each test starts
 * from what the one before has left, and their order matters. Most knobs are checked by comparing
 * the whole patch before and after a key press, which also catches a knob that changes a second
 * field.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import type { EngineProjectSnapshot, TrackRecord } from "@corvane/project-ops";
import type { SynthPatch } from "@corvane/sound-catalog";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type * as room from "./index.ts";
import { fadingTone, type InstrumentsPage, openInstrumentsPage } from "./testing/openInstrumentsPage.ts";

/**
 * Lives in the page, so it can be reached only from functions that are handed to page.evaluate.
 */
interface Probe {
  readonly room: typeof room;
  readonly notices: string[];
  /**
   * One entry for each recorded call, with its name in the first place.
   */
  readonly auditions: unknown[][];
  /**
   * The tests write synthModulation to feed the display, and read commands to see what was sent to
   * the engine.
   */
  readonly engine: { synthModulation?: object; readonly commands: object[] };
  readonly transport: { getState(): { setPlaybackInstrumentDownloadWait(items: object[] | null): void } };
  startEngine(): Promise<unknown>;
  drop(paths: string[], testId: string): boolean;
  automate(binding: Partial<room.InstrumentParameterAutomation> | undefined): void;
  track(): TrackRecord;
  undo(): Promise<unknown>;
  open(snapshot: EngineProjectSnapshot): Promise<void>;
}
/**
 * It has to be var, since let or const would not give globalThis a typed property.
 */
declare global {
  var decodedFiles: number;
}
/**
 * Known to the type checker alone. The functions that use it run in the page, not in the test
 * process.
 */
declare const probe: Probe;

let studio: InstrumentsPage;
let page: Page;
const BASS = "ravo.synth.factory.bass.01";
beforeAll(async () => {
  studio = await openInstrumentsPage();
  page = studio.page;
  const track = testTrack(1, { presetId: BASS, instrumentId: BASS, deviceKind: "synth" });
  // The project is passed as an argument, because a function sent to the page cannot see the
  // variables around it here.
  await page.evaluate((snapshot) => probe.open(snapshot), testProject(testId(9), [track], []));
  await page.evaluate((presetId) => probe.room.persistDeviceEdit(probe.track().id, { presetId }), BASS);
});
// If opening the page has failed, studio is unset, and the optional call keeps a second error from
// covering the first.
afterAll(() => studio?.close());

const patch = () => page.evaluate(() => probe.track().instrumentSource?.synthPatch as SynthPatch);
/**
 * Follows a dotted path: "filter.q" reads filter and then q. A step that does not exist gives
 * undefined instead of throwing, so a poll can wait for a field that is still to come.
 */
const valueAt = (record: unknown, path: string) =>
  path.split(".").reduce((value, key) => (value as Record<string, unknown> | undefined)?.[key], record);
const at = async (path: string) => valueAt(await patch(), path);
/**
 * Within a named list a part of the tab's name is enough. Without a list the whole page is
 * searched, and the name must match exactly.
 */
const tab = (name: string, list?: string) =>
  (list ? page.getByRole("tablist", { name: list }) : page).getByRole("tab", { name, exact: !list }).click();
const choose = async (list: string, option: string) => {
  await page.getByRole("button", { name: list }).click();
  await page.getByRole("option", { name: option, exact: true }).click();
};

/** Moves a number by one step, and tells which of the patch's numbers that has changed. */
async function turn(bar: string, label: string) {
  const before = numbersOf(await patch());
  const knob = page.getByTestId(bar).getByRole("spinbutton", { name: label, exact: true });
  await knob.focus();
  // At its maximum a knob cannot go up, and the wait for a change would run out, so it is turned
  // down instead.
  const isAtTop = (await knob.getAttribute("aria-valuenow")) === (await knob.getAttribute("aria-valuemax"));
  await page.keyboard.press(isAtTop ? "ArrowDown" : "ArrowUp");
  // Filled by the last round of the poll. The patch may change some time after the key press, so a
  // single read could come too early.
  let changed: string[] = [];
  await expect
    .poll(
      async () => {
        const after = numbersOf(await patch());
        // Takes the paths of both sides, so a field that appears or vanishes counts as changed. A
        // startMs that was absent and is now 1 is found this way.
        changed = [...new Set([...before.keys(), ...after.keys()])].filter((key) => before.get(key) !== after.get(key));
        return changed.length;
      },
      { message: `${bar} ${label}` },
    )
    .toBeGreaterThan(0);
  return changed;
}
/**
 * Flattens nested objects into dotted paths, so { unison: { voices: 2 } } gives "unison.voices"
 * with 2. Strings, booleans and null are kept as values too, array items get their index as key,
 * and an empty object leaves no entry.
 */
function numbersOf(record: object, path = ""): Map<string, unknown> {
  return new Map(
    Object.entries(record).flatMap(([key, value]) =>
      value && typeof value === "object"
        ? [...numbersOf(value, `${path}${key}.`)]
        : [[`${path}${key}`, value] as const],
    ),
  );
}
/**
 * Turns the knobs one after another, since each comparison needs a patch that nothing else is
 * changing. The list must hold exactly the one path, so a side effect on another field fails the
 * test.
 */
async function expectKnobs(bar: string, fields: Record<string, string>) {
  for (const [label, path] of Object.entries(fields)) {
    expect(await turn(bar, label), `${bar} ${label}`).toEqual([path]);
  }
}

it("turns each setting of the voice, and nothing else", async () => {
  for (const key of ["oscA", "oscB"]) {
    // The last letter of the key is the name of the tab: "oscA" gives "A".
    await tab(key.at(-1)!, "Oscillator A or B");
    const isOn = await at(`${key}.enabled`);
    // The controls of an oscillator that is off are disabled, so it is switched on before they are
    // turned. Its level must then be above 0, because switching on raises a silent oscillator to
    // 0.5.
    if (!isOn) {
      await page.getByRole("switch", { name: "Enable oscillator" }).click();
      await expect.poll(() => at(`${key}.enabled`)).toBe(true);
      expect(await at(`${key}.level`)).toBeGreaterThan(0);
    }
    await expectKnobs("synth-osc-pitch-bar", {
      Oct: `${key}.octave`,
      Sem: `${key}.coarseSemitones`,
      Fine: `${key}.fineCents`,
    });
    await expectKnobs("synth-osc-unison-bar", {
      Unison: `${key}.unison.voices`,
      Detune: `${key}.unison.detuneCents`,
      Spread: `${key}.unison.spread`,
    });
    await expectKnobs("synth-osc-mix-bar", { [`OSC ${key.at(-1)} level`]: `${key}.level` });
  }
  await page.getByRole("switch", { name: "Noise enable" }).click();
  await expectKnobs("synth-osc-mix-bar", { "Sub level": "sub.level", "Noise level": "noise.level" });
  await expectKnobs("synth-filter-bar", { Cutoff: "filter.cutoffHz", Resonance: "filter.q" });
  await expectKnobs("synth-amp-adsr-bar", {
    A: "amp.envelope.attackMs",
    D: "amp.envelope.decayMs",
    S: "amp.envelope.sustain",
    R: "amp.envelope.releaseMs",
  });
  // The attack is set apart, so that the other three values can be compared unchanged after its
  // slider has moved.
  const { attackMs, ...others } = (await patch()).amp.envelope;
  await page.getByRole("slider", { name: "Attack time" }).focus();
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => at("amp.envelope.attackMs")).toBeGreaterThan(attackMs);
  expect((await patch()).amp.envelope).toMatchObject(others);
  // The filter is switched off first to show that picking a type also switches it on again.
  await page.getByRole("button", { name: "Switch Filter on or off" }).click();
  await expect.poll(() => at("filter.enabled")).toBe(false);
  await tab("BP", "Filter type");
  await expect.poll(async () => (await patch()).filter).toMatchObject({ enabled: true, mode: "bandpass" });
});

it("gives an oscillator a sample, and remembers what it played before", async () => {
  await tab("A", "Oscillator A or B");
  // Kept to compare with when the oscillator returns to synth mode further down.
  const position = await at("oscA.source.waveformPosition");
  // Counts decoded files by wrapping the browser's own method, which still does the work with its
  // original receiver. This has to be in place before the mode changes, or the first decode would
  // be missed.
  await page.evaluate(() => {
    const { prototype } = BaseAudioContext;
    const decode = prototype.decodeAudioData;
    globalThis.decodedFiles = 0;
    prototype.decodeAudioData = function (...file) {
      globalThis.decodedFiles += 1;
      return decode.apply(this, file);
    };
  });
  await tab("Sample", "Oscillator source mode");
  const bar = "synth-sample-source-rows";
  // End is not in this list. Without a stored end it stands at 5000, and one step down to 4990
  // still counts as full, so turn would wait for a change that never comes.
  await expectKnobs(bar, {
    Root: "oscA.source.rootMidiNote",
    Start: "oscA.source.startMs",
    In: "oscA.source.fadeInMs",
    Out: "oscA.source.fadeOutMs",
  });
  await page.getByTestId(bar).getByRole("button", { name: "Track" }).click();
  await expect.poll(() => at("oscA.source.pitchTracking")).toBe(false);
  const end = page.getByTestId(bar).getByRole("spinbutton", { name: "End" });
  await end.focus();
  // With Shift the knob moves by its coarse step: 5000 - 100 = 4900, which is low enough to be
  // stored.
  await page.keyboard.press("Shift+ArrowDown");
  await expect.poll(() => at("oscA.source.endMs")).toBe(4900);
  // Back at 4900 + 100 = 5000 the end is dropped from the patch.
  await page.keyboard.press("Shift+ArrowUp");
  await expect.poll(() => end.getAttribute("aria-valuetext")).toBe("Full");
  // Looks at the keys, so the field has to be gone and not merely hold another value.
  await expect.poll(async () => Object.keys((await patch()).oscA.source)).not.toContain("endMs");
  // The picture follows each step, of a file that may be long.
  expect(await page.evaluate(() => globalThis.decodedFiles)).toBe(1);

  // The Start knob was turned above. Its value has to outlast both a change of sample and a trip
  // to synth mode and back.
  const { startMs } = (await patch()).oscA.source as { startMs?: number };
  await choose("Sample source", await secondSample());
  await expect.poll(() => at("oscA.source.startMs")).toBe(startMs);
  await tab("Synth", "Oscillator source mode");
  await expect.poll(() => at("oscA.source.waveformPosition")).toBe(position);
  await tab("Sample", "Oscillator source mode");
  await expect.poll(() => at("oscA.source.startMs")).toBe(startMs);

  // An oscillator takes one file, so of three the first is used and 3 - 1 = 2 are reported as
  // skipped.
  const names = ["One.wav", "Two.wav", "Three.wav"].map((name) => join(studio.folder, name));
  for (const name of names) writeFileSync(name, fadingTone(0.1));
  await page.evaluate((paths) => probe.drop(paths, "synth-sample-well-oscA"), names);
  await expect.poll(() => at("oscA.source.sampleRef.displayName")).toBe("One");
  // Compares the whole list, so a notice from any earlier step would fail here as well.
  expect(await page.evaluate(() => probe.notices)).toEqual([
    "An oscillator holds one sample, so 2 other files were skipped.",
  ]);
});
/**
 * Reads the second name from the open list, so the test depends on no particular sample. Escape
 * closes the list again, because choose opens it by a click of its own. Being defined after its
 * use does no harm, as the tests run once the module has loaded.
 */
const secondSample = async () => {
  await page.getByRole("button", { name: "Sample source" }).click();
  const name = await page.getByRole("option").nth(1).innerText();
  await page.keyboard.press("Escape");
  return name;
};

it("turns each setting of the modulation, and routes it", async () => {
  await tab("Modulation");
  const matrix = page.getByRole("grid", { name: "Modulation matrix" });
  // A function and not a value, because the last row changes with the knob that was used.
  const lastRow = () => matrix.getByRole("rowheader").last().innerText();
  for (const number of ["1", "2"]) {
    await tab(number, "LFO source editor");
    await choose(`LFO ${number} waveform`, "Tri");
    // The LFO was not switched on by hand: choosing a waveform must do that.
    await expect.poll(async () => (await patch())[`lfo${number}` as "lfo1"].enabled).toBe(true);
    await expectKnobs("synth-lfo-bar", {
      Phase: `lfo${number}.phaseDeg`,
      Rate: `lfo${number}.rateHz`,
      Fade: `lfo${number}.fadeInMs`,
    });
    expect(await lastRow()).toBe(`LFO${number} Fade`);
  }
  for (const number of ["2", "3"]) {
    await tab(number, "Envelope source editor");
    await expectKnobs("synth-mod-envelope-adsr-bar", {
      A: `env${number}.envelope.attackMs`,
      D: `env${number}.envelope.decayMs`,
      S: `env${number}.envelope.sustain`,
      R: `env${number}.envelope.releaseMs`,
    });
  }

  // The envelope tabs were used in between, yet the LFO bar must still show the second LFO.
  await expectKnobs("synth-lfo-bar", { Fade: "lfo2.fadeInMs" });
  // Gives pairs of source and depth for one target, and an empty list when the patch has no matrix
  // at all.
  const routesTo = async (target: string) =>
    ((await patch()).modMatrix ?? [])
      .filter((route) => route.target === target)
      .map(({ source, depth }) => [source, depth]);
  const cell = matrix.getByRole("gridcell", { name: /^Mod Wheel to LFO 2 Fade In/ });
  await cell.focus();
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  // Each press adds 0.1, so two presses give a depth of 0.2.
  await expect.poll(() => routesTo("lfo2Fade")).toEqual([["modWheel", 0.2]]);
  await page.keyboard.press("Delete");
  // Delete has to remove the route, not leave it with a depth of 0.
  await expect.poll(() => routesTo("lfo2Fade")).toEqual([]);

  await tab("1", "LFO source editor");
  await matrix.getByRole("gridcell", { name: /^Velocity to Pan/ }).focus();
  await page.keyboard.press("ArrowDown");
  await page.getByTestId("synth-lfo-bar").getByRole("spinbutton", { name: "Rate" }).focus();
  await page.keyboard.press("ArrowUp");
  // Fade was the last knob turned before and named the last row. Turning Rate must put its own row
  // there, which the next step needs.
  await expect.poll(lastRow).toBe("LFO1 Rate");
  await matrix.getByRole("gridcell", { name: /^Velocity to LFO 1 Rate/ }).focus();
  await page.keyboard.press("ArrowUp");
  await expect.poll(() => routesTo("lfo1Rate")).toEqual([["velocity", 0.1]]);
  await tab("Sync", "LFO 1 rate mode");
  await page.getByRole("button", { name: "Switch LFO 1 on or off" }).click();
  // One button does two things here, so the check below looks for both the enabled state and the
  // free rate.
  await page
    .getByRole("button", { name: "LFO 1 is off and LFO 1 is tempo-synced. Switch on and Switch to free rate" })
    .click();
  await expect.poll(async () => (await patch()).lfo1).toMatchObject({ enabled: true, rateMode: "free" });
});

it("shows what the engine does, and leaves the cutoff to its automation", async () => {
  await page.evaluate(() => probe.startEngine());
  await tab("Voice");
  const panel = page.getByTestId("synth-device-panel");
  // Expects exactly one command, so a focus that is sent twice would fail.
  await expect
    .poll(() => page.evaluate(() => probe.engine.commands))
    .toEqual([{ type: "set_diagnostics_focus", trackId: 7 }]);
  // The engine runs, but no modulation data has come in yet, so the panel must not claim to be
  // live.
  expect(await panel.getAttribute("data-mod-live")).toBe("false");
  // Puts made-up readings on the engine, for the same track id as the focus command. The cutoff of
  // 1234 is then looked for on the filter pad.
  await page.evaluate(() => {
    const idle = { stage: "attack", progress: 0.5, level: 0.5 };
    probe.engine.synthModulation = {
      trackId: 7,
      filterEnabled: true,
      sources: { lfo1: 0.5 },
      lfoPhases: [0.1, 0.2],
      envelopes: { amp: idle, env2: idle, env3: idle },
      destinations: { filterCutoffHz: 1234, filterQ: 2 },
      targetAmounts: { filterCutoff: 0.4 },
    };
  });
  const pad = page.getByTestId("synth-filter-xy");
  await expect.poll(() => pad.getAttribute("data-live-cutoff-hz")).toBe("1234");
  await tab("Modulation");
  await page.getByTestId("synth-lfo-live").waitFor();
  await tab("Voice");

  // Drags across the filter pad under the given automation binding and returns the names of the
  // calls this caused. The array is emptied in place, so the page goes on recording into the same
  // one.
  const drag = async (binding: Partial<room.InstrumentParameterAutomation> | undefined) => {
    await page.evaluate((given) => {
      probe.auditions.length = 0;
      probe.automate(given);
    }, binding);
    const box = (await pad.boundingBox())!;
    // Starts one pixel inside the lower left corner and ends 20 pixels above the top edge, so the
    // drag runs past the pad and both values reach their maximum.
    await page.mouse.move(box.x + 1, box.y + box.height - 1);
    await page.mouse.down();
    await page.mouse.move(box.x + box.width, box.y - 20, { steps: 2 });
    await page.mouse.up();
    return page.evaluate(() => probe.auditions.map(([name]) => name));
  };
  const before = await at("filter.cutoffHz");
  // While a gesture may be recorded, the cutoff goes out as calls and its stored value stays. The
  // resonance is not bound to the automation, so the same drag writes it to the patch as 12.
  expect(await drag({ allowRecordingGesture: true })).toEqual(["start", "move", "move", "move", "end"]);
  await expect.poll(() => at("filter.q")).toBe(12);
  expect(await at("filter.cutoffHz")).toBe(before);
  await page.evaluate(() => probe.auditions.splice(0));
  await pad.press("ArrowLeft");
  // A single key press has to form a complete gesture, with a start and an end around its move.
  expect(await page.evaluate(() => probe.auditions.map(([name]) => name))).toEqual(["start", "move", "end"]);
  // A blocked control makes no calls at all.
  expect(await drag({ blockManualMove: true })).toEqual([]);
  // An empty binding neither records nor blocks, so the drag makes no calls and writes the cutoff
  // to the patch.
  expect(await drag({})).toEqual([]);
  await expect.poll(() => at("filter.cutoffHz")).toBe(18_000);
  // One undo has to bring back the cutoff from before the drag, although the pointer moved in
  // several steps.
  await page.evaluate(() => probe.undo());
  await expect.poll(() => at("filter.cutoffHz")).toBe(before);
});

it("offers to download what the project lacks, and tells when playback waits for it", async () => {
  const toast = page.getByTestId("studio-missing-instruments-toast");
  expect(await toast.count()).toBe(0);
  // Turns the only track from a synth into a sampler, so any test placed after this one would
  // begin with that.
  const edit = { presetId: "GrandPiano:default", deviceKind: "sampler" } as const;
  await page.evaluate((given) => probe.room.persistDeviceEdit(probe.track().id, given), edit);
  await toast.getByText("Grand Piano is missing, so its track will be silent during playback.").waitFor();

  // A list opens the wait for downloads, and null ends it.
  const waitFor = (items: object[] | null) =>
    page.evaluate((given) => probe.transport.getState().setPlaybackInstrumentDownloadWait(given), items);
  await waitFor([{ instrumentId: "GrandPiano", displayName: "Grand Piano" }]);
  const dialog = page.getByRole("dialog", { name: "Downloading instruments" });
  await dialog.getByText("Playback will start when Grand Piano finishes downloading.").waitFor();
  await page.keyboard.press("Escape");
  // Escape must leave the dialog open, and the toast must stay away while the dialog is shown.
  expect([await dialog.count(), await toast.count()]).toEqual([1, 0]);
  // Sixty entries make the list long enough to test that the Cancel button is not pushed out of
  // view.
  await waitFor(
    Array.from({ length: 60 }, (_, index) => ({ instrumentId: `${index}`, displayName: `Sound ${index}` })),
  );
  const cancel = dialog.getByRole("button", { name: "Cancel" });
  // Asks the browser what lies at the middle of the button. Outside the viewport that is null,
  // which contains answers with false, and a covering element gives false too.
  const isInView = (button: Element) => {
    const { left, top, width, height } = button.getBoundingClientRect();
    return button.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  };
  expect(await cancel.evaluate(isInView)).toBe(true);
  await cancel.click();
  // Earlier calls are still in the list, so only the last one is compared.
  expect((await page.evaluate(() => probe.auditions)).at(-1)).toEqual(["toggle"]);
  await waitFor(null);

  // Putting the toast off counts for Grand Piano. The next edit picks another instrument, for
  // which it has to show up again.
  await toast.getByRole("button", { name: "Not now" }).click();
  expect(await toast.count()).toBe(0);
  await page.evaluate((given) => probe.room.persistDeviceEdit(probe.track().id, given), {
    ...edit,
    presetId: "Kora:default",
  });
  // Cuts off the requests for instruments so that the download fails. The route is removed
  // afterwards, or the second attempt would fail as well.
  await page.route("**/instruments/**", (route) => route.abort());
  await toast.getByTestId("studio-missing-instruments-download").click();
  const failure = toast.getByText("The download has failed.");
  await failure.waitFor();
  await page.unroute("**/instruments/**");
  // That says nothing of another instrument.
  const choose = (presetId: string) =>
    page.evaluate((given) => probe.room.persistDeviceEdit(probe.track().id, given), { ...edit, presetId });
  await choose("Harp:default");
  await toast.getByText("Harp is missing").waitFor();
  expect(await failure.count()).toBe(0);
  // Back at the instrument whose download failed, a new attempt must be possible, and its success
  // must take the toast away.
  await choose("Kora:default");
  await toast.getByText("Kora is missing").waitFor();
  await toast.getByTestId("studio-missing-instruments-download").click();
  await expect.poll(() => toast.count()).toBe(0);
  await page.getByTestId("sampler-source-card").getByText("Kora").first().waitFor();
});
