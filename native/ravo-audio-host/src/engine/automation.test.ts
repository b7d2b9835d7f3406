/*
 * Plays short songs through an engine and measures the sound, to see that automation reaches the
 * right level at the right moment. Lanes go into a plan, the plan into an engine that is started,
 * and each listen takes the next stretch of sound from it. The engine keeps its state between
 * listens, so the order of commands and listens in a test is the course of events. Lanes count in
 * beats, listens in seconds, and a beat is half a second.
 */
import type {
  EffectDescriptor,
  PlaybackAutomationLane,
  PlaybackAutomationTarget,
  PlaybackPlanTrack,
} from "@corvane/agent/audioEngine";
import { describe, expect, test } from "vitest";
import { decibels } from "../dsp/testing/levels.ts";
import { descriptorOf } from "../effects/testing/descriptorOf.ts";
import { preparePlan } from "./plan/preparePlan.ts";
import { synthOn } from "./testing/commands.ts";
import { firstDifference, levelAt, loudestClick, peakBetween } from "./testing/measure.ts";
import { planOf, region, samplerNote, synthNote, synthProgram, trackOf } from "./testing/plans.ts";
import { engineWith, listen, RATE, type Sound, start } from "./testing/playing.ts";
import { humming } from "./testing/samples.ts";
import { AUTOMATION_FRAMES } from "./track/automation.ts";

const trackId = "track-1";
/**
 * The curve belongs to the stretch that begins at its point, so the last point needs none.
 */
type Points = [timeBeats: number, value: number, curveToNext?: "linear" | "step"][];

/**
 * The id is made from the target, so a volume lane is "lane-track-track-1-volume", and lanes for
 * different parameters of a track don't collide. The master's lane belongs to no track.
 */
function lane(target: PlaybackAutomationTarget, points: Points): PlaybackAutomationLane {
  return {
    laneId: `lane-${Object.values(target).join("-").replaceAll(".", "-")}`,
    trackId: target.kind === "master" ? null : trackId,
    target,
    points: points.map(([timeBeats, value, curveToNext]) => ({ timeBeats, value, curveToNext })),
  };
}

/** Hums at 220 Hz and half of full scale, unless the track has something else to play. */
function engineFor(lanes: readonly PlaybackAutomationLane[], track: PlaybackPlanTrack = trackOf(1, [region(1, 0, 8)])) {
  // The sample is there before the plan that plays it, and the start comes last. The plan is
  // prepared for the same rate at which the tests measure.
  const engine = engineWith(null);
  engine.addSample(humming(1, 220, 10));
  engine.setPlan(preparePlan(planOf([track], { automationLanes: [...lanes] }), RATE));
  engine.apply(start());
  return engine;
}

/** In dB next to the recording, at a moment of the song. A beat lasts half a second. */
function levelAround({ left }: Sound, beat: number, hz = 220): number {
  // Counted from the beginning of the sound that is passed in. After an earlier listen, beat 1 is
  // therefore half a second into the new stretch, wherever the song is by then.
  const frame = (beat / 2) * RATE;
  // Doubled because the hum has a level of 0.5, which should read as 0 dB.
  return decibels(2 * levelAt(left, hz, RATE, Math.max(0, frame - 480), frame + 480));
}

const volume = { kind: "track", trackId, param: "volume" } as const;
const master = { kind: "master", param: "gain" } as const;

test.each([volume, master])("$kind levels move in decibels, from point to point", (target) => {
  const sound = listen(
    engineFor([
      lane(target, [
        [0, 0, "step"],
        [2, -3, "linear"],
        [6, -12],
      ]),
    ]),
    4,
  );
  // From beat 2 to 6 the level falls by 9 dB, or 2.25 dB a beat: two beats in, at beat 4, it is -3
  // - 4.5 = -7.5 dB.
  for (const [beat, db] of [
    [0.5, 0],
    [1.9, 0],
    [2.1, -3.2],
    [4, -7.5],
    [5, -9.75],
    [7, -12],
  ]) {
    // A precision of 0.9 allows about 0.06 dB.
    expect(levelAround(sound, beat)).toBeCloseTo(db, 0.9);
  }
  // The jump from 0 to -3 dB on beat 2 has to be smoothed as well, or it would show here.
  expect(loudestClick(sound)).toBeLessThan(-60);
});

test("the lowest level is silence", () => {
  const sound = listen(
    engineFor([
      lane(volume, [
        [0, 0, "step"],
        [1, -70],
      ]),
    ]),
    1,
  );
  // Exactly zero, not merely faint: a true -70 dB would still leave a peak of about 0.00016.
  expect(peakBetween(sound, 0.5, 1)).toBe(0);
});

test.each([volume, master])("a $kind level is as exact behind an effect that takes its time", (target) => {
  const points: Points = [
    [0, 0, "step"],
    [1, -70],
  ];
  // The frame of the last sample that isn't zero, less the delay that the engine reports, so that
  // both engines are compared in song time.
  const end = (effects: readonly EffectDescriptor[]) => {
    const engine = engineFor([lane(target, points)], trackOf(1, [region(1, 0, 8)], { effects }));
    const { left } = listen(engine, 1);
    return left.findLastIndex((sample) => sample !== 0) - engine.latencyFrames;
  };
  const limiter = descriptorOf("limiter", { mode: 1, lookaheadMs: 5 });
  // The limiter holds the sound back by its lookahead. A level that didn't wait along with it
  // would cut the song about 5 ms too early, and the two ends would differ by that much.
  expect(Math.abs(end([limiter]) - end([]))).toBeLessThan(AUTOMATION_FRAMES);
});

test.each([volume, master])("a loop that begins with the $kind turned down begins so each time", (target) => {
  const points: Points = [
    [0, -70, "step"],
    [1, 0],
  ];
  const engine = engineFor([lane(target, points)]);
  engine.apply({ type: "set_loop_region", enabled: true, startBeats: 0, endBeats: 2 });
  const sound = listen(engine, 1.4);
  // The loop of two beats lasts one second, so the stretch from 1 second on is its beginning
  // again, where the lane is back at its lowest.
  expect(peakBetween(sound, 0.5, 0.9)).toBeGreaterThan(0.4);
  expect(peakBetween(sound, 1, 1.4)).toBe(0);
});

test("a level that changes where a loop ends leaves the loop alone", () => {
  // One lane drops to silence on the very beat where the loop jumps back, the other never moves.
  // As that beat is never played, the two have to agree sample for sample through more than two
  // rounds.
  const [changing, even] = [
    [
      [0, 0, "step"],
      [1, -70],
    ],
    [[0, 0]],
  ].map((points) => {
    const engine = engineFor([lane(volume, points as Points), lane(master, points as Points)]);
    engine.apply({ type: "set_loop_region", enabled: true, startBeats: 0, endBeats: 1 });
    return listen(engine, 1.4);
  });
  expect(firstDifference(changing!, even!)).toBe(-1);
});

test("pan goes from side to side at constant power", () => {
  const { left, right } = listen(
    engineFor([
      lane({ kind: "track", trackId, param: "pan" }, [
        [0, -1],
        [4, 1],
      ]),
    ]),
    2.2,
  );
  const at = (side: Float32Array, beat: number) =>
    levelAt(side, 220, RATE, (beat / 2) * RATE - 480, (beat / 2) * RATE + 480);
  // At the far left the hum of 0.5 grows by the root of 2 to 0.707 while the right falls silent,
  // which keeps the sum of the squares the same as with 0.5 on both sides.
  expect(at(left, 0.1)).toBeCloseTo(Math.SQRT1_2, 1);
  expect(at(left, 2)).toBeCloseTo(at(right, 2), 1);
  expect([at(left, 4.2), at(right, 4.2)]).toEqual([expect.closeTo(0, 2), expect.closeTo(Math.SQRT1_2, 2)]);
});

test("effects are moved in their own units, frequencies by equal ratios", () => {
  // The empty first slot counts, so the filter is in slot 1. Its own cutoff is far above the hum
  // and would show if the lane were not heard.
  const effects = [null, descriptorOf("filter", { cutoffHz: 20_000, slopeDbOct: 12 })];
  const target = { kind: "effect", trackId, slot: 1, param: "cutoffHz" } as const;
  const track = trackOf(1, [region(1, 0, 8)], { effects });
  const sound = listen(
    engineFor(
      [
        lane(target, [
          [0, 55],
          [8, 3520],
        ]),
      ],
      track,
    ),
    4,
  );
  // Half way between 55 and 3520 Hz lies 440 Hz, a quarter of it 155.6 Hz.
  const expected = (cutoff: number) => {
    // A filter that stands still at this cutoff, in an engine without lanes, serves as the
    // measure, so the test needs no formula for the response.
    const still = trackOf(1, [region(1, 0, 8)], { effects: [descriptorOf("filter", { cutoffHz: cutoff })] });
    return levelAround(listen(engineFor([], still), 0.6), 1);
  };
  expect(levelAround(sound, 2)).toBeCloseTo(expected(155.6), 0);
  expect(levelAround(sound, 4)).toBeCloseTo(expected(440), 0);
});

test("what is moved stays so when its effect is replaced, and from one start to the next", () => {
  const effects = [descriptorOf("reverb", { wet: 1 }), descriptorOf("filter", { mode: "lowpass" })];
  // Each lane has a single point at the beginning. Nothing later in the song sets the value again,
  // so the engine itself has to remember it.
  const lanes = [
    lane({ kind: "effect", trackId, slot: 0, param: "wet" }, [[0, 0]]),
    lane({ kind: "effect", trackId, slot: 1, param: "cutoffHz" }, [[0, 20]]),
  ];
  const engine = engineFor(lanes, trackOf(1, [region(1, 0, 8)], { effects }));
  const isLow = () => expect(levelAround(listen(engine, 1), 1)).toBeLessThan(-30);
  isLow();
  engine.apply({ type: "set_effect", trackId: 1, slot: 1, effect: null });
  // The new filter arrives with the cutoff from its own descriptor, which must not win over the
  // lane.
  engine.apply({ type: "set_effect", trackId: 1, slot: 1, effect: effects[1] });
  isLow();
  engine.apply({ type: "set_transport", playing: false });
  listen(engine, 5);
  engine.apply(start());
  isLow();
});

test.each([
  { moved: descriptorOf("reverb", { wet: 1 }), param: "wet", value: 0, next: descriptorOf("eq", { lowDb: -18 }) },
  { moved: descriptorOf("compressor", {}), param: "thresholdDb", value: -60, next: descriptorOf("limiter", {}) },
])("$next.kind that takes the slot of a moved $moved.kind sounds as it is set", ({ moved, param, value, next }) => {
  // The lane names a slot and a parameter but not a kind, so a value meant for the old effect
  // could land on the one that takes its place.
  const track = (effect: EffectDescriptor) => trackOf(1, [region(1, 0, 8)], { effects: [effect] });
  const engine = engineFor([lane({ kind: "effect", trackId, slot: 0, param }, [[0, value]])], track(moved));
  listen(engine, 0.5);
  engine.apply({ type: "set_effect", trackId: 1, slot: 0, effect: next });
  // Measured in an engine that has had the new effect from the beginning and no lanes.
  const expected = levelAround(listen(engineFor([], track(next)), 1), 1);
  expect(levelAround(listen(engine, 1), 1)).toBeCloseTo(expected, 0);
  // The plan catches up with the change and drops the lane; that must not alter the sound either.
  engine.setPlan(preparePlan(planOf([track(next)]), RATE));
  expect(levelAround(listen(engine, 1), 1)).toBeCloseTo(expected, 0);
});

test("a filter has closed by the beat on which it closes", () => {
  const effects = [descriptorOf("filter", { mode: "highpass" })];
  // Beat 2.51 is at 1.255 seconds, where the second measurement begins. The cutoff has to arrive
  // by then, not set out from there, for the hum at 220 Hz to be gone.
  const points: Points = [
    [0, 20, "step"],
    [2.51, 5000],
  ];
  const target = { kind: "effect", trackId, slot: 0, param: "cutoffHz" } as const;
  const sound = listen(engineFor([lane(target, points)], trackOf(1, [region(1, 0, 8)], { effects })), 1.5);
  expect(peakBetween(sound, 1.2, 1.24)).toBeGreaterThan(0.4);
  expect(peakBetween(sound, 1.255, 1.265)).toBeLessThan(0.01);
});

test("a hit on the beat from which nothing more goes to a shared bus has no echo", () => {
  // The lane is what opens the send here, since a wet of 0 also makes the descriptor's send level
  // 0.
  const effects = [descriptorOf("delay", { wet: 0, timeSeconds: 0.25, feedback: 0.01, route: "send" })];
  const target = { kind: "effect", trackId, slot: 0, param: "sendLevel" } as const;
  const track = trackOf(1, [samplerNote(1, 60, 2.51)], { effects });
  const [changing, even] = [
    [
      [0, 1, "step"],
      [2.51, 0],
    ],
    [[0, 0]],
  ].map((points) => listen(engineFor([lane(target, points as Points)], track), 2));
  // If the send were still closing when the hit begins, a trace of it would return a quarter of a
  // second later, well within the two seconds compared.
  expect(firstDifference(changing!, even!)).toBe(-1);
});

test("how much a track gives to a shared bus can be moved too", () => {
  const effects = [descriptorOf("delay", { wet: 0, timeSeconds: 0.5, feedback: 0.01, route: "send" })];
  const target = { kind: "effect", trackId, slot: 0, param: "sendLevel" } as const;
  const track = trackOf(1, [region(1, 0, 0.5)], { effects });
  const sound = listen(engineFor([lane(target, [[0, 0.5]])], track), 1);
  // At beat 1.5, or 0.75 seconds, the echo is heard alone, and half of the sound was sent: -6 dB.
  expect(levelAround(sound, 1.5)).toBeCloseTo(-6, 0);

  // The send opens all at once in the middle of the hum, and the echo of that edge must not click.
  const opened = lane(target, [
    [0, 0, "step"],
    [1.001, 1],
  ]);
  expect(loudestClick(listen(engineFor([opened], trackOf(1, [region(1, 0, 8)], { effects })), 1.5))).toBeLessThan(-60);
});

describe("instruments", () => {
  const saw = synthProgram({
    masterLevel: 0.5,
    oscA: { level: 1, source: { mode: "synth", waveformPosition: 2 } },
    amp: { envelope: { attackMs: 5, sustain: 1 } },
    filter: { enabled: true, cutoffHz: 18_000 },
  });
  // Note 57 is the A at 220 Hz, so the tests can measure its fundamental there and its tenth
  // harmonic at 2200 Hz.
  const held = trackOf(1, [synthNote(57, 0, 8, 127)], { instrument: saw });

  test("a synthesizer's filter opens", () => {
    const target = { kind: "instrument", trackId, param: "filter.cutoffHz" } as const;
    const sound = listen(
      engineFor(
        [
          lane(target, [
            [0, 100],
            [4, 6400],
          ]),
        ],
        held,
      ),
      2.2,
    );
    const plain = listen(engineFor([], held), 2.2);
    // By beat 0.5 the cutoff has risen from 100 to about 168 Hz, far below the harmonic at 2200
    // Hz. After beat 4 it rests at 6400 Hz, well above it, and the filter should no longer matter.
    expect(levelAround(sound, 0.5, 2200)).toBeLessThan(levelAround(plain, 0.5, 2200) - 30);
    expect(levelAround(sound, 4.2, 2200)).toBeCloseTo(levelAround(plain, 4.2, 2200), 0);
  });

  test.each([7, 10])("controller %d turns the instrument down by its part of 127", (controller) => {
    const target = { kind: "midi", trackId, controller } as const;
    const sound = listen(
      engineFor(
        [
          lane(target, [
            [0, 127, "step"],
            [2, 63.5],
          ]),
        ],
        held,
      ),
      1.5,
    );
    // 63.5 of 127 is one half, or -6 dB. Taking the difference leaves out how loud the synthesizer
    // is by itself.
    expect(levelAround(sound, 2.5) - levelAround(sound, 1.5)).toBeCloseTo(-6, 1);
  });

  test("a sampler's level, from the first hit on", () => {
    const target = { kind: "instrument", trackId, param: "levelDb" } as const;
    const track = trackOf(1, [samplerNote(1, 60, 0, 8)]);
    const sound = listen(
      engineFor(
        [
          lane(target, [
            [0, 0, "step"],
            [2, -12],
          ]),
        ],
        track,
      ),
      1.5,
    );
    expect(levelAround(sound, 2.5) - levelAround(sound, 1.5)).toBeCloseTo(-12, 1);
    const quiet = listen(engineFor([lane(target, [[0, -20]])], track), 0.5);
    // A level that glided down from 0 dB after the start would make the first 10 ms louder than
    // the rest.
    expect(peakBetween(quiet, 0, 0.01)).toBeLessThan(1.01 * peakBetween(quiet, 0.1, 0.2));
  });

  // The two cases drop by the same amount: 8 of 127 is about -24 dB.
  test.each([
    ["a sampler's level", { kind: "instrument", trackId, param: "levelDb" } as const, 0, -24],
    ["the channel's volume", { kind: "midi", trackId, controller: 7 } as const, 127, 8],
  ])("%s is turned down by the beat on which it changes", (_, target, loud, quiet) => {
    const points: Points = [
      [0, loud, "step"],
      [2.51, quiet],
    ];
    const sound = listen(engineFor([lane(target, points)], trackOf(1, [samplerNote(1, 60, 0, 8)])), 1.5);
    // The first window opens on the beat itself, at 1.255 seconds, so the level must have arrived
    // by then. One percent is left for the hum's own ripple.
    expect(peakBetween(sound, 1.255, 1.265)).toBeLessThan(1.01 * peakBetween(sound, 1.4, 1.5));
  });

  test("the channel's volume is there for the first note also when playback begins amid the song", () => {
    const target = { kind: "midi", trackId, controller: 7 } as const;
    const points: Points = [
      [0, 127, "step"],
      [2, 8],
    ];
    const engine = engineFor([lane(target, points)], trackOf(1, [samplerNote(1, 60, 2, 8)]));
    // As the studio does with every start.
    engine.apply({ type: "set_synthetic_source", trackId: 1, enabled: false, gain: 0 });
    // The engine was already started at beat 0, but no sound has been taken yet, so this start
    // decides where the song is first heard. The note and the drop to 8 both fall on its beat 2.
    engine.apply(start(2));
    const sound = listen(engine, 0.5);
    expect(peakBetween(sound, 0, 0.01)).toBeLessThan(1.01 * peakBetween(sound, 0.1, 0.2));
  });

  test("a sampler's attack, with the note on whose beat it changes", () => {
    const target = { kind: "instrument", trackId, param: "attack" } as const;
    // Seldom does a beat begin with one of the engine's steps.
    const track = trackOf(1, [samplerNote(1, 60, 0.51), samplerNote(1, 60, 2.51)]);
    // The value changes exactly with each note. A note that took the value from just before its
    // beat would have the other one's attack, and both expectations would fail.
    const points: Points = [
      [0, 0.5, "step"],
      [0.51, 1, "step"],
      [2.51, 0.5],
    ];
    const sound = listen(engineFor([lane(target, points)], track), 1.5);
    // The notes begin at 0.255 and 1.255 seconds. With an attack of 1 the first is still nearly
    // silent after 45 ms, while the second, with 0.5, is clearly there.
    expect(peakBetween(sound, 0.26, 0.3)).toBeLessThan(0.01);
    expect(peakBetween(sound, 1.26, 1.3)).toBeGreaterThan(0.1);
  });
});

test("a level that is no longer automated goes back to the plan's, and one set by hand is heard when it stops", () => {
  const engine = engineFor([lane(volume, [[0, -20]])]);
  expect(levelAround(listen(engine, 0.5), 0.5)).toBeCloseTo(-20, 1);
  engine.apply({ type: "set_track_params", trackId: 1, gain: 0.5 });
  // The lane goes on ruling while it is in the plan, whatever is set by hand.
  expect(levelAround(listen(engine, 0.5), 0.5)).toBeCloseTo(-20, 1);
  engine.setPlan(preparePlan(planOf([trackOf(1, [region(1, 0, 8)], { gain: 0.25 })]), RATE));
  // The plan's gain of 0.25 is -12 dB; the 0.5 set by hand would be -6 dB.
  expect(levelAround(listen(engine, 0.5), 0.5)).toBeCloseTo(-12, 1);
});

test("a level that is set by hand after the end is heard, also when the song was edited in between", () => {
  const lanes = [lane(volume, [[0, -40]])];
  const engine = engineFor(lanes);
  listen(engine, 0.5);
  engine.apply({ type: "set_transport", playing: false });
  listen(engine, 1);
  // The edited plan still has the lane at -40 dB, which must not take hold again while the song
  // stands still.
  engine.setPlan(preparePlan(planOf([trackOf(1, [region(1, 0, 7)])], { automationLanes: lanes }), RATE));
  engine.apply({ type: "set_track_params", trackId: 1, gain: 1 });
  // With the song stopped, a note played live is what makes the track's level audible. At -40 dB
  // it would stay far below the 0.1 expected.
  engine.apply(synthOn(1));
  expect(peakBetween(listen(engine, 0.5), 0.2, 0.5)).toBeGreaterThan(0.1);
});

test("what a hand holds is heard in place of the curve, also through an edit and a seek, until it is let go or the song ends", () => {
  const effects = [descriptorOf("filter", { mode: "lowpass" })];
  // A different end for the region makes it a real edit, while lane and effect stay the same.
  const plan = (end: number) =>
    preparePlan(
      planOf([trackOf(1, [region(1, 0, end)], { effects })], { automationLanes: [lane(volume, [[0, -18]])] }),
      RATE,
    );
  const engine = engineWith(null);
  engine.addSample(humming(1, 220, 10));
  engine.setPlan(plan(8));
  engine.apply(start());
  // A number takes the place of the curve, and null gives the parameter back to it.
  const hold = (target: PlaybackAutomationTarget, value: number | null) =>
    engine.apply({ type: "hold_automation", trackId: 1, target, value });
  const level = () => levelAround(listen(engine, 0.5), 0.5);
  expect(level()).toBeCloseTo(-18, 0);

  hold(volume, -2);
  const begun = listen(engine, 0.5);
  expect(levelAround(begun, 0.5)).toBeCloseTo(-2, 0);
  // The leap from -18 to -2 dB happens in the middle of the hum, so it has to glide.
  expect(loudestClick(begun)).toBeLessThan(-60);
  engine.setPlan(plan(7));
  // First an edit, then a jump to beat 2; neither may end the hold.
  engine.apply(start(2));
  expect(level()).toBeCloseTo(-2, 0);
  hold(volume, null);
  expect(level()).toBeCloseTo(-18, 0);

  // An empty lane isn't in the plan.
  const cutoff = { kind: "effectInstance", trackId, effectInstanceId: "filter", param: "cutoffHz" } as const;
  // There is no lane for this parameter, so letting go has to bring back the filter's own cutoff.
  hold(cutoff, 20);
  expect(level()).toBeLessThan(-50);
  hold(cutoff, null);
  expect(level()).toBeCloseTo(-18, 0);

  hold(volume, -2);
  hold(cutoff, 20);
  listen(engine, 0.1);
  // Nothing lets go of the two holds here; the stop alone has to end them. Had either outlasted
  // it, the level after the new start would not be -18 dB.
  engine.apply({ type: "set_transport", playing: false });
  listen(engine, 0.5);
  engine.apply(start());
  expect(level()).toBeCloseTo(-18, 0);
});

test("a lane that is switched off isn't heard any more before the plan without it comes, and again when it is on", () => {
  const plan = (...lanes: PlaybackAutomationLane[]) =>
    preparePlan(planOf([trackOf(1, [region(1, 0, 16)])], { automationLanes: lanes }), RATE);
  const engine = engineWith(null);
  engine.addSample(humming(1, 220, 10));
  // Kept to be sent a second time below, as a plan made before the lane was switched off may
  // arrive after it.
  const quiet = plan(lane(volume, [[0, -18]]));
  engine.setPlan(quiet);
  engine.apply(start());
  const level = () => levelAround(listen(engine, 0.5), 0.5);
  expect(level()).toBeCloseTo(-18, 0);
  // "own" puts the track's own level, 0 dB here, in place of the lane.
  engine.apply({ type: "hold_automation", trackId: 1, target: volume, value: "own" });
  expect(level()).toBeCloseTo(0, 0);
  // This plan still has the lane at -18 dB, but the switch has to outlast it.
  engine.setPlan(quiet);
  expect(level()).toBeCloseTo(0, 0);
  engine.setPlan(plan());
  expect(level()).toBeCloseTo(0, 0);
  // The value stands in for a lane that the plan doesn't have yet. A plan without the lane leaves
  // it at -18 dB, and the first one that has it takes over, here with -6 dB.
  engine.apply({ type: "hold_automation", trackId: 1, target: volume, value: { untilPlanned: -18 } });
  expect(level()).toBeCloseTo(-18, 0);
  engine.setPlan(plan());
  expect(level()).toBeCloseTo(-18, 0);
  engine.setPlan(plan(lane(volume, [[0, -6]])));
  expect(level()).toBeCloseTo(-6, 0);
});

test("what a hand holds goes with its effect when that changes its place", () => {
  const [filter, delay] = [descriptorOf("filter", { mode: "lowpass" }), descriptorOf("delay")];
  const engine = engineWith(null);
  engine.addSample(humming(1, 220, 10));
  // Sends a whole new plan, in which the order of the arguments is the order of the slots.
  const play = (...effects: EffectDescriptor[]) =>
    engine.setPlan(preparePlan(planOf([trackOf(1, [region(1, 0, 16)], { effects })]), RATE));
  play(filter, delay);
  engine.apply(start());
  const hold = (effectInstanceId: string, param: string, value: number | null) => {
    const target = { kind: "effectInstance", trackId, effectInstanceId, param } as const;
    engine.apply({ type: "hold_automation", trackId: 1, target, value });
  };
  const level = () => levelAround(listen(engine, 0.5), 0.5);
  hold("filter", "cutoffHz", 20);
  expect(level()).toBeLessThan(-40);
  // The filter moves from slot 0 to slot 1. A hold tied to the slot would now reach the delay and
  // leave the filter open.
  play(delay, filter);
  expect(level()).toBeLessThan(-40);
  hold("filter", "cutoffHz", null);
  expect(level()).toBeCloseTo(0, 0);

  // As lanes of older projects name it.
  const target = { kind: "effect", trackId, slot: 1, param: "cutoffHz" } as const;
  // Slot 1 is the filter since the last change of places, so the older form of target has to find
  // it there.
  engine.apply({ type: "hold_automation", trackId: 1, target, value: 20 });
  play(delay, filter);
  expect(level()).toBeLessThan(-40);
});

test("what reaches the engine after the stop isn't held when the song plays again", () => {
  const engine = engineFor([]);
  listen(engine, 0.1);
  engine.apply({ type: "set_transport", playing: false });
  // Comes after the stop but before the engine has made any more sound. The stop must not leave it
  // waiting for the next start, where the level has to be 0 dB again.
  engine.apply({ type: "hold_automation", trackId: 1, target: volume, value: -20 });
  listen(engine, 0.5);
  engine.apply(start());
  expect(levelAround(listen(engine, 0.5), 0.5)).toBeCloseTo(0, 0);
});
