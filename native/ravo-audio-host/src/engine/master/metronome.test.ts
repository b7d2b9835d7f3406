/*
 * Listens to the engine's output with the metronome on and compares the frames and levels at which
 * clicks begin. A bar has three beats, the accent peaks at 0.2 and the other clicks at 0.1, so the
 * level tells which beat was counted as the first. At 120 beats a minute a beat lasts 24000
 * frames, from which most expected positions follow.
 */
import type { AudioEngineCommand } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { descriptorOf } from "../../effects/testing/descriptorOf.ts";
import { preparePlan } from "../plan/preparePlan.ts";
import { peakBetween } from "../testing/measure.ts";
import { planOf, trackOf } from "../testing/plans.ts";
import { engineWith, listen, RATE, type Sound, start } from "../testing/playing.ts";

const METRONOME: AudioEngineCommand = {
  type: "set_metronome",
  clicks: {
    feltBeatsPerBar: 3,
    absoluteUnitPerFeltBeat: 1,
    accent: { frequencyHz: 1000, gain: 0.2, durationSeconds: 0.07 },
    beat: { frequencyHz: 800, gain: 0.1, durationSeconds: 0.045 },
  },
};

/** The frames at which clicks begin, with their levels. */
function clicksIn(sound: Sound): [frame: number, level: number][] {
  const clicks: [number, number][] = [];
  // Counting starts with a full second of silence, so that a click on the very first frames is
  // found. The gap of 1000 silent frames keeps the zeros within a sine from passing for new
  // clicks.
  for (let frame = 1, silentFrames = RATE; frame < sound.left.length; frame++) {
    // A sine begins with zero.
    if (sound.left[frame] !== 0 && silentFrames > 1000) {
      const from = (frame - 1) / RATE;
      clicks.push([frame - 1, Math.round(10 * peakBetween(sound, from, from + 0.04)) / 10]);
    }
    silentFrames = sound.left[frame] === 0 ? silentFrames + 1 : 0;
  }
  return clicks;
}

function engineAt(bpm: number, effects: Parameters<typeof trackOf>[2] = {}) {
  const engine = engineWith(planOf([trackOf(1, [], effects)], { bpm }));
  engine.apply(METRONOME);
  return engine;
}

// The engine renders blocks of 128 frames: what is changed counts from the next one on.

test("clicks on the beats to the frame: from the first on, after a jump, and in another tempo", () => {
  const engine = engineAt(120);
  expect(clicksIn(listen(engine, 1))).toEqual([]);
  engine.apply(start());
  expect(clicksIn(listen(engine, 1.6))).toEqual([
    [0, 0.2],
    [24_000, 0.1],
    [48_000, 0.1],
    [72_000, 0.2],
  ]);
  engine.apply(start(4.9));
  // From beat 4.9 to 5 is a tenth of a beat, 2400 frames. Beat 5 is the third of its bar, so it
  // has no accent.
  expect(clicksIn(listen(engine, 0.48))).toEqual([[2400, 0.1]]);
  // At beat 5.86.
  engine.setPlan(preparePlan(planOf([trackOf(1, [])], { bpm: 90 }), RATE));
  // At 90 a beat lasts 32000 frames. The 0.14 beats left until beat 6 take 4480 of them, and beat
  // 6 opens a bar; beat 7 follows 32000 later.
  expect(clicksIn(listen(engine, 0.8))).toEqual([
    [4480, 0.2],
    [36_480, 0.1],
  ]);
  engine.apply({ type: "set_transport", playing: false });
  // The last click began at frame 36480 and lasts 2160, past the 38400 just heard. Its rest has to
  // sound before silence is checked.
  listen(engine, 0.1);
  expect(clicksIn(listen(engine, 1))).toEqual([]);
});

test("clicks the first beat also when another tempo is set while a bar is counted", () => {
  // Between two frames at the first tempo.
  for (const beat of [5, 7, 13]) {
    const engine = engineAt(133);
    engine.apply(start(beat, { timeSeconds: 0.1 }));
    listen(engine, 0.05);
    engine.setPlan(preparePlan(planOf([trackOf(1, [])], { bpm: 60 }), RATE));
    // The song begins 0.05 s into this stretch. At 60 a beat lasts a second, so a second click
    // here could only be the same beat counted twice.
    expect(clicksIn(listen(engine, 0.2)), `beat ${beat}`).toHaveLength(1);
  }
});

test("takes the beat at which a loop begins anew for its first, and counts bars from the song's start", () => {
  const engine = engineAt(120);
  engine.apply({ type: "set_loop_region", enabled: true, startBeats: 2, endBeats: 4.5 });
  engine.apply(start(3));
  // Beats 3 and 4 come first, then the loop jumps from 4.5 to 2 after 36000 frames. Beat 2 clicks
  // without an accent, because it is the third beat of the song's first bar, and beat 3 has one
  // again.
  expect(clicksIn(listen(engine, 1.5))).toEqual([
    [0, 0.2],
    [24_000, 0.1],
    [36_000, 0.1],
    [60_000, 0.2],
  ]);
});

test("is as late as the tracks are, like the clicks of a count-in", () => {
  const effects = [descriptorOf("limiter", { mode: 1, lookaheadMs: 2 })];
  const engine = engineAt(120, { effects, latencySamples: 97 });
  // The tone plays the part of a count-in click, on a track other than the one with the latency.
  // It ends 60 ms before the song starts, long enough for clicksIn to tell the two apart.
  const tone = { type: "set_synthetic_source", trackId: 225 } as const;
  engine.apply({ ...tone, enabled: true, frequencyHz: 800, gain: 0.1, timeSeconds: 0.1 });
  engine.apply({ ...tone, enabled: false, timeSeconds: 0.14 });
  engine.apply(start(0, { timeSeconds: 0.2 }));
  expect(engine.latencyFrames).toBe(97);
  expect(clicksIn(listen(engine, 0.5))).toEqual([
    [4800 + 97, 0.1],
    [9600 + 97, 0.2],
  ]);
});

test("falls silent in the middle of a click when it is switched off", () => {
  const engine = engineAt(120);
  engine.apply(start());
  // An accent lasts 70 ms, so after 32 ms it is still sounding. The check below leaves out the
  // first 5 ms, in which it may fade.
  listen(engine, 0.032);
  engine.apply({ type: "set_metronome", clicks: null });
  expect(peakBetween(listen(engine, 1), 0.005, 1)).toBe(0);
});
