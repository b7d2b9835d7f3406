// The device view over a real project, worked by hand in the real browser.
import { testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import type { TrackEffects } from "@corvane/sound-catalog";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openRackPages, type RackPages, type RackProbe } from "./testing/openRackPage.ts";

/**
 * Exists in the browser page, not in the test's own process, so it can be used just inside
 * functions that are passed to evaluate.
 */
declare const probe: RackProbe;

let pages: RackPages;
beforeAll(async () => {
  pages = await openRackPages();
});
// The question mark covers a start that failed: this still runs then, with nothing to close.
afterAll(() => pages?.close());

/**
 * The id of the track that testTrack(1) makes, as used by the helper below.
 */
const TRACK = testId(1);
const enabled = true;
/** Nothing stands at the lower end of its range. */
const EFFECTS = {
  filter: { enabled, cutoffHz: 2000, q: 4 },
  eq: { enabled, lowDb: 3, midDb: 3, highDb: 3 },
  compressor: { enabled },
  distortion: { enabled, wet: 0.4 },
  limiter: { enabled, thresholdDb: -3, ceilingDb: -1 },
  chorus: { enabled, wet: 0.4, voices: 3, route: "send" },
  delay: { enabled, wet: 0.4 },
  reverb: { enabled, wet: 0.4, preDelayMs: 20 },
} satisfies TrackEffects;

/**
 * Counts up so that each opened project has an id of its own. The first is 830,001; the test that
 * opens its project by hand uses 829,999 and stays clear of them.
 */
let projects = 830_000;
/**
 * Opens a new page with a project of one track and selects that track. By default it is an audio
 * track, which has no instrument beside the effects.
 */
async function openRack(
  effects: TrackEffects,
  automationLanes: readonly AutomationLaneRecord[] = [],
  device: Partial<TrackRecord> = { trackKind: "audio" },
): Promise<Page> {
  const page = await pages.open({ width: 2600 });
  projects += 1;
  const project = testProject(testId(projects), [testTrack(1, { ...device, effects })], []);
  await page.evaluate((snapshot) => probe.open(snapshot), { ...project, automationLanes });
  // Waits until the project is open before the track is selected; the button that is awaited
  // afterwards shows that the rack is there.
  await page.getByText("No track selected").waitFor();
  await page.evaluate((id) => probe.selectTrack(id), TRACK);
  await page.getByRole("button", { name: "Add effect" }).waitFor();
  return page;
}

/**
 * Reads from the project rather than from the page's controls. A track without effects gives an
 * empty object, so fields can be asked for straight away.
 */
const stored = (page: Page) => page.evaluate((id) => probe.effects(id) ?? {}, TRACK);
const order = async (page: Page) => (await stored(page)).insertOrder;

/** What each control is called, and what it changes. */
const CONTROLS = {
  Filter: { Cutoff: "cutoffHz", Q: "q", Mix: "mix", Mode: "mode", Slope: "slopeDbOct" },
  EQ: { Low: "lowDb", Mid: "midDb", High: "highDb" },
  Compressor: {
    Threshold: "thresholdDb",
    Ratio: "ratio",
    Attack: "attackSeconds",
    Release: "releaseSeconds",
    Knee: "kneeDb",
    Makeup: "makeupDb",
    "Auto MU": "autoMakeup",
    Detector: "detectorMode",
  },
  Distortion: { Drive: "amount", Mix: "wet", Curve: "curve", Tone: "toneHz", Output: "outputDb" },
  Limiter: {
    Threshold: "thresholdDb",
    Ceiling: "ceilingDb",
    Release: "releaseMs",
    Mode: "mode",
    Look: "lookaheadMs",
  },
  Chorus: {
    Depth: "depth",
    Rate: "frequencyHz",
    Delay: "delayTimeMs",
    Send: "wet",
    Voices: "voices",
    FB: "feedback",
    Phase: "stereoPhaseDeg",
  },
  Delay: { Time: "timeSeconds", Feedback: "feedback", Damping: "dampingHz", Mode: "mode", Mix: "wet" },
  Reverb: {
    Decay: "decaySeconds",
    Mix: "wet",
    Pre: "preDelayMs",
    Size: "size",
    Damp: "dampingHz",
    "Low cut": "lowCutHz",
    Width: "width",
  },
} as const;

test("every control changes its own field and nothing else, and a whole drag is one step to undo", async () => {
  // The same list gives the order of the rack, so each effect in the table has its card.
  const kinds = Object.keys(EFFECTS) as (keyof typeof EFFECTS)[];
  const page = await openRack({ ...EFFECTS, insertOrder: kinds });
  // It comes with the mode that it is for.
  expect(await page.getByRole("slider", { name: "Limiter Look" }).count()).toBe(0);
  for (const [title, controls] of Object.entries(CONTROLS)) {
    // The card's title in lower case is the key of its settings, such as "EQ" for eq.
    const kind = title.toLowerCase() as keyof typeof EFFECTS;
    for (const [label, field] of Object.entries(controls)) {
      const before = await stored(page);
      const number = page.getByRole("slider", { name: `${title} ${label}`, exact: true });
      // A choice has its current value at the end of its name, as in "Delay Mode Stereo", so just
      // the beginning is matched.
      const choice = page.getByRole("button", { name: new RegExp(`^${title} ${label} `) });
      // Counting does not wait, so one of the two kinds has to be on the page before the next line
      // asks which it is.
      await number.or(choice).first().waitFor();
      // Home goes to the lower end of the range. The settings above start off that end, so the
      // value has to change.
      if ((await number.count()) > 0) await number.press("Home");
      else {
        // Taking an option that is not selected makes sure that the choice changes as well.
        await choice.click();
        await page.getByRole("option", { selected: false }).first().click();
      }
      await expect.poll(() => stored(page)).not.toEqual(before);
      // Keeps the fields of this effect whose value differs from before, including those that were
      // not stored until now.
      const changes = Object.entries((await stored(page))[kind]!).filter(
        ([name, value]) => before[kind]?.[name as never] !== value,
      );
      // Both sides carry the title and the label, so a failure names the control. For the
      // distortion's curve they read "Distortion Curve: curve".
      expect(changes.map(([name]) => `${title} ${label}: ${name}`)).toEqual([`${title} ${label}: ${field}`]);
    }
  }

  // One state serves both drags, since each of them is taken back before the next begins.
  const before = await stored(page);
  for (const name of ["Compressor Attack", "Reverb Decay"]) {
    await page.getByRole("slider", { name }).hover();
    await page.mouse.down();
    // Three moves with pauses give the page time to handle each one by itself. If each became a
    // step of its own, a single undo would stop at the second move's value.
    for (const y of [600, 560, 520]) {
      await page.mouse.move(1000, y);
      await page.waitForTimeout(40);
    }
    await page.mouse.up();
    await expect.poll(() => stored(page)).not.toEqual(before);
    // Called once for the whole drag; the poll then asks for all effects to be as they were.
    await page.evaluate(() => probe.undo());
    await expect.poll(() => stored(page)).toEqual(before);
  }
});

test("another track's synthesizer opens at the section that was in sight", async () => {
  const page = await pages.open({ width: 1400 });
  const synth = { presetId: "Sine Wave", deviceKind: "synth" } as const;
  // Two synthesizers and an audio track: a change between the first two keeps the kind of panel,
  // the third has none.
  const tracks = [testTrack(1, synth), testTrack(2, synth), testTrack(3, { trackKind: "audio" })];
  await page.evaluate((snapshot) => probe.open(snapshot), testProject(testId(829_999), tracks, []));
  const select = (track: number) => page.evaluate((id) => probe.selectTrack(id), testId(track));
  // A locator looks anew each time it is used, so it follows the selected tab from track to track.
  const section = page.getByRole("tablist", { name: "Synth panel sections" }).getByRole("tab", { selected: true });
  await select(1);
  await page.getByRole("tab", { name: "Modulation" }).click();
  await select(2);
  // The second track was not touched before, so "Modulation" can come just from what was in sight
  // on the first.
  await expect.poll(() => section.innerText()).toBe("Modulation");
  await select(3);
  // The audio track takes the panel off the page. Waiting for that matters, since the section is
  // forgotten with it.
  await section.waitFor({ state: "detached" });
  await select(1);
  // Back on the first track the panel is a new one and begins at "Voice", although "Modulation"
  // was chosen there.
  await expect.poll(() => section.innerText()).toBe("Voice");
});

test("a delay keeps its time when it starts and stops following the tempo", async () => {
  // 0.3 seconds fits no division exactly, so the test also shows which one is taken.
  const page = await openRack({ insertOrder: ["delay"], delay: { enabled, wet: 0.4, timeSeconds: 0.3 } });
  const choose = async (name: string) => {
    await page.getByRole("button", { name: "Delay Sync" }).click();
    await page.getByRole("option", { name }).click();
  };
  const delay = async () => (await stored(page)).delay;
  await choose("Sync");
  // At 120 beats a minute a quarter triplet lasts about 0.333 seconds, nearer to 0.3 than an
  // eighth with 0.25 or a dotted eighth with 0.375.
  await expect.poll(async () => (await delay())?.syncDivision).toBe("1/4T");
  const time = page.getByRole("slider", { name: "Delay Time" });
  // Enter on the control opens it for typing, and the second Enter confirms what was typed.
  await time.press("Enter");
  await page.keyboard.type("4");
  await page.keyboard.press("Enter");
  await expect.poll(async () => (await delay())?.syncDivision).toBe("1/16");
  await choose("Free");
  // The free time is taken over from the division: a beat lasts 0.5 seconds at 120, and a
  // sixteenth is a quarter of it, 0.125.
  await expect.poll(delay).toMatchObject({ timeSeconds: 0.125 });
  // The field has to be gone, not just set to something else, once the delay is free.
  expect(await delay()).not.toHaveProperty("syncDivision");
});

test("a control follows its automation while the song plays, but for the limiter's", async () => {
  // The place in this list is the slot that each lane below names, so both must have the same
  // order.
  const insertOrder = ["eq", "limiter", "chorus"] as const;
  const automated = [
    ["eq", "lowDb", 12],
    ["limiter", "thresholdDb", -40],
    ["chorus", "sendLevel", 0.9],
  ] as const;
  // Each lane has a single point at beat 0, so the value also holds at beat 4, where the playhead
  // is put.
  const lanes = automated.map(([effectInstanceId, param, value], slot) => ({
    ...testLane(testId(70 + slot), { kind: "effectInstance", trackId: TRACK, effectInstanceId, param, slot }),
    enabled: true,
    points: [{ timeBeats: 0, value }],
  }));
  const page = await openRack({ ...EFFECTS, insertOrder }, lanes);
  const read = () =>
    Promise.all(
      ["EQ Low", "Limiter Threshold", "Chorus Send"].map((name) =>
        page.getByRole("slider", { name, exact: true }).getAttribute("aria-valuetext"),
      ),
    );
  await page.evaluate(() => probe.transport.setState({ isPlaying: true, playheadPosition: 4 }));
  // The limiter keeps its stored threshold of -3, not the -40 of its lane. The chorus is routed as
  // a send, so its control follows the send level and reads 90%.
  await expect.poll(read).toEqual(["+12 dB", "-3.0 dB", "90%"]);
  // Following is a matter of display: the stored gain is still the 3 from the start.
  expect((await stored(page)).eq?.lowDb).toBe(3);

  await page.getByRole("slider", { name: "EQ Low", exact: true }).hover();
  await page.mouse.down();
  await page.mouse.move(1000, 600);
  // Waits until the hand has really taken over; otherwise the cancelling below could pass without
  // anything to cancel.
  await expect.poll(async () => (await read())[0]).not.toBe("+12 dB");
  // Pressed while the button is still down, so that the release afterwards has no drag left to
  // finish.
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await expect.poll(read).toEqual(["+12 dB", "-3.0 dB", "90%"]);
});

test("a control that a hand has taken from its automation goes on following the hand", async () => {
  // One lane for an effect and one for the instrument, since the two kinds of control are tried in
  // turn, first by key and then by pointer.
  const lanes = [
    testLane(
      testId(80),
      { kind: "effectInstance", trackId: TRACK, effectInstanceId: "eq", param: "lowDb", slot: 0 },
      12,
    ),
    testLane(testId(81), { kind: "instrument", trackId: TRACK, param: "oscA.level" }, 0.5),
  ].map((lane) => ({ ...lane, enabled: true }));
  const page = await openRack({ insertOrder: ["eq"], eq: { enabled } }, lanes, {
    presetId: "Sine Wave",
    deviceKind: "synth",
  });
  const level = page.getByRole("spinbutton", { name: "OSC A level" });
  const percent = async () => Number.parseInt((await level.getAttribute("aria-valuetext"))!, 10);
  // The steps are measured from whatever the control shows at first, not from a fixed number.
  const first = await percent();
  for (const steps of [1, 2, 3]) {
    await level.press("ArrowDown");
    // If the control fell back to its lane after a step, the second press would again end at one
    // below the first value instead of two.
    await expect.poll(percent).toBe(first - steps);
  }

  const low = page.getByRole("slider", { name: "EQ Low", exact: true });
  // Measured once; the moves are then offsets from the same point inside the control.
  const { x, y } = (await low.boundingBox())!;
  await page.mouse.move(x + 9, y + 9);
  await page.mouse.down();
  // Each 25 pixels upward add 6 dB, counted from 0. The second value equals the 12 of the lane and
  // the third goes past it, so meeting the lane does not stop the hand.
  for (const [up, text] of [
    [25, "+6.0 dB"],
    [50, "+12 dB"],
    [75, "+18 dB"],
  ] as const) {
    await page.mouse.move(x + 9, y + 9 - up);
    await expect.poll(() => low.getAttribute("aria-valuetext")).toBe(text);
  }
  await page.mouse.up();
});

test("a control that is held while the song starts or stops goes on following the hand", async () => {
  const lane = testLane(testId(82), { kind: "instrument", trackId: TRACK, param: "oscA.level" }, 0.5);
  // In touch mode the control returns to its lane when it is let go, which the first release below
  // shows.
  const device = { presetId: "Sine Wave", deviceKind: "synth", automationMode: "touch" } as const;
  const page = await openRack({}, [{ ...lane, enabled: true }], device);
  // Writing has to be switched on for this very lane, or the hand would have nothing to record
  // into.
  await page.evaluate((target) => probe.writeAutomation(target), lane.target);
  const level = page.getByRole("spinbutton", { name: "OSC A level" });
  const { x, y } = (await level.boundingBox())!;
  // Moves to so many pixels below the point of the press and waits for the text. The first 3 do
  // not count, and 2 more take off one percent: 23 pixels make 10 percent, 43 make 20.
  const pull = async (down: number, text: string) => {
    await page.mouse.move(x + 9, y + 9 + down);
    await expect.poll(() => level.getAttribute("aria-valuetext")).toBe(text);
  };
  const play = (isPlaying: boolean) =>
    page.evaluate((state) => probe.transport.setState(state), { isPlaying, playheadPosition: 4 });

  await page.mouse.move(x + 9, y + 9);
  await page.mouse.down();
  await pull(23, "90%");
  // The song starts with the button still down. The next pull goes on from 90% to 80% instead of
  // jumping to the lane's 50%.
  await play(true);
  await pull(43, "80%");
  await page.mouse.up();
  // Let go while the song plays, the control shows the lane again.
  await expect.poll(() => level.getAttribute("aria-valuetext")).toBe("50%");

  await page.mouse.move(x + 9, y + 9);
  await page.mouse.down();
  // This drag begins at the lane's 50%, so the same 23 pixels now end at 40%.
  await pull(23, "40%");
  // The reverse case: the song stops under the hand, and the pulls go on to 30% and 20% without a
  // jump to the stored value.
  await play(false);
  await pull(43, "30%");
  await pull(63, "20%");
  await page.mouse.up();
  await page.evaluate(() => probe.undo());
  // 90% is what the first drag had reached before the song started. One undo takes back what the
  // second drag stored and leaves that in place.
  await expect.poll(() => level.getAttribute("aria-valuetext")).toBe("90%");
});

test("a hand writes into a lane that names its effect by the place, as older projects do", async () => {
  // Slot 1 is the second place, counted from 0. With filter and eq in the order, the lane belongs
  // to the EQ.
  const target = { kind: "effect", trackId: TRACK, slot: 1, param: "lowDb" } as const;
  const lane = { ...testLane(testId(83), target, 12), enabled: true };
  const effects: TrackEffects = { insertOrder: ["filter", "eq"], eq: { enabled } };
  const page = await openRack(effects, [lane], { trackKind: "audio", automationMode: "touch" });
  await page.evaluate(() => probe.transport.setState({ isPlaying: true, playheadPosition: 4 }));
  const low = page.getByRole("slider", { name: "EQ Low", exact: true });
  // Until then, it only follows, and says how it can be moved.
  await expect.poll(() => low.getAttribute("title")).toContain("press “Write”");
  // The same target in its older form is handed over for writing, so it has to be matched with the
  // control of the EQ here too.
  await page.evaluate((written) => probe.writeAutomation(written), target);
  await expect.poll(() => low.getAttribute("aria-valuetext")).toBe("+12 dB");
  await low.hover();
  await page.mouse.down();
  await page.mouse.move(1000, 600);
  // Proves that the hand is in charge before the release; without this, the same text at the end
  // would prove little.
  await expect.poll(() => low.getAttribute("aria-valuetext")).not.toBe("+12 dB");
  await page.mouse.up();
  // After the release the control is back at the lane's 12.
  await expect.poll(() => low.getAttribute("aria-valuetext")).toBe("+12 dB");
});

test("a choice is recorded too, and is then none of the effect itself", async () => {
  const target = { kind: "effectInstance", trackId: TRACK, effectInstanceId: "delay", param: "timeMode" } as const;
  // The lane holds 0 throughout, and the name of the button looked for below shows this as
  // "Digital".
  const lane = { ...testLane(testId(84), target, 0), enabled: true };
  const effects: TrackEffects = { insertOrder: ["delay"], delay: { enabled, timeMode: "digital" } };
  // In latch mode, what was chosen goes on being recorded as the song moves, though nothing is
  // held.
  const page = await openRack(effects, [lane], { trackKind: "audio", automationMode: "latch" });
  await page.evaluate((written) => probe.writeAutomation(written), target);
  await page.evaluate(() => probe.transport.setState({ isPlaying: true, playheadPosition: 4 }));
  await page.getByRole("button", { name: "Delay Time Mode Digital" }).click();
  await page.getByRole("option", { name: "Tape" }).click();
  await page.getByRole("button", { name: "Delay Time Mode Tape" }).waitFor();
  // The button already says "Tape", yet the effect's own setting is unchanged: the choice went
  // into the lane.
  expect((await stored(page)).delay?.timeMode).toBe("digital");

  // Who removes the effect meanwhile, and takes that back, still has it.
  const goTo = (playheadPosition: number) =>
    page.evaluate(
      (position) => probe.transport.setState({ isPlaying: true, playheadPosition: position }),
      playheadPosition,
    );
  // Moves on from beat 4, where the choice was made, so that a stretch of the song has been
  // recorded when the effect goes.
  await goTo(8);
  await page.getByRole("button", { name: "Remove Delay from rack" }).click();
  // The question mentions the automation because the effect has a lane; for one without, it speaks
  // of the settings alone.
  await page.getByText("current settings and automation will be lost").waitFor();
  await page.getByRole("button", { name: "Remove effect" }).click();
  await expect.poll(() => order(page)).toEqual([]);
  await page.evaluate(() => probe.undo());
  // Beat 6 lies inside the recorded stretch from 4 to 8, so "Tape" there means that the recording
  // came back with the effect.
  await goTo(6);
  await page.getByRole("button", { name: "Delay Time Mode Tape" }).waitFor();
});

test("a double click adds an effect, and does nothing to what lies below the dialog", async () => {
  const page = await openRack({ insertOrder: ["filter"], filter: { enabled } });
  const title = await page.evaluate(() => {
    // The page's title serves as a flag: a double click that gets as far as the document changes
    // it. The title from before is returned for the comparison.
    document.addEventListener("dblclick", () => (document.title = "Reached"));
    return document.title;
  });
  await page.getByRole("button", { name: "Add effect" }).click();
  await page.getByRole("option", { name: "Echo repeats" }).dblclick();
  // The two clicks add one delay, not two.
  await expect.poll(() => order(page)).toEqual(["filter", "delay"]);
  expect(await page.title()).toBe(title);
  // The counter-check: a double click on the display does set the flag, so its silence before was
  // not due to a listener that failed.
  await page.getByTestId("filter-xy").dblclick();
  expect(await page.title()).toBe("Reached");
});

test("a double click on a preset chooses it, and moves nothing in the display below the menu", async () => {
  const page = await openRack({ insertOrder: ["filter"], filter: { enabled, cutoffHz: 2000, q: 4 } });
  await page.getByTitle("Select preset").click();
  await page.getByRole("option", { name: "Warm" }).dblclick();
  // Both numbers have to be the preset's, so neither click may have moved the point in the display
  // under the menu.
  await expect.poll(() => stored(page)).toMatchObject({ filter: { cutoffHz: 800, q: 1 } });
  // Choosing gives the focus back to the button that opened the menu.
  expect(await page.evaluate(() => (document.activeElement as HTMLElement).title)).toBe("Select preset");
  // The next press is meant for the display again.
  await page.getByTestId("filter-xy").click({ position: { x: 5, y: 5 } });
  // The upper left corner of the display stands for a high Q, far from the preset's 1, so the
  // press is easy to tell.
  await expect.poll(async () => (await stored(page)).filter?.q).toBeGreaterThan(10);
  await page.evaluate(() => probe.undo());
  // One undo takes back the press alone and stops at the preset, so the two are separate steps.
  await expect.poll(() => stored(page)).toMatchObject({ filter: { cutoffHz: 800, q: 1 } });
});

test("the preset that a changed effect is still called by brings its own sound back", async () => {
  // No preset is near this: from the 80 Hz of "Low Cut" it is 1,920 off, where 50 are allowed. The
  // name shown is the one to fall back on.
  const turned = { enabled, cutoffHz: 2000, q: 4, mode: "lowpass" } as const;
  const page = await openRack({ insertOrder: ["filter"], filter: turned });
  const choose = async () => {
    await page.getByTitle("Select preset").click();
    // Asks for the option as selected, so the test picks a name that the card already bears.
    await page.getByRole("option", { name: "Low Cut", selected: true }).click();
  };
  await choose();
  await expect.poll(() => stored(page)).toMatchObject({ filter: { mode: "highpass", cutoffHz: 80, q: 0.8 } });
  // Once it sounds like that, there is nothing to change, nor to undo.
  await choose();
  // A single undo after two choices has to reach the turned settings. Had the second choice made a
  // step of its own, this would stop at the preset.
  await page.evaluate(() => probe.undo());
  await expect.poll(() => stored(page)).toMatchObject({ filter: turned });
});

test("effects are added, moved and removed, and the focus goes to what comes next", async () => {
  const page = await openRack({
    insertOrder: ["spectrum", "eq", "limiter"],
    eq: { enabled, lowDb: 6 },
    limiter: { enabled },
  });
  const add = page.getByRole("button", { name: "Add effect" });
  // Reads the titles in the order of the page, which makes the result a check of the order too.
  const cards = () => page.getByRole("article").evaluateAll((all) => all.map((card) => card.querySelector("b")?.title));
  // The spectrum is in the insert order but has no card.
  expect(await cards()).toEqual(["EQ", "Limiter"]);

  await add.click();
  // Spaces too many and capitals must not matter to the search.
  await page.keyboard.type(" feed  COMB ");
  // What a screen reader tells while the focus stays in the field.
  const told = page.getByRole("combobox", { name: "Search effects" }).evaluate((field) => {
    return document.getElementById(field.getAttribute("aria-activedescendant")!)?.textContent;
  });
  // The option that the field points to is the one Enter will take, though the focus does not move
  // to it.
  expect(await told).toMatch(/^Flanger/);
  await page.keyboard.press("Enter");
  // The flanger is an option of the chorus: what is added is a chorus card with the settings
  // checked below.
  await expect.poll(cards).toEqual(["EQ", "Limiter", "Chorus"]);
  expect((await stored(page)).chorus).toMatchObject({ enabled: true, feedback: 0.7, wet: 0.32 });
  await expect.poll(() => add.evaluate((button) => button === document.activeElement)).toBe(true);
  // The card that the button has made room for.
  await page.setViewportSize({ width: 600, height: 900 });
  await add.click();
  await page.keyboard.type("delay");
  await page.keyboard.press("Enter");
  // The right edge of the last card. It must end up within the 600 pixels, so the new card is
  // wholly on this side of the window's edge.
  const end = async () => {
    const { x, width } = (await page.getByRole("article").last().boundingBox())!;
    return x + width;
  };
  await expect.poll(cards).toHaveLength(4);
  await expect.poll(end).toBeLessThanOrEqual(600);
  // Takes the delay away again and goes back to the wide window, so the part below starts from
  // three cards in view.
  await page.evaluate(() => probe.undo());
  await page.setViewportSize({ width: 2600, height: 900 });

  const grip = (name: string) => page.getByRole("button", { name: `Drag to reorder ${name}` });
  // Both places are read before the drag, since the cards shift as soon as it begins.
  const [from, to] = [(await grip("Chorus").boundingBox())!, (await grip("EQ").boundingBox())!];
  await page.mouse.move(from.x + 30, from.y + 10);
  await page.mouse.down();
  // Several steps instead of one jump, so that the kit sees the card travel; a press that moves
  // less than 6 pixels would count as a click.
  await page.mouse.move(to.x + 60, to.y + 10, { steps: 8 });
  const isHeard = (text: string) => page.getByRole("status").getByText(text, { exact: true }).waitFor();
  await isHeard("Chorus, effect 1 of 3.");
  await page.mouse.up();
  await isHeard("Dropped Chorus, effect 1 of 3.");
  // The spectrum, first until now, ends up behind the cards. It has no place among them that could
  // be kept.
  await expect.poll(() => order(page)).toEqual(["chorus", "eq", "limiter", "spectrum"]);
  await grip("EQ").press("ArrowLeft");
  await isHeard("EQ, effect 1 of 3.");
  await expect.poll(() => order(page)).toEqual(["eq", "chorus", "limiter", "spectrum"]);
  // These keys go to whatever has the focus, so they also prove that the handle kept it when the
  // card moved. EQ is first: the step to the left does nothing, the one to the right puts it
  // second.
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => order(page)).toEqual(["chorus", "eq", "limiter", "spectrum"]);

  await page.getByRole("button", { name: "Remove Limiter from rack" }).click();
  // Enter straight after opening leaves the effect in place, so the question starts on the answer
  // that does no harm.
  await page.keyboard.press("Enter");
  expect(await cards()).toEqual(["Chorus", "EQ", "Limiter"]);
  // Who clicked the cross goes on with the studio's keys, also after the question was answered with others.
  const focusedWithRing = () =>
    page.evaluate(() => [document.activeElement?.ariaLabel, document.activeElement?.matches(":focus-visible")]);
  await page.getByRole("button", { name: "Remove Limiter from rack" }).click();
  // Tab goes from there to the answer that removes.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await expect.poll(() => order(page)).toEqual(["chorus", "eq", "spectrum"]);
  // The limiter was the last card, so the focus goes to the one before it. No ring shows, although
  // Tab was used inside the question, because the cross had been clicked.
  await expect.poll(focusedWithRing).toEqual(["Bypass EQ", false]);
  await page.evaluate(() => probe.undo());
  await expect.poll(cards).toEqual(["Chorus", "EQ", "Limiter"]);

  // What was removed begins anew.
  await page.getByRole("button", { name: "Remove EQ from rack" }).click();
  await page.getByText("current settings will be lost").waitFor();
  await page.getByRole("button", { name: "Remove effect" }).click();
  // Waits until the card is gone, so that adding it again is not mistaken for a change to the old
  // one.
  await expect.poll(cards).toEqual(["Chorus", "Limiter"]);
  await add.click();
  await page.keyboard.type("eq");
  await page.keyboard.press("Enter");
  await expect.poll(() => order(page)).toEqual(["chorus", "limiter", "spectrum", "eq"]);
  // The gain was 6 before the removal. Finding 0 shows that the old settings were not kept for the
  // new card.
  expect((await stored(page)).eq).toMatchObject({ enabled: true, lowDb: 0 });
  // The focus is on the button for adding, which is named by its text and so has no label to read:
  // null.
  expect(await focusedWithRing()).toEqual([null, false]);
});

test("a card lands where it was dragged to when others add an effect meanwhile", async () => {
  const insertOrder = ["filter", "eq", "delay"] as const;
  const page = await openRack({ insertOrder, filter: { enabled }, eq: { enabled }, delay: { enabled } });
  const grip = (name: string) => page.getByRole("button", { name: `Drag to reorder ${name}` });
  const [from, to] = [(await grip("Delay").boundingBox())!, (await grip("EQ").boundingBox())!];
  await page.mouse.move(from.x + 30, from.y + 10);
  await page.mouse.down();
  await page.mouse.move(to.x + 60, to.y + 10, { steps: 8 });
  // The place has to be reached before the others step in, or the test would not show a drag that
  // is under way.
  await page.getByRole("status").getByText("Delay, effect 2 of 3.", { exact: true }).waitFor();
  // The edit arrives from elsewhere while the button is down. It puts chorus first, which moves
  // the other effects up by one place.
  await page.evaluate(
    ([id, order]) => probe.editEffects(id, { chorus: { enabled: true }, insertOrder: ["chorus", ...order] }),
    [TRACK, insertOrder] as const,
  );
  // One more pixel gives the drag a chance to look again at what lies under the pointer after the
  // edit.
  await page.mouse.move(to.x + 61, to.y + 10);
  await page.mouse.up();
  // Delay lands before eq, as it was shown, though the places now count one more. By number, the
  // second place would have put it before filter.
  await expect.poll(() => order(page)).toEqual(["chorus", "filter", "delay", "eq"]);
  // The card of the chorus was held back during the drag and appears once it is over.
  await grip("Chorus").waitFor();
});

test("a filter that is dragged keeps its cutoff when others add an effect before it", async () => {
  const page = await openRack({ insertOrder: ["filter"], filter: EFFECTS.filter });
  const pad = page.getByRole("slider", { name: /^Filter cutoff/ });
  const { x, y, width, height } = (await pad.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  // From the middle to three quarters of the width, which raises the cutoff from where the press
  // had put it.
  await page.mouse.move(x + (3 * width) / 4, y + height / 2, { steps: 4 });
  await page.evaluate(
    (id) => probe.editEffects(id, { chorus: { enabled: true }, insertOrder: ["chorus", "filter"] }),
    TRACK,
  );
  // Waits until the new card has pushed the display by more than half its width. The pointer,
  // which stays where it is, then lies over the display's first quarter or left of it.
  await expect.poll(async () => (await pad.boundingBox())!.x).toBeGreaterThan(x + width / 2);
  await page.mouse.up();
  // Measured against the display's new place, the pointer would give a low cutoff. A value above
  // 2,000 shows that the drag kept to the place where it began.
  await expect.poll(async () => (await stored(page)).filter?.cutoffHz).toBeGreaterThan(EFFECTS.filter.cutoffHz);
});

test("a control keeps the focus when undo bypasses its effect", async () => {
  const bypassed = { enabled: false };
  const insertOrder = ["delay", "eq", "filter"] as const;
  const page = await openRack({ insertOrder, delay: bypassed, eq: bypassed, filter: bypassed });
  // For each card one or more controls of different make: a number, a choice, and the sliders
  // inside the displays of the EQ and the filter.
  const controls = { Delay: ["Delay Time", "Delay Mode Stereo"], EQ: ["Mid EQ gain"], Filter: [/^Filter cutoff/] };
  for (const [effect, names] of Object.entries(controls)) {
    for (const name of names) {
      // Enabling is an edit of its own, which the undo further down takes back while the control
      // has the focus.
      await page.getByRole("button", { name: `Enable ${effect}` }).click();
      await page.getByRole("button", { name: `Bypass ${effect}` }).waitFor();
      // Names can be patterns, so they are turned into text before the test for a choice, which is
      // a button and not a slider.
      const control = page.getByRole(/Mode/.test(`${name}`) ? "button" : "slider", { name });
      await control.focus();
      await page.evaluate(() => probe.undo());
      await page.getByRole("button", { name: `Enable ${effect}` }).waitFor();
      // The very same element has to hold the focus; one that was put in its place by a new render
      // would not.
      expect(await control.evaluate((element) => element === document.activeElement), `${name}`).toBe(true);
    }
  }
});

test("a value that was clicked and typed leaves no ring, which would say that the arrow keys are its own", async () => {
  const page = await openRack({ insertOrder: ["delay"], delay: { enabled } });
  const time = page.getByRole("slider", { name: "Delay Time" });
  const hasRing = () => time.evaluate((element) => element.matches(":focus-visible"));
  // The field for typing has to be there before the keys are sent. After Enter the focus is back
  // on the slider, which is where the ring is looked for.
  const type = async () => {
    await page.getByRole("spinbutton", { name: "Set Delay Time" }).waitFor();
    await page.keyboard.type("0.5");
    await page.keyboard.press("Enter");
    await expect.poll(() => time.evaluate((element) => element === document.activeElement)).toBe(true);
  };
  // The first way in is the pointer: though typing and Enter follow, the focus comes back without
  // a ring.
  await time.click();
  await type();
  expect(await hasRing()).toBe(false);
  // The second way is by keys alone: away with Tab, back with Shift+Tab, and Enter to open the
  // field. This time the ring has to show.
  for (const key of ["Tab", "Shift+Tab", "Enter"]) await page.keyboard.press(key);
  await type();
  expect(await hasRing()).toBe(true);
});
