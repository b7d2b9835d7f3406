/*
 * Tests the mixer in a browser page: faders, recorded automation, notices, meters and layout. One
 * page serves all tests, and before each of them the song is stopped and a new project opened. The
 * tests use mouse and keys as a user would, steer the song through probe expressions, and read the
 * outcome from view() or the elements, often by polling because changes arrive later. The numbers
 * share one measure: 42 pixels are 0.1 of a fader, which is 4 dB in the range used here.
 */
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type MixerPage, openMixerPage } from "./testing/openMixerPage.ts";

/**
 * Three tracks at different fader positions, so a shared move can be told from a shared value.
 * Each has a filter at 632 Hz, which the rack's control shows as 0.5.
 */
const tracks = [0.85, 0.5, 0.2].map((volume, index) =>
  testTrack(index + 1, { volume, effects: { insertOrder: ["filter"], filter: { cutoffHz: 632 } } }),
);
const LANE = uuid("d", 1);
const KEY = `track:${tracks[0]!.id}:volume`;

let studio: MixerPage;
let projects = 0;
beforeAll(async () => {
  studio = await openMixerPage();
});
afterAll(() => studio?.close());

beforeEach(async () => {
  projects += 1;
  // The page is shared, and some tests end while the song still plays.
  await probe("stop()");
  const id = uuid("b", projects);
  const lane = { ...testLane(LANE, { kind: "track", trackId: tracks[0]!.id, param: "volume" }), enabled: true };
  // One point at 0 dB, which is 0.85 on the fader: the lane of track 1 and its own volume agree
  // until a test changes one of them.
  const automationLanes = [{ ...lane, points: [{ timeBeats: 0, value: 0 }] }];
  await probe(`open(${JSON.stringify({ ...testSnapshot({ tracks, automationLanes }, { id }), projectId: id })})`);
  await fader(1).waitFor();
});

interface View {
  readonly tracks: readonly { readonly volume: number; readonly muted?: boolean; readonly automationMode?: string }[];
  readonly lanes: readonly {
    readonly id: string;
    readonly enabled: boolean;
    readonly points: { timeBeats: number; value: number }[];
  }[];
  readonly masterVolumeDb: number;
}

/**
 * Evaluates an expression on the page's probe object and waits for its result. The call is source
 * text, so values put into it have to be quoted or turned into JSON.
 */
const probe = (call: string) => studio.page.evaluate(`probe.${call}`);
const view = () => probe("view()") as Promise<View>;
const fader = (number: number) => studio.page.getByRole("slider", { name: `Track ${number} volume` });
/**
 * Rounded because 0.2 + 0.1 is 0.30000000000000004 in floating point, which toEqual doesn't take
 * for 0.3.
 */
const volumes = async () => (await view()).tracks.map(({ volume }) => Number(volume.toFixed(3)));
const points = async () => (await view()).lanes[0]!.points.map(({ timeBeats, value }) => [timeBeats, value]);

/**
 * Holds the mouse down in the middle of a fader until release is called. Distances count from the
 * place of the press, not from the last move: up(42) raises by 0.1, up(-42) lowers by as much.
 */
async function press(number: number) {
  const { mouse } = studio.page;
  const { x, y, width, height } = (await fader(number).boundingBox())!;
  const from = { x: x + width / 2, y: y + height / 2 };
  await mouse.move(from.x, from.y);
  await mouse.down();
  return { up: (pixels: number) => mouse.move(from.x, from.y - pixels), release: () => mouse.up() };
}

test("a drag moves all selected tracks as one step, and stops at the end of the range", async () => {
  await studio.page.getByRole("button", { name: "Select Track 1 track" }).click();
  await studio.page.getByRole("button", { name: "Select Track 3 track" }).click({ modifiers: ["Shift"] });
  const drag = await press(1);
  // 231 pixels down are 0.55: 0.85 goes to 0.3, while 0.5 and 0.2 would fall below the range and
  // stop at 0. Track 2 moves too, since the Shift click selects from track 1 through 3.
  await drag.up(-231);
  await drag.release();
  await vi.waitFor(async () => expect(await volumes()).toEqual([0.3, 0, 0]));
  // A single undo has to bring back all three, with the distances that were lost at the end of the
  // range.
  await probe("undo()");
  await vi.waitFor(async () => expect(await volumes()).toEqual([0.85, 0.5, 0.2]));
  await fader(2).press("Shift+ArrowUp");
  await vi.waitFor(async () => expect(await volumes()).toEqual([0.855, 0.505, 0.205]));
  await fader(2).press("Shift+ArrowLeft");
  await vi.waitFor(async () => expect(await volumes()).toEqual([0.85, 0.5, 0.2]));
  await studio.page.getByRole("button", { name: "Track 2 mute" }).click();
  await vi.waitFor(async () => expect((await view()).tracks.map(({ muted }) => muted)).toEqual([true, true, true]));
});

test("what several tracks are given at once is stored as one edit", async () => {
  await studio.page.evaluate(() => {
    const { invokeStore } = globalThis;
    const edits: string[] = [];
    const counted: typeof invokeStore = (channel, ...input) => {
      if (channel === "localproject/apply-local-mutation") edits.push(channel);
      return invokeStore(channel, ...input);
    };
    Object.assign(globalThis, { invokeStore: counted, edits });
  });
  await studio.page.getByRole("button", { name: "Select Track 2 track" }).click();
  await studio.page.getByRole("button", { name: "Select Track 3 track" }).click({ modifiers: ["Shift"] });
  const drag = await press(2);
  await drag.up(42);
  await drag.release();
  await studio.page.getByRole("button", { name: "Track 2 mute" }).click();
  await probe(`setMode("${tracks[0]!.id}", "touch")`);
  expect((await view()).tracks.map(({ muted }) => Boolean(muted))).toEqual([false, true, true]);
  expect(await volumes()).toEqual([0.85, 0.6, 0.3]);
  // Two selected tracks were dragged and then muted. Stored per track, that alone would have made
  // four edits.
  expect(await studio.page.evaluate("edits.length")).toBe(2);
});

test("what a held arrow key does is one step to undo, and the next press another", async () => {
  const { keyboard } = studio.page;
  await fader(2).focus();
  // Repeated keydowns without a keyup are what a held key sends: three steps of 0.025 take 0.5 to
  // 0.575, and the separate press goes on to 0.6.
  for (let repeat = 0; repeat < 3; repeat += 1) await keyboard.down("ArrowUp");
  await keyboard.up("ArrowUp");
  await keyboard.press("ArrowUp");
  for (const volume of [0.6, 0.575, 0.5]) {
    await vi.waitFor(async () => expect((await volumes())[1]).toBe(volume));
    await probe("undo()");
  }
});

test("selected tracks move by as much as the dragged one from where they are heard, automated or not", async () => {
  // At −6 dB track 1 is heard at 0.7, though its own volume is 0.85. Moves during playback have to
  // start from 0.7.
  await probe(
    `submit({ type: "automation.points.replace", laneId: "${LANE}", points: [{ timeBeats: 0, value: -6 }] })`,
  );
  await studio.page.getByRole("button", { name: "Select Track 1 track" }).click();
  await studio.page.getByRole("button", { name: "Select Track 2 track" }).click({ modifiers: ["Shift"] });
  await probe("play()");
  // Up by 0.1 on track 1 gives 0.8 and 0.6, down by 0.1 on track 2 gives 0.6 and 0.4, whichever of
  // the two is dragged. Track 3 isn't selected and stays at 0.2.
  for (const [number, pixels, expected] of [
    [1, 42, [0.8, 0.6, 0.2]],
    [2, -42, [0.6, 0.4, 0.2]],
  ] as const) {
    const drag = await press(number);
    await drag.up(pixels);
    await drag.release();
    await vi.waitFor(async () => expect(await volumes()).toEqual(expected));
    expect((await view()).lanes[0]!.enabled).toBe(false);
    await probe("undo()");
    await vi.waitFor(async () => expect((await view()).lanes[0]!.enabled).toBe(true));
  }
  await fader(2).press("ArrowUp");
  await vi.waitFor(async () => expect(await volumes()).toEqual([0.725, 0.525, 0.2]));
  expect((await view()).lanes[0]!.enabled).toBe(false);
});

test("a click on a fader changes nothing, a drag switches its lane off, and Escape puts all back", async () => {
  const isOn = async () => (await view()).lanes[0]!.enabled;
  await probe("play()");
  const click = await press(1);
  await click.release();
  const drag = await press(1);
  expect(await isOn()).toBe(true);
  await drag.up(-42);
  await vi.waitFor(async () => expect(await isOn()).toBe(false));
  const cursor = () => fader(1).evaluate((element) => getComputedStyle(element).cursor);
  expect(await cursor()).toBe("none");
  await studio.page.keyboard.press("Escape");
  // After Escape the release must not store the position that the mouse still has.
  await drag.release();
  expect(await cursor()).not.toBe("none");
  await vi.waitFor(async () => expect(await isOn()).toBe(true));
  expect((await volumes())[0]).toBe(0.85);

  const second = await press(1);
  await second.up(-42);
  await second.release();
  await studio.page.getByRole("button", { name: "Re-enable Track 1 volume automation" }).first().waitFor();
  await vi.waitFor(async () => expect((await volumes())[0]).toBe(0.75));
  await probe("undo()");
  await vi.waitFor(async () => expect([await isOn(), (await volumes())[0]]).toEqual([true, 0.85]));
});

test("a fader that only follows its lane says how to move it", async () => {
  await probe(`setMode("${tracks[0]!.id}", "touch")`);
  // Touch mode with writing off: the fader follows the lane and records nothing. The hint belongs
  // to playback, since before it the title is null.
  await probe(`setWrite("${KEY}", false)`);
  const title = () => fader(1).getAttribute("title");
  expect(await title()).toBe(null);
  await probe("play()");
  await vi.waitFor(async () => expect(await title()).toContain("press “Write”"));
});

/**
 * Readies the volume lane of track 1 for recording: the mode says how it is written, the second
 * call turns writing on for that one target.
 */
async function arm(mode: string) {
  await probe(`setMode("${tracks[0]!.id}", "${mode}")`);
  await probe(`setWrite("${KEY}", true)`);
}

test("a press on any control of a strip chooses its track", async () => {
  const chosen = () => studio.page.locator(".channel-strip[data-selected=true]").getAttribute("aria-label");
  await studio.page.getByRole("button", { name: "Select Track 1 track" }).click();
  await fader(2).click();
  await vi.waitFor(async () => expect(await chosen()).toBe("Track 2 channel"));
  await studio.page.getByRole("button", { name: "Track 3 arm" }).click();
  await vi.waitFor(async () => expect(await chosen()).toBe("Track 3 channel"));
});

test("a touch leaves the lane around it as it is by then, and ends where the song stopped", async () => {
  await arm("touch");
  await studio.page.getByRole("button", { name: "Select Track 2 track" }).click();
  await probe("at(60)");
  await probe("play()");
  const drag = await press(1);
  await probe("at(64)");
  // Pressed at beat 60 but first moved here: what is recorded starts at 64, with 0.75 on the
  // fader, which is −4 dB.
  await drag.up(-42);
  await probe("at(66)");
  // Somebody else draws in the lane meanwhile.
  const drawn = JSON.stringify([0, 32, 96].map((timeBeats) => ({ timeBeats, value: -3 })));
  await probe(`submit({ type: "automation.points.replace", laneId: "${LANE}", points: ${drawn} })`);
  await probe("stop()");
  await drag.release();
  await probe("finish()");
  // The next key is meant for the track whose fader was moved.
  const selected = studio.page.getByRole("button", { name: /^Select Track/, pressed: true });
  expect(await selected.getAttribute("aria-label")).toBe("Select Track 1 track");
  // A 960th of a beat before 64 and 66 a point holds the value up to there, so that the lane jumps
  // at those beats.
  const [hold, release] = [64 - 1 / 960, 66 - 1 / 960].map((beat) => expect.closeTo(beat, 6));
  // Around the touch the values are −3 from the edit made meanwhile, not the 0 that the lane had
  // when the touch began. The take ends at 66, where the song stopped, though the mouse was
  // released later.
  expect(await points()).toEqual([
    ...[
      [0, -3],
      [32, -3],
      [hold, -3],
    ],
    ...[
      [64, expect.closeTo(-4)],
      [release, expect.closeTo(-4)],
      [66, -3],
      [96, -3],
    ],
  ]);
});

test("what keys move is recorded like a touch, and each key goes on from the one before", async () => {
  await arm("touch");
  await probe("at(4)");
  await probe("play()");
  // Without a pause in which the test's machine may rest for as long as a hand does.
  await fader(1).evaluate(async (element) => {
    // Three steps of 0.025 from 0.85 give 0.775, or −3 dB. If each press began at the lane's value
    // anew, the last would leave 0.825, or −1 dB.
    for (let presses = 0; presses < 3; presses++) {
      element.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true }));
      await new Promise((resolve) => setTimeout(resolve));
    }
    // Read inside the page and before the stop, because afterwards the fader goes back to the
    // track's own 0.85.
    Object.assign(globalThis, { shownVolume: element.ariaValueNow });
    const { probe } = globalThis as unknown as { probe: { at(beat: number): void; stop(): void } };
    probe.at(6);
    probe.stop();
  });
  expect(Number(await studio.page.evaluate("shownVolume"))).toBeCloseTo(0.775);
  await probe("finish()");
  expect(await points()).toContainEqual([4, expect.closeTo(-3)]);
  expect((await points()).at(-1)).toEqual([6, 0]);
  expect((await volumes())[0]).toBe(0.85);
});

test("a take or a move that can't be saved is told", async () => {
  await probe("notices.splice(0)");
  await arm("touch");
  await probe("at(4)");
  await probe("play()");
  const drag = await press(1);
  await drag.up(-42);
  await studio.page.evaluate(() => {
    const { invokeStore } = globalThis;
    // Store calls made from here on fail, for the take as for the two arrow keys, until mendStore
    // puts the kept function back.
    const refuse = () => Promise.reject(new Error("The disk is full"));
    Object.assign(globalThis, { invokeStore: refuse, mendStore: () => Object.assign(globalThis, { invokeStore }) });
  });
  await probe("at(6)");
  await probe("stop()");
  await drag.release();
  await probe("finish()");
  await fader(2).press("ArrowUp");
  await studio.page.getByRole("slider", { name: "Master strip volume" }).press("ArrowDown");
  await vi.waitFor(async () =>
    expect(await probe("notices")).toEqual([
      expect.stringMatching(/^The recorded automation may not have been saved\./),
      expect.stringMatching(/^The change may not have been saved\./),
      expect.stringMatching(/^The change may not have been saved\./),
    ]),
  );
  await studio.page.evaluate("mendStore()");
  expect(await points()).toEqual([[0, 0]]);
  expect([(await volumes())[1], (await view()).masterVolumeDb]).toEqual([0.5, 0]);
});

test("a take whose lane somebody has deleted meanwhile is told", async () => {
  await arm("touch");
  await probe("at(4)");
  await probe("play()");
  const drag = await press(1);
  await drag.up(-42);
  await probe(`submit({ type: "automation.lane.delete", laneId: "${LANE}" })`);
  await probe("at(6)");
  await probe("stop()");
  await drag.release();
  await probe("finish()");
  expect(await probe("notices")).toContain(
    "What was recorded isn't saved: its automation lane was deleted while the song played.",
  );
});

test("a latch goes on through a loop, and its mode ends with the song", async () => {
  await arm("latch");
  await probe("loop(0, 16)");
  await probe("at(14)");
  await probe("play()");
  const drag = await press(1);
  await drag.up(-42);
  // From 15.9 to 0.1 the song passes the loop's end at 16, and the latch has to go on writing at
  // the start.
  await probe("at(15.9)");
  await probe("at(0.1)");
  await probe("at(2)");
  // A touch would end at this release. The latch writes on until the stop at 4.
  await drag.release();
  await probe("at(4)");
  await probe("stop()");
  await probe("finish()");
  const taken = await points();
  expect(taken[0]).toEqual([0, expect.closeTo(-4)]);
  // Had it ended at 2, a point between 2 and 4 would be back at 0 dB. The tolerance is a hundredth
  // of a decibel.
  expect(taken.filter(([beat]) => beat! <= 4).every(([, value]) => Math.abs(value! + 4) < 0.01)).toBe(true);
  expect(taken.at(-1)).toEqual([16, expect.closeTo(-4)]);
  expect((await view()).tracks[0]!.automationMode).toBe("touch");
});

test("a fader that writes begins at what is heard, stays where it has written, and is back when the song stops", async () => {
  await probe(
    `submit({ type: "automation.points.replace", laneId: "${LANE}", points: [{ timeBeats: 0, value: -6 }] })`,
  );
  await arm("write");
  await probe("at(4)");
  const position = async () => Number(await fader(1).getAttribute("aria-valuenow"));
  // The track's own volume, read while the song stands. During playback the fader shows the lane's
  // −6 dB instead, at 0.7.
  const own = await position();
  await probe("play()");
  await expect.poll(position).toBeCloseTo(0.7);
  const before = await position();
  const drag = await press(1);
  await drag.up(-42);
  await expect.poll(position).toBeLessThan(before);
  const written = await position();
  await drag.release();
  const click = await press(1);
  await click.release();
  expect(await position()).toBe(written);
  await probe("stop()");
  await expect.poll(position).toBe(own);
});

test("a write pass that takes away later points says so", async () => {
  // The point at 32 lies beyond the pass, which runs from 4 to 8. Write mode takes it away, and
  // the user has to be told, as the song never got that far.
  const drawn = JSON.stringify([0, 32].map((timeBeats) => ({ timeBeats, value: -6 })));
  await probe(`submit({ type: "automation.points.replace", laneId: "${LANE}", points: ${drawn} })`);
  await arm("write");
  await probe("at(4)");
  await probe("play()");
  await probe("at(8)");
  await probe("stop()");
  await probe("finish()");
  expect((await points()).every(([beat]) => beat! <= 8)).toBe(true);
  expect(await probe("notices")).toContainEqual(expect.stringContaining("“Write” has replaced the rest of the lane"));
});

test("a control of the rack records what its lane holds, and in reading switches the lane off once", async () => {
  const trackId = tracks[0]!.id;
  const target = { kind: "effectInstance", trackId, effectInstanceId: "filter", param: "cutoffHz", slot: 0 };
  // The lane holds 1000 Hz while the track's own filter is at 632, so the control's value tells
  // which of the two it shows.
  const lane = { id: uuid("d", 2), trackId, target, enabled: true, points: [{ timeBeats: 0, value: 1000 }] };
  await probe(`submit({ type: "automation.lane.create", lane: ${JSON.stringify(lane)} })`);
  const cutoffLane = async () => (await view()).lanes.find(({ id }) => id === lane.id)!;
  await probe(`setMode("${trackId}", "latch")`);
  await probe(`setWrite("effectInstance:${trackId}:filter:cutoffHz", true)`);
  await probe("at(4)");
  await probe("play()");
  await vi.waitFor(async () => expect(await probe("cutoff().automationReadback")).toBe(true));
  await probe("cutoff().onDragStart(0.5)");
  await probe("cutoff().onChange(1 / 3)");
  await vi.waitFor(async () => expect(await probe("cutoff().value")).toBeCloseTo(1 / 3));
  await probe("cutoff().onDragEnd(1 / 3)");
  await probe("at(8)");
  await probe("stop()");
  await probe("finish()");
  // 1/3 on the control is 200 Hz. The drag ended before the song was moved to 8, but a latch keeps
  // its value up to the stop.
  expect((await cutoffLane()).points.at(-1)).toMatchObject({ timeBeats: 8, value: expect.closeTo(200) });

  await probe("play()");
  await vi.waitFor(async () => expect(await probe("cutoff().automationReadback")).toBe(true));
  // Writing makes the control leave the lane: it shows the hand's 0.25 until the stop and then the
  // track's own 0.5.
  await probe(`setMode("${trackId}", "write")`);
  await vi.waitFor(async () => expect(await probe("cutoff().automationReadback")).toBe(false));
  await probe("cutoff().onDragStart(0.5)");
  await probe("cutoff().onChange(0.25)");
  await probe("cutoff().onDragEnd(0.25)");
  await expect.poll(() => probe("cutoff().value")).toBe(0.25);
  await probe("stop()");
  await probe("finish()");
  await expect.poll(() => probe("cutoff().value")).toBe(0.5);
  // Moves that were recorded must not also arrive as changes of the track's own value.
  expect(await probe("changes")).toEqual([]);

  // In read mode nothing is recorded, so the same gesture switches the lane off and both moves are
  // handed on as ordinary changes.
  await probe(`setMode("${trackId}", "read")`);
  await probe("play()");
  await vi.waitFor(async () => expect(await probe("cutoff().automationReadback")).toBe(true));
  await probe("cutoff().onDragStart(0.5)");
  await probe("cutoff().onChange(0.6)");
  await probe("cutoff().onChange(0.7)");
  await probe("cutoff().onDragEnd(0.7)");
  await vi.waitFor(async () => expect((await cutoffLane()).enabled).toBe(false));
  expect(await probe("changes")).toEqual([0.6, 0.7]);
  await expect.poll(() => probe("cutoff().value")).toBe(0.5);
});

test("the master's fader and slider are one, and a drag back to the start is no step", async () => {
  const master = studio.page.getByRole("slider", { name: "Master strip volume" });
  const { mouse } = studio.page;
  const { x, y } = (await master.boundingBox())!;
  await mouse.move(x + 14, y + 20);
  await mouse.down();
  // 126 pixels down are three times 42, so 12 dB at 4 dB each. Both the strip's text and the
  // header's slider follow before the mouse is released.
  await mouse.move(x + 14, y + 146);
  await studio.page.getByTestId("master-channel-strip").getByText("−12.0").waitFor();
  expect(await studio.page.getByRole("slider", { name: "Master volume" }).inputValue()).toBe("0.7");
  await mouse.up();
  // Puts the master back to 0 dB. The two presses it consists of don't move the fader and must
  // leave no steps of their own, or one undo wouldn't reach −12.
  await master.dblclick();
  await vi.waitFor(async () => expect((await view()).masterVolumeDb).toBe(0));
  await probe("undo()");
  await vi.waitFor(async () => expect((await view()).masterVolumeDb).toBeCloseTo(-12));
});

test("who moves the master is told when the song plays its automation instead", async () => {
  const master = studio.page.getByRole("slider", { name: "Master strip volume" });
  await probe("notices.splice(0)");
  await master.press("ArrowDown");
  await vi.waitFor(async () => expect((await view()).masterVolumeDb).toBeLessThan(0));
  expect(await probe("notices")).toEqual([]);
  // Before this lane exists, the move above goes unremarked. With it the same key is answered by a
  // notice, though this test doesn't start the song.
  const lane = testLane(uuid("d", 2), { kind: "master", param: "gain" }, -20);
  await probe(`submit(${JSON.stringify({ type: "automation.lane.create", lane })})`);
  await master.press("ArrowDown");
  await vi.waitFor(async () => expect(await probe("notices")).toEqual([expect.stringContaining("Ask the agent")]));
});

test("Escape takes back a drag of the master volume in the header", async () => {
  const slider = studio.page.getByRole("slider", { name: "Master volume" });
  const { mouse } = studio.page;
  const { x, y, width, height } = (await slider.boundingBox())!;
  await mouse.move(x + width - 2, y + height / 2);
  await mouse.down();
  await mouse.move(x + width / 2, y + height / 2);
  await expect.poll(async () => Number(await slider.inputValue())).toBeLessThan(0.7);
  await studio.page.keyboard.press("Escape");
  // Still held after Escape: were the drag not over, this move would lower the volume again.
  await mouse.move(x + width / 4, y + height / 2);
  await mouse.up();
  expect([await slider.inputValue(), (await view()).masterVolumeDb]).toEqual(["1", 0]);
});

test("a clip lights until it is clicked away", async () => {
  await probe("setLevels(() => 1)");
  const readout = studio.page.getByRole("button", { name: "Reset Track 1 output clip" });
  await studio.page.getByTitle("Output clipped · Peak 0.0 dBFS · Click to reset").first().waitFor();
  await probe("setLevels(() => 0.5)");
  // Half the level is −6.02 dB, shown as −6.0 once the held peak has run out. The clip mark
  // outlasts it and needs the click.
  await vi.waitFor(async () => expect(await readout.textContent()).toBe("−6.0"));
  await readout.click();
  await expect.poll(() => readout.getAttribute("data-clipped")).toBe("false");
  await probe("setLevels(() => 0)");
});

test("a meter that is scrolled out of view doesn't keep the level at which the song stopped", async () => {
  const level = studio.page.locator("[data-meter-rms]").nth(2);
  // Measures the picture itself, as the meter is drawn on a canvas outside its own element: it
  // counts the pixels with any opacity in the meter's column.
  const height = () =>
    level.evaluate((meter) => {
      const { left } = meter.getBoundingClientRect();
      const canvases = [...meter.closest(".mix-strips")!.querySelectorAll("canvas")];
      const picture = canvases.findLast((canvas) => canvas.getBoundingClientRect().left <= left)!;
      const shown = picture.getBoundingClientRect();
      // A canvas may have fewer pixels than its width on the page, so the offset is scaled: 50 of
      // 1034 on 103 pixels gives column 5.
      const column = Math.round(((left - shown.left) * picture.width) / shown.width);
      const { data } = picture.getContext("2d")!.getImageData(column, 0, 1, picture.height);
      return data.filter((value, index) => index % 4 === 3 && value > 0).length;
    });
  await probe("setLevels(() => 0.5)");
  await expect.poll(height).toBeGreaterThan(10);
  await studio.page.addStyleTag({ content: ".mix-viewport { max-width: 50px }" });
  // Silence must not come before the strip counts as out of sight, or the meter would sink while
  // seen and the case wouldn't be tested.
  await studio.page.locator("[data-out-of-sight] [data-meter-rms]").last().waitFor({ state: "attached" });
  await probe("setLevels(() => 0)");
  // Hidden meters skip ticks while the master has a level, but sink once it is silent. Exactly 0
  // can be reached because smoothMeterPosition snaps tiny positions to 0.
  await expect.poll(height).toBe(0);
});

test("the strip of a track that is selected elsewhere comes into view", async () => {
  await studio.page.addStyleTag({ content: ".mix-viewport { max-width: 120px }" });
  const strips = studio.page.locator(".mix-viewport");
  await probe(`select("${tracks[0]!.id}")`);
  await strips.evaluate((viewport) => viewport.scrollTo({ left: 0 }));
  await probe(`select("${tracks[2]!.id}")`);
  const isShown = () =>
    strips.evaluate((viewport, id) => {
      const { left, right } = viewport.querySelector(`[data-track-id="${id}"]`)!.getBoundingClientRect();
      const seen = viewport.getBoundingClientRect();
      return left >= seen.left && right <= seen.right;
    }, tracks[2]!.id);
  await expect.poll(isShown).toBe(true);
});

test("a narrow mixer shows the whole of what it says without tracks", async () => {
  const id = uuid("c", projects);
  await probe(`open(${JSON.stringify({ ...testSnapshot({ tracks: [] }, { id }), projectId: id })})`);
  const message = studio.page.getByText("Channel strips appear here");
  await message.waitFor();
  await studio.page.setViewportSize({ width: 420, height: 900 });
  const master = (await studio.page.locator(".mix-master").boundingBox())!;
  const { x, width } = (await message.boundingBox())!;
  // The message has to end before the master strip begins, or the two would overlap.
  expect(x + width).toBeLessThanOrEqual(master.x);
  await studio.page.setViewportSize({ width: 1440, height: 900 });
});

test("Tab goes to the first strip that is seen whole", async () => {
  const { page } = studio;
  await page.locator("[data-mix-track-viewport]").evaluate((strips: HTMLElement) => {
    strips.style.maxWidth = "240px";
    // 40 pixels cut off the left of the first strip, so track 2 is the first that is seen whole.
    strips.scrollLeft = 40;
    const before = document.createElement("button");
    strips.parentElement!.before(before);
    before.focus();
  });
  await page.keyboard.press("Tab");
  const focused = await page.evaluate("document.activeElement.closest('[data-track-id]')?.dataset.trackId");
  expect(focused).toBe(tracks[1]!.id);
});
