/*
 * Renders short plans with a whole engine and measures the sound that comes out, to check faders,
 * effects, shared buses, latency and failures. `humEngine` gives each track a frequency of its
 * own, so that `levels` can take the finished mix apart again; `clickEngine` plays a single click,
 * whose place and height show delays and gains. Both return an engine that is already playing.
 * Each `listen` goes on where the one before stopped, so the order of commands and listening is
 * part of each test.
 */
import type { PlaybackPlanTrack, TrackMixParams } from "@corvane/agent/audioEngine";
import { describe, expect, test } from "vitest";
import { decibels } from "../dsp/testing/levels.ts";
import { descriptorOf } from "../effects/testing/descriptorOf.ts";
import { AudioEngine } from "./engine.ts";
import { preparePlan } from "./plan/preparePlan.ts";
import { sampleOn, synthOn } from "./testing/commands.ts";
import { firstDifference, levelAt, loudestClick, onsetOf, peakBetween } from "./testing/measure.ts";
import { planOf, region, samplerNote, synthNote, trackOf } from "./testing/plans.ts";
import { CONFIG, engineWith, listen, RATE, type Sound, start } from "./testing/playing.ts";
import { clickAt, humming } from "./testing/samples.ts";

/**
 * Over the 0.9 seconds that `levels` measures of a one-second sound these make 90, 225 and 540
 * whole cycles, which keeps one hum out of the reading of another.
 */
const HUMS = [100, 250, 600];

/** Tracks that hum at 100, 250 and 600 Hz, each at half of full scale. */
function humEngine(...mixes: readonly Partial<PlaybackPlanTrack>[]) {
  const engine = engineWith(null);
  // All three hums are loaded, however few tracks are asked for. Track and sample share a number,
  // so track 2 plays sample 2.
  for (const [index, hz] of HUMS.entries()) engine.addSample(humming(index + 1, hz, 10));
  const tracks = mixes.map((mix, index) => trackOf(index + 1, [region(index + 1, 0, 8)], mix));
  engine.setPlan(preparePlan(planOf(tracks), RATE));
  engine.apply(start());
  return engine;
}

/** How loud each track is on the left and on the right; 0.5 is as it was recorded. */
function levels({ left, right }: Sound, tracks: number): number[][] {
  // Leaves out the first tenth of a second, so that fades at the start don't count. Rounding to
  // thousandths lets the tests compare with `toEqual`.
  return HUMS.slice(0, tracks).map((hz) =>
    [left, right].map((side) => Math.round(1000 * levelAt(side, hz, RATE, RATE / 10, side.length)) / 1000),
  );
}

test("a track that stands in the middle at unity is heard as it was recorded, to the bit", () => {
  const { left, right } = listen(humEngine({}), 1);
  const recorded = humming(1, HUMS[0], 1).channels[0];
  expect(left).toEqual(recorded);
  expect(right).toEqual(recorded);
});

test.each([-1, -0.5, 0.25, 1])("at pan %d a track keeps its power and goes to its side", (pan) => {
  const [[left, right]] = levels(listen(humEngine({ pan }), 1), 1);
  // In the middle both sides are at 0.5, which makes a power of 0.25 + 0.25 = 0.5. At either end
  // one side has to carry it alone, at about 0.707.
  expect(left ** 2 + right ** 2).toBeCloseTo(0.5, 2);
  // The angle between the sides runs from 0 at the left to a right angle at the right, which this
  // maps to -1 to 1. Pan 0.25 is 56.25 degrees: 56.25 / 45 - 1 = 0.25.
  expect(Math.atan2(right, left) / (Math.PI / 4) - 1).toBeCloseTo(pan, 2);
});

// Each row has the mixers of three tracks and the levels expected on the left; a track at unity
// reads 0.5. In the last row mute wins over solo on the same track, yet its solo still silences
// the other two.
test.each<[Partial<TrackMixParams>[], number[]]>([
  [
    [{ gain: 0.5 }, { gain: 0 }, {}],
    [0.25, 0, 0.5],
  ],
  [
    [{ mute: true }, {}, {}],
    [0, 0.5, 0.5],
  ],
  [
    [{ solo: true }, {}, { solo: true }],
    [0.5, 0, 0.5],
  ],
  [
    [{ solo: true, mute: true }, {}, {}],
    [0, 0, 0],
  ],
])("mixers at %j", (mixes, heard) => {
  expect(levels(listen(humEngine(...mixes), 1), 3).map(([left]) => left)).toEqual(heard);
});

describe("a mixer that is moved while it plays", () => {
  // The hum is at 0.5, so gain 0.1 leaves 0.05 on both sides, and pan 1 moves the full power to
  // the right: 0.5 × √2, about 0.707.
  test.each<[string, Partial<TrackMixParams>, number[]]>([
    ["gain", { gain: 0.1 }, [0.05, 0.05]],
    ["pan", { pan: 1 }, [0, Math.round(500 * Math.SQRT2) / 1000]],
    ["mute", { mute: true }, [0, 0]],
  ])("changes its %s without a click", (_, mix, heard) => {
    const engine = humEngine({});
    // Stops about 50.13 cycles into the 100 Hz hum, away from a zero crossing, where a sudden
    // change of level would make a click. The command then asks for no ramp at all, so the engine
    // has to smooth the change itself.
    listen(engine, 0.5013);
    engine.apply({ type: "set_track_params", trackId: 1, rampMs: 0, ...mix });
    const sound = listen(engine, 1);
    expect(levels(sound, 1)).toEqual([heard]);
    expect(loudestClick(sound)).toBeLessThan(-60);
  });

  // The gain of 0.2 set live outlasts the plan's 0.8, giving 0.5 × 0.2 = 0.1. Once the track has
  // been removed, the same plan creates it anew, and its 0.8 counts: 0.4.
  test("keeps its place when the plan is replaced, until the track is another one", () => {
    const engine = humEngine({ gain: 1 });
    engine.apply({ type: "set_track_params", trackId: 1, gain: 0.2 });
    const again = preparePlan(planOf([trackOf(1, [region(1, 0, 8)], { gain: 0.8 })]), RATE);
    engine.setPlan(again);
    expect(levels(listen(engine, 1), 1)).toEqual([[0.1, 0.1]]);
    engine.apply({ type: "remove_track", trackId: 1 });
    engine.setPlan(again);
    expect(levels(listen(engine, 1), 1)).toEqual([[0.4, 0.4]]);
  });
});

test.each([
  ["synthesizer", synthNote],
  ["sampler", (pitch: number, start: number, length: number) => samplerNote(1, pitch, start, length)],
])("a %s's note is heard to its end, however many notes muted tracks play meanwhile", (_, note) => {
  // Nine muted notes compete for four voices, and all begin after the note that is listened to. If
  // they took voices, that note would be cut short.
  const muted = [2, 3, 4].map((id) => trackOf(id, [note(48, 1, 7), note(52, 1, 7), note(55, 2, 6)], { mute: true }));
  const song = [trackOf(1, [note(60, 0, 8)]), ...muted];
  const [alone, among] = [song.slice(0, 1), song].map((tracks) => {
    const engine = new AudioEngine({ ...CONFIG, maxVoices: 4, maxSynthVoices: 4 });
    engine.addSample(humming(1, 250, 10));
    engine.setPlan(preparePlan(planOf(tracks), RATE));
    engine.apply(start());
    return listen(engine, 2);
  });
  // Makes sure that the note still sounds near the end; two silent renderings would be equal as
  // well.
  expect(peakBetween(alone, 1.5, 2)).toBeGreaterThan(0.01);
  expect(firstDifference(alone, among)).toBe(-1);
});

test("the master turns down the project, but neither a preview nor the calibration tone", () => {
  const engine = humEngine({});
  engine.apply({ type: "set_master", gain: 0 });
  // The first tenth of a second is left out, as the master may still be fading down.
  expect(peakBetween(listen(engine, 0.5), 0.1, 0.5)).toBe(0);
  engine.apply({ type: "set_calibration", enabled: true, frequencyHz: 250, gain: 0.3 });
  const timing = { tempo: 120, timeSignature: { numerator: 4, denominator: 4 }, quantize: "now", loop: false } as const;
  engine.apply({ type: "preview_start", previewId: "fb-1", ...timing }, humming(0, 600, 5));
  // The rows tell the three sources apart by frequency: the project at 100 Hz is gone, the tone at
  // 250 Hz has its gain of 0.3, and the previewed file at 600 Hz is as loud as it was recorded.
  expect(levels(listen(engine, 1), 3)).toEqual([
    [0, 0],
    [0.3, 0.3],
    [0.5, 0.5],
  ]);
});

describe("effects", () => {
  // Fully wet, an inserted delay lets only the echo through. The feedback is so low that a second
  // echo hardly counts.
  const echo = { wet: 1, timeSeconds: 0.25, feedback: 0.01 };

  function clickEngine(...tracks: readonly Partial<PlaybackPlanTrack>[]) {
    const engine = engineWith(null);
    engine.addSample(clickAt(1, 0.1, 1));
    engine.setPlan(
      preparePlan(planOf(tracks.map((fields, index) => trackOf(index + 1, [region(1, 0, 1)], fields))), RATE),
    );
    engine.apply(start());
    return engine;
  }

  test("a send leaves the track as it is and follows its fader", () => {
    const sends = [descriptorOf("delay", { ...echo, wet: 0.5, route: "send" })];
    const { left } = listen(clickEngine({ effects: sends, gain: 0.5 }), 0.5);
    // The click at 0.1 s is halved by the fader alone. Its echo 0.25 s later is halved by the
    // fader and again by the wet level: 1 × 0.5 × 0.5 = 0.25.
    expect([left[0.1 * RATE], left[0.35 * RATE]]).toEqual([0.5, 0.25]);
    const muted = listen(clickEngine({ effects: sends, mute: true }), 0.5);
    expect(peakBetween(muted, 0, 0.5)).toBe(0);
  });

  test("two tracks on one bus keep the echoes that each of them is set to", () => {
    const sends = [0.25, 0.3].map((timeSeconds) => [descriptorOf("delay", { ...echo, timeSeconds, route: "send" })]);
    const engine = clickEngine({ effects: sends[0] }, { effects: sends[1] });
    const { left } = listen(engine, 0.5);
    // Both dry clicks fall together and make 2. If the tracks shared one delay time, their echoes
    // would also coincide, instead of reading 1 at 0.35 s and 1 at 0.4 s.
    expect([left[0.1 * RATE], left[0.35 * RATE], left[0.4 * RATE]]).toEqual([2, 1, 1]);
  });

  test("tracks stay together to the frame, whatever their effects hold them back by", () => {
    // With no wet part the distortion only holds its track back. The tracks are panned apart, so
    // that each side shows the onset of one of them.
    const slow = descriptorOf("distortion", { wet: 0, quality: 1 });
    const engine = clickEngine({ effects: [slow], pan: -1 }, { pan: 1 });
    const together = listen(engine, 0.5);
    expect(onsetOf(together.left)).toBe(0.1 * RATE + engine.latencyFrames);
    expect(onsetOf(together.right)).toBe(onsetOf(together.left));

    // As the studio plans for it.
    const latencySamples = 6;
    // The plan already holds the second track back by the 6 frames that the first one is late. The
    // result must equal the unplanned one, so the engine may not add its own delay on top.
    const planned = clickEngine({ effects: [slow], pan: -1, latencySamples }, { pan: 1, pdcDelaySeconds: 6 / RATE });
    expect(listen(planned, 0.5)).toEqual(together);
    planned.apply({ type: "set_effect", trackId: 1, slot: 0, effect: null });
    planned.apply(start());
    const { left, right } = listen(planned, 0.5);
    expect(onsetOf(left)).toBe(onsetOf(right));

    // The clips of the slow track are deleted. The metronome and the next take go by what the engine says.
    const alone = clickEngine({ effects: [slow], latencySamples }, { pdcDelaySeconds: 6 / RATE });
    alone.setPlan(preparePlan(planOf([trackOf(2, [region(1, 0, 1)])]), RATE));
    alone.apply(start());
    expect(onsetOf(listen(alone, 0.5).left)).toBe(0.1 * RATE + alone.latencyFrames);
  });

  test("what was changed live survives a plan, but an effect of another kind comes with it", () => {
    const engine = clickEngine({ effects: [descriptorOf("delay", echo)] });
    engine.apply({
      type: "set_effect",
      trackId: 1,
      slot: 0,
      effect: descriptorOf("delay", { ...echo, timeSeconds: 0.2 }),
    });
    const planWith = (kind: "delay" | "eq") =>
      preparePlan(planOf([trackOf(1, [region(1, 0, 1)], { effects: [descriptorOf(kind, {})] })]), RATE);
    engine.setPlan(planWith("delay"));
    engine.apply(start());
    // The click at 0.1 s is heard only as an echo, 0.2 s later. That is the time set live, not the
    // one in the new plan.
    expect(onsetOf(listen(engine, 0.512).left)).toBe(0.3 * RATE);
    engine.setPlan(planWith("eq"));
    engine.apply(start());
    expect(onsetOf(listen(engine, 0.5).left)).toBe(0.1 * RATE);
  });

  test.each([null, descriptorOf("reverb", { wet: 1 }), descriptorOf("limiter", { mode: 1 })])(
    "a slot that gets another effect while it sounds makes no click",
    (effect) => {
      const engine = humEngine({ effects: [descriptorOf("filter", { cutoffHz: 150 })] });
      const before = listen(engine, 0.5);
      expect(engine.apply({ type: "set_effect", trackId: 1, slot: 0, effect })).toBe(true);
      expect(loudestClick(listen(engine, 0.5))).toBeLessThan(-60);
      // The hum was loud before the swap, so the missing click isn't due to silence.
      expect(decibels(peakBetween(before, 0.1, 0.5))).toBeGreaterThan(-12);
    },
  );
});

test("a tail on a shared bus fades out when its effect is taken away", () => {
  const effects = [descriptorOf("reverb", { wet: 1, decaySeconds: 8, dampingHz: 500, route: "send" })];
  const engine = humEngine({ effects });
  listen(engine, 0.5);
  engine.apply({ type: "set_transport", playing: false });
  listen(engine, 0.5);
  engine.apply({ type: "set_effect", trackId: 1, slot: 0, effect: null });
  const sound = listen(engine, 0.5);
  // The transport has stood still for half a second, so only the reverb's tail is left. It must
  // still be there in the first 10 ms and be gone after 100 ms, which is a fade and not a cut.
  expect(peakBetween(sound, 0, 0.01)).toBeGreaterThan(0.01);
  expect(peakBetween(sound, 0.1, 0.5)).toBe(0);
  expect(loudestClick(sound)).toBeLessThan(-60);
});

test("a track that fails is silent for a moment, while the others go on", () => {
  const failures: unknown[] = [];
  const engine = engineWith(null, { onTrackFailure: (...failure) => failures.push(failure) });
  engine.addSample(humming(1, 220, 10));
  engine.apply({ type: "note_on", layer: sampleOn(1, { trackId: 2 }) });
  engine.apply(synthOn(1));
  const preFx = {
    write() {
      throw new Error("broken");
    },
  };
  // The tap throws whenever track 1 is rendered, while the hum on track 2 goes on. With
  // `onTrackFailure` given, each error is reported and counted; the strict engine below has no
  // such callback and throws it on.
  engine.tracks.get(1).taps = { preFx };
  const { left } = listen(engine, 0.5);
  expect(levelAt(left, 220, RATE)).toBeCloseTo(0.5, 1);
  expect(failures[0]).toEqual([1, new Error("broken")]);
  expect(engine.describe().nonFiniteOutputCount).toBe(failures.length);
  engine.tracks.get(1).taps = {};
  engine.apply(synthOn(2, 69));
  expect(levelAt(listen(engine, 0.5).left, 440, RATE)).toBeGreaterThan(0.1);

  // A file would lack the track without a word.
  const strict = engineWith(null);
  strict.tracks.get(1).taps = { preFx };
  expect(() => listen(strict, 0.1)).toThrow("broken");
});

test("a sound that is no number is silenced and counted, and the next note is heard again", () => {
  const engine = humEngine({});
  const { channels } = engine.samples.get(1)!;
  // Writes into the buffer that the engine itself plays from, so 10 ms of the running hum turn
  // into NaN. The later `start(1)` begins behind that stretch.
  channels[0].fill(Number.NaN, 0.2 * RATE, 0.21 * RATE);
  const { left } = listen(engine, 0.5);
  expect(left.every(Number.isFinite)).toBe(true);
  expect(engine.describe().nonFiniteOutputCount).toBeGreaterThan(0);
  engine.apply(start(1));
  expect(peakBetween(listen(engine, 0.3), 0.1, 0.3)).toBeCloseTo(0.5);
});
