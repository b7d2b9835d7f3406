/*
 * Plays small plans through a whole engine and judges what comes out, in samples and in the
 * engine's own counts of voices. A test builds an engine, gives it a plan, applies a start,
 * listens for some seconds and then disturbs it or compares it with another one. Listening moves
 * the engine's time on, so a second call hears what follows the first, and the two stretches can
 * be joined to look for a click at their seam. The expected numbers rest on a tempo of two beats a
 * second.
 */
import type { AudioEngineCommand, PlaybackPlan } from "@corvane/agent/audioEngine";
import { describe, expect, test } from "vitest";
import { descriptorOf } from "../effects/testing/descriptorOf.ts";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import type { AudioEngine } from "./engine.ts";
import { preparePlan } from "./plan/preparePlan.ts";
import { synthOn } from "./testing/commands.ts";
import { firstDifference, joined, loudestClick, part, peakBetween } from "./testing/measure.ts";
import { planOf, region, samplerNote, synthNote, synthProgram, trackOf } from "./testing/plans.ts";
import { engineWith, listen, RATE, start } from "./testing/playing.ts";
import { humming, sampleOf } from "./testing/samples.ts";

const stop: AudioEngineCommand = { type: "set_transport", playing: false };

const hall = descriptorOf("reverb", { wet: 0.3 });
const echoes = descriptorOf("delay", { wet: 0.3, timeSeconds: 0.2, route: "send" });

/** A synthesizer, a sampler and a recording, all of them low and soft, so that any click stands out. */
function softPlan(pitch = 45): PlaybackPlan {
  // The releases of 500 ms here and 2000 ms in the pad outlast the 0.35 s that a later test waits
  // after its stop.
  const envelope = { delayMs: 0, attackMs: 20, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 500 };
  const pad = synthProgram({ amp: { envelope: { attackMs: 20, sustain: 1, releaseMs: 2000 } }, masterLevel: 0.3 });
  return planOf([
    trackOf(1, [synthNote(pitch, 0, 3), synthNote(pitch + 7, 2, 6)], { instrument: pad, effects: [hall] }),
    trackOf(2, [samplerNote(1, 60, 0, 8, { envelope, gain: 0.3 }), samplerNote(1, 55, 3, 1, { envelope, gain: 0.3 })]),
    trackOf(3, [region(1, 0, 4, { gain: 0.5 }), region(1, 4, 4, { gain: 0.5, sourceStartSeconds: 4 })], {
      effects: [echoes],
    }),
  ]);
}

function softEngine(): AudioEngine {
  const engine = engineWith(null);
  engine.addSample(humming(1, 90, 10));
  engine.setPlan(preparePlan(softPlan(), RATE));
  return engine;
}

/**
 * Either count may be absent from the description; the zeros keep the sum a number.
 */
function playedVoices(engine: AudioEngine): number {
  const { activePlaybackSamplerVoiceCount = 0, activePlaybackSynthVoiceCount = 0 } = engine.describe();
  return activePlaybackSamplerVoiceCount + activePlaybackSynthVoiceCount;
}

describe("while it plays", () => {
  // With the loop from beat 0.31 to 1.17, playing has come to about beat 0.94 when it is set. The
  // end follows some 0.11 s later and then comes again every 0.43 s, so 1.5 s of listening hears
  // several jumps back.
  const loop = (startBeats: number, endBeats: number): AudioEngineCommand => {
    return { type: "set_loop_region", enabled: true, startBeats, endBeats };
  };

  test.each<[string, (engine: AudioEngine) => void]>([
    ["starting in the middle", (engine) => engine.apply(start(1.37))],
    ["seeking at once", (engine) => engine.apply(start(2.63))],
    [
      "seeking as the studio does",
      (engine) => {
        engine.apply({ type: "kill_sampler_voices", voiceScope: "playback", resetTails: false });
        engine.apply({ type: "kill_synth_voices", voiceScope: "playback", resetTails: false });
        // The clock counts frames, hence the division. The start lies 0.18 s ahead, so the kills
        // above take effect well before the new place is heard.
        engine.apply(start(2.63, { timeSeconds: engine.clock / RATE + 0.18, clearScheduledCommands: true }));
      },
    ],
    ["looping", (engine) => engine.apply(loop(0.31, 1.17))],
    ["taking another plan", (engine) => engine.setPlan(preparePlan(softPlan(47), RATE))],
    ["losing its plan", (engine) => engine.setPlan(null)],
    ["stopping", (engine) => engine.apply(stop)],
    ["stopping the echoes too", (engine) => engine.apply({ ...stop, resetTails: true })],
    ["getting another effect", (engine) => engine.apply({ type: "set_effect", trackId: 3, slot: 1, effect: hall })],
    ["killing everything", (engine) => engine.apply({ type: "kill_sampler_voices", resetTails: true })],
    ["resetting", (engine) => engine.apply({ type: "reset" })],
  ])("%s makes no click and leaves no note behind", (_, disturb) => {
    const engine = softEngine();
    engine.apply(start());
    const before = listen(engine, 0.4713);
    disturb(engine);
    const after = listen(engine, 1.5);
    // Without this, an engine that stays silent would pass the check for clicks.
    expect(peakBetween(before, 0.2, 0.47)).toBeGreaterThan(0.3);
    expect(loudestClick(joined(before, after))).toBeLessThan(-60);
    engine.apply(stop);
    // Notes that were merely released would still be fading after 0.35 s, so a count of zero means
    // that stopping ends them sooner.
    listen(engine, 0.35);
    expect(playedVoices(engine)).toBe(0);
    expect(engine.describe().playing).toBe(false);
  });
});

test("a key that is held while the rest is killed goes on without a click in its echoes", () => {
  const engine = engineWith(null);
  engine.apply({ type: "set_effect", trackId: 1, slot: 0, effect: { ...echoes, route: "insert" } as typeof echoes });
  engine.apply(synthOn(1, 45));
  const before = listen(engine, 0.4713);
  engine.apply({ type: "kill_synth_voices", voiceScope: "playback", resetTails: true });
  const after = listen(engine, 0.5);
  // The window closes at 0.1 s, before an echo of anything played after the kill can arrive with
  // its delay of 0.2 s.
  expect(peakBetween(after, 0.02, 0.1)).toBeGreaterThan(0.05);
  expect(loudestClick(joined(before, after))).toBeLessThan(-60);
});

describe("a plan that takes over while another one plays", () => {
  const held = { amp: { envelope: { sustain: 1 } } };
  const planWith = (...notes: Parameters<typeof synthNote>[]) =>
    preparePlan(
      planOf([
        trackOf(
          1,
          notes.map((note) => synthNote(...note)),
          { instrument: synthProgram(held) },
        ),
      ]),
      RATE,
    );

  test("is not heard when it is the same", () => {
    // The second engine is never given a plan again and serves as the reference. Both must agree
    // before the change too, or a later difference would prove nothing.
    const [changed, alone] = [softEngine(), softEngine()];
    for (const engine of [changed, alone]) engine.apply(start());
    expect(firstDifference(listen(changed, 0.7), listen(alone, 0.7))).toBe(-1);
    expect(changed.setPlan(preparePlan(softPlan(), RATE))).toEqual({
      continued: 3,
      retriggered: 0,
      released: 0,
      started: 0,
    });
    expect(firstDifference(listen(changed, 3), listen(alone, 3))).toBe(-1);
  });

  test("tells what became of the notes", () => {
    const engine = engineWith(null);
    engine.setPlan(planWith([45, 0, 4], [48, 0, 4], [52, 0, 1], [57, 3, 1]));
    engine.apply(start());
    listen(engine, 0.3);
    // One longer, one gone, one shorter than it has lasted already, one in the middle, one still to come.
    const continuity = engine.setPlan(planWith([45, 0, 8], [52, 0, 0.2], [55, 0.1, 4], [57, 3, 1]));
    // At 0.3 s the song is at beat 0.6. Pitch 45 goes on, 48 is gone and 52 now ends at beat 0.2,
    // which makes two releases; 55 starts in its middle, and 57 at beat 3 counts nowhere yet.
    expect(continuity).toEqual({ continued: 1, retriggered: 0, released: 2, started: 1 });
    listen(engine, 3);
    // By now the song is at about beat 6.6, where only pitch 45, lengthened to beat 8, still
    // lasts.
    expect(engine.describe().activePlaybackSynthVoiceCount).toBe(1);
  });
});

test("a slow chorus is in the middle of the song where it comes to from its start", () => {
  const effects = [descriptorOf("chorus", { wet: 1, depth: 1, frequencyHz: 0.3 })];
  const plan = planOf([trackOf(1, [region(1, 0, 8)], { effects })]);
  const heardFrom = (beat: number, seconds: number) => {
    const engine = engineWith(plan);
    engine.addSample(humming(1, 900, 10));
    engine.apply(start(beat));
    return part(listen(engine, seconds + 1), seconds * RATE, RATE).left;
  };
  // Both stretches begin 2.5 s into the song, as beat 4 is at 2 s. At 0.3 Hz a chorus that began
  // its cycle anew with each start would be 0.6 of a turn off.
  const [through, begun] = [heardFrom(0, 2.5), heardFrom(4, 0.5)];
  expect(Math.max(...through.map((sample, frame) => Math.abs(sample - begun[frame])))).toBeLessThan(1e-3);
});

test("playing that begins in the middle of a recorded note goes on from there, without a click", () => {
  // No attack and no release: the note's own envelope does nothing to soften the entry.
  const envelope = { delayMs: 0, attackMs: 0, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 0 };
  const heard = (sample: InstrumentSample) => {
    const engine = engineWith(planOf([trackOf(1, [samplerNote(1, 60, 0, 8, { envelope, gain: 1 })])]));
    engine.addSample(sample);
    engine.apply(start(4.003));
    return listen(engine, 0.5);
  };
  // This sample rises by 0.1 each second, so its value tells the position: beat 4.003 is 2.0015 s,
  // and 0.25 s later 2.2515 s gives about 0.225.
  expect(heard(sampleOf(1, 8, (seconds) => 0.1 * seconds)).left[0.25 * RATE]).toBeCloseTo(0.225, 3);
  // The silence in front lets the jump from nothing to the first frame count as a possible click.
  expect(loudestClick(joined(listen(engineWith(null), 0.01), heard(humming(1, 90, 8))))).toBeLessThan(-60);
});

test("after the longest rest, nobody waits for what was left out", () => {
  const engine = engineWith(null);
  const begun = process.cpuUsage();
  engine.skipBlocks(1e9);
  // Processor time is given in microseconds and, unlike a clock on the wall, doesn't grow while
  // other programs are busy. Half a second for 1e9 blocks leaves no room for work on each one.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(500);
});
