/*
 * Plays made-up recordings through a sampler voice and measures what comes out: pitch, level,
 * stray tones, clicks and the frame by which the voice reports its end. Each test builds a
 * recording from a formula, starts a voice on it with the layer fields under test, renders it in
 * blocks and compares the result with numbers worked out from that formula. A voice keeps its
 * place between two renderings, so tests that release or cut it play it in two parts and join them
 * before they look for clicks.
 */
import { expect, test } from "vitest";
import { clickIn, decibels, rmsOf } from "../dsp/testing/levels.ts";

import { SamplerMacros } from "./samplerMacros.ts";
import { type InstrumentSample, type SamplerLayer, SamplerVoice } from "./samplerVoice.ts";
import { clickLevel, levelAt, pitchOf, play, RATE, recording, sine } from "./testing/sound.ts";

/**
 * With no fades and full sustain the envelope leaves the recording's own values untouched, so that
 * levels can be compared directly.
 */
const PLAIN = { delayMs: 0, attackMs: 0, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 100 };
/** A mono sample in the middle goes to each side at -3 dB; these tests measure the left one. */
const MIDDLE = Math.SQRT1_2;

/**
 * The layer's fields replace the defaults whole: an envelope given here has to bring all its
 * times. A field given as undefined also overrides its default, which is how a test takes the gain
 * away.
 */
function started(sample: InstrumentSample, layer: Partial<SamplerLayer> = {}, macros = new SamplerMacros(RATE)) {
  const voice = new SamplerVoice(RATE);
  voice.start(sample, { playbackRate: 1, envelope: PLAIN, gain: 1, ...layer }, macros);
  return voice;
}

test.each([
  ["as recorded", 1, 440, RATE],
  ["a semitone up", 2 ** (1 / 12), 440, RATE],
  ["two octaves up", 4, 1000, RATE],
  ["two octaves down", 0.25, 3000, RATE],
  ["recorded at 44.1 kHz", 1, 997, 44_100],
  ["recorded at 96 kHz, seven semitones down", 2 ** (-7 / 12), 12_000, 96_000],
])("%s a sample keeps its pitch and its level", (_, playbackRate, hz, sampleRate) => {
  // 4.5 seconds are enough for the fastest case: at four times the speed they last 1.125 seconds,
  // longer than the second that is played.
  const sample = recording(4.5 * sampleRate, sine(hz, sampleRate), { sampleRate });
  const sound = play(started(sample, { playbackRate }), RATE).left.subarray(1000);
  const cents = 1200 * Math.log2(pitchOf(sound, hz * playbackRate) / (hz * playbackRate));
  expect(Math.abs(cents)).toBeLessThan(0.1);
  expect(levelAt(hz * playbackRate, sound)).toBeCloseTo(decibels(0.5 * MIDDLE), 1);
});

test.each([
  [4, 8_000],
  [4, 15_000],
  [2, 20_000],
  [1.5, 20_000],
  [2 ** 0.6, 21_000],
  [0.5, 16_000],
])("at %f times the speed, %i Hz leaves no second tone", (playbackRate, hz) => {
  const sample = recording(4.5 * RATE, sine(hz, RATE, 1));
  const sound = play(started(sample, { playbackRate }), RATE).left.subarray(1000);
  // Played faster, the tone itself passes half the output rate; played slower, the recording's
  // mirror image at RATE - hz comes down into the audible range. The next line folds either one to
  // where it would be heard: 8,000 Hz at four times the speed gives 32,000, heard at 16,000;
  // 16,000 Hz at half speed gives an image at 32,000, also heard at 16,000.
  const image = playbackRate > 1 ? hz * playbackRate : (RATE - hz) * playbackRate;
  const heardAt = Math.abs(image - RATE * Math.round(image / RATE));
  // Checks the table rather than the voice: a case whose stray tone fell higher than this would
  // not belong here.
  expect(heardAt).toBeLessThan(18_500);
  expect(levelAt(heardAt, sound)).toBeLessThan(-60);
});

test("at its own speed a sample is heard frame for frame, from its start frame to its end", () => {
  const sample = recording(5000, (frame) => frame / 5000, { right: (frame) => -frame / 5000 });
  const { left, right, end } = play(started(sample, { startFrame: 1000 }), 6000);
  // The index of the first frame that is off, or -1 if there is none. Stereo in the middle keeps
  // its full level, so no pan factor is needed.
  expect(left.findIndex((value, frame) => Math.abs(value - (frame < 4000 ? (frame + 1000) / 5000 : 0)) > 1e-6)).toBe(
    -1,
  );
  expect(right[2000]).toBeCloseTo(-0.6, 6);
  // The end is only noticed at the border of a block, so it may come somewhat after frame 4000.
  expect(end).toBeLessThan(4200);
});

test.each([
  ["in step with the sound", 10_000, 19_600, 1],
  ["out of step with it", 10_000, 19_640, 1],
  ["out of step and out of tune", 10_000, 19_640, 1.37],
  ["a single cycle long", 4_800, 4_896, 0.7],
  ["a single cycle long, two octaves up", 4_800, 4_896, 4],
])("a loop %s goes round without a click", (_, loopStartFrame, loopEndFrame, playbackRate) => {
  // A cycle of 500 Hz is 96 frames long. The loop of 9,600 frames thus holds 100 whole cycles, the
  // one of 9,640 has 40 frames too many, and the one of 96 is a single cycle.
  const sample = recording(30_000, sine(500));
  const { left, end } = play(started(sample, { loopStartFrame, loopEndFrame, playbackRate }), 3 * RATE);
  expect(end).toBe(3 * RATE);
  expect(clickLevel(left.subarray(100))).toBeLessThan(-75);
  const last = left.subarray(2 * RATE);
  // The sine has a peak of 0.5, and its RMS is lower by the square root of two. Two seconds in,
  // the loop must have lost no level.
  expect(decibels(rmsOf(last))).toBeCloseTo(decibels(0.5 * MIDDLE * Math.SQRT1_2), 0);
});

test("layers may count frames at another rate than the sample's; without a loop of their own they have the sample's", () => {
  const sample = { ...recording(44_100, sine(441, 44_100), { sampleRate: 44_100 }), layerSampleRate: 48_000 };
  // Frame 24,000 at 48 kHz is frame 22,050 of this one-second sample, which leaves half a second
  // to play.
  const late = play(started(sample, { startFrame: 24_000 }), RATE);
  expect(late.end / RATE).toBeCloseTo(0.5, 2);
  const looped = { ...sample, loopStartFrame: 10_000, loopEndFrame: 20_000 };
  expect(play(started(looped), 2 * RATE).end).toBe(2 * RATE);
  // Null switches the sample's loop off, whereas leaving the fields out, as above, keeps it.
  expect(play(started(looped, { loopStartFrame: null, loopEndFrame: null }), 2 * RATE).end / RATE).toBeCloseTo(1, 2);
});

test("the envelope keeps its times, and a held note lets go by itself", () => {
  // Counted from the start: silent to 10 ms, rising to 30, full to 60, falling to 160, then at
  // half until 300, and gone by 500. The hold duration includes the delay.
  const envelope = { delayMs: 10, attackMs: 20, holdMs: 30, decayMs: 100, sustain: 0.5, releaseMs: 200 };
  const voice = started(
    recording(RATE, () => 1),
    { envelope, holdDurationMs: 300 },
  );
  const { left, end } = play(voice, RATE);
  const at = (ms: number) => left[Math.round((ms * RATE) / 1000)] / MIDDLE;
  expect(at(9.9)).toBe(0);
  expect(at(20)).toBeCloseTo(0.5, 2);
  expect(at(59)).toBeCloseTo(1, 5);
  // Halfway, even in decibels.
  expect(at(110)).toBeCloseTo(Math.SQRT1_2, 1);
  expect(at(160)).toBeCloseTo(0.5, 5);
  expect(at(299)).toBeCloseTo(0.5, 5);
  expect(at(400)).toBeLessThan(0.05);
  expect(at(501)).toBe(0);
  expect(end / RATE).toBeCloseTo(0.5, 2);
});

test.each([0, 5, 20])("a note that ends within %d ms makes no click", (releaseMs) => {
  const voice = started(recording(RATE, sine(100)), { envelope: { ...PLAIN, releaseMs } });
  // 9,731 frames are 20 cycles of 480 and 131 more, just past the crest of the sine, where a
  // sudden stop would jump the furthest.
  const held = play(voice, 9731).left;
  voice.release();
  const sound = Float32Array.of(...held, ...play(voice, 5000).left);
  expect(clickIn(sound, 9000, sound.length)).toBeLessThan(-70);
});

test("cut, a voice is silent within 5 ms and makes no click; started again, it sounds as before", () => {
  const sample = recording(RATE, sine(500));
  const voice = started(sample);
  const before = play(voice, 5000).left;
  voice.cut();
  const after = play(voice, 1000);
  expect(after.left.findLastIndex((value) => value !== 0)).toBeLessThan(0.005 * RATE);
  expect(after.end).toBeLessThan(300);
  expect(clickLevel(Float32Array.of(...before, ...after.left))).toBeLessThan(-75);
  // The same voice must give exactly the same values again, so nothing of the cut or of the
  // earlier note may survive a start.
  voice.start(sample, { playbackRate: 1, envelope: PLAIN, gain: 1 }, new SamplerMacros(RATE));
  expect(play(voice, 5000).left).toEqual(before);
});

test("pans at constant power, and places the channels each by itself when the layer says so", () => {
  const mono = recording(1000, () => 1);
  const stereo = recording(1000, () => 1, { right: () => -0.5 });
  const heard = (sample: InstrumentSample, layer: Partial<SamplerLayer>) => {
    const { left, right } = play(started(sample, layer), 200);
    return [left[100], right[100]];
  };
  for (const pan of [-1, -0.3, 0, 0.8, 1]) {
    const [left, right] = heard(mono, { pan });
    expect(left ** 2 + right ** 2).toBeCloseTo(1, 5);
    // With pan at 0 the expected sign is the measured one, so only the other four positions say
    // which side is louder.
    expect(Math.sign(right - left + 1e-9 * pan)).toBe(Math.sign(pan) || Math.sign(right - left));
  }
  const close = ([left, right]: number[], [wantedLeft, wantedRight]: number[]) => {
    expect(left).toBeCloseTo(wantedLeft, 5);
    expect(right).toBeCloseTo(wantedRight, 5);
  };
  close(heard(stereo, { pan: 0 }), [1, -0.5]);
  close(heard(stereo, { leftPan: -1, rightPan: 1 }), [1, -0.5]);
  close(heard(stereo, { leftPan: 1, rightPan: -1 }), [-0.5, 1]);
  // Without a gain the velocity sets it, by its square: half the velocity gives a quarter.
  close(heard(mono, { gain: undefined, velocity: 127 / 2 }), [MIDDLE / 4, MIDDLE / 4]);
});

test("the track's dynamics change a note as far as its sample heeds the velocity", () => {
  const macros = new SamplerMacros(RATE);
  // At 1 the knob's factor is the velocity to the power of -1. A velocity of a quarter gives 4,
  // which lifts the gain of 0.25 to 1; with half the share it counts as a half and gives 2; with
  // none it gives 1.
  macros.set("dynamics", 1, 0);
  const heard = (velocityShare?: number) => {
    const layer = { gain: 0.25, velocity: 127 / 4, velocityShare };
    return (
      play(
        started(
          recording(1000, () => 1),
          layer,
          macros,
        ),
        200,
      ).left[100] / MIDDLE
    );
  };
  expect(heard()).toBeCloseTo(1, 5);
  expect(heard(0.5)).toBeCloseTo(0.5, 5);
  expect(heard(0)).toBeCloseTo(0.25, 5);
});

test("the filter takes off the highs and lifts its frequency by its resonance", () => {
  const through = (hz: number, q: number) => {
    const filter = { enabled: true, frequencyHz: 1000, q };
    const sound = play(started(recording(RATE, sine(hz, RATE, 1)), { filter }), RATE).left.subarray(5000);
    return levelAt(hz, sound) - decibels(MIDDLE);
  };
  expect(through(100, 0)).toBeCloseTo(0, 1);
  expect(through(1000, 0)).toBeCloseTo(-3, 1);
  expect(through(1000, 12)).toBeCloseTo(9, 1);
  // Three octaves above its frequency, a filter that falls by 12 dB per octave has taken off about
  // 36 dB.
  expect(through(8000, 0)).toBeLessThan(-35);
});

test("the filter follows its envelope from the key's start to its end, and makes no click on its way", () => {
  const envelope = { delayMs: 100, attackMs: 100, holdMs: 100, decayMs: 400, sustain: 0.5, releaseMs: 200 };
  // The very long release keeps the sound audible after the key is let go at 1000 ms, so that the
  // filter's own release can be measured.
  const layer = {
    filter: { enabled: true, frequencyHz: 250, q: 0 },
    modulation: { envelope: { ...envelope, pitchCents: 0, filterCents: 4800 } },
    holdDurationMs: 1000,
    envelope: { ...PLAIN, releaseMs: 1_000_000 },
  };
  const high = play(started(recording(2 * RATE, sine(4000, RATE, 1)), layer), 2 * RATE).left;
  /** Where the filter must lie to let so much through. */
  const cutoffAt = (ms: number) => {
    const middle = (ms * RATE) / 1000;
    const gain = 10 ** ((levelAt(4000, high.subarray(middle - 240, middle + 240)) - decibels(MIDDLE)) / 20);
    // Solves the response of a second-order low-pass without resonance, gain = 1 / sqrt(1 + (hz /
    // cutoff) ** 4), for the cutoff. A gain of 0.707 gives 4000 Hz itself.
    return 4000 / (1 / gain ** 2 - 1) ** 0.25;
  };
  // 4800 cents are four octaves, from 250 Hz to 4000. Decay and release times count for the whole
  // way from 1 to 0: at 400 ms, 100 of the 400 ms of decay have brought the envelope to 0.75,
  // three octaves up; at 1050 ms, 50 of the 200 ms of release have brought it from 0.5 to 0.25,
  // one octave up.
  for (const [ms, hz] of [
    [50, 250],
    [250, 4000],
    // A quarter of the way down from the top, and where it stays.
    [400, 2000],
    [900, 1000],
    [1050, 500],
    [1300, 250],
  ]) {
    expect(Math.abs(Math.log2(cutoffAt(ms) / hz)), `${ms} ms`).toBeLessThan(0.1);
  }
  const low = play(started(recording(2 * RATE, sine(100)), layer), RATE).left;
  expect(clickLevel(low.subarray(1000))).toBeLessThan(-75);
});

test("vibrato begins after its time, and swings as far up as down", () => {
  // One swing lasts 200 ms. Begun at 500 ms, it is highest at 550, back in the middle at 600,
  // lowest at 650, and highest again at 1550, five swings later.
  const lfo = { delayMs: 500, rateHz: 5, pitchCents: 50, filterCents: 0 };
  // An envelope that is still to begin, and then rises at once, doesn't hold it up.
  const envelope = { delayMs: 5000, attackMs: 0, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 0 };
  const modulation = { envelope: { ...envelope, pitchCents: 100, filterCents: 0 }, lfos: [lfo] };
  const voice = started(recording(3 * RATE, sine(1000)), { modulation });
  const { left } = play(voice, 2 * RATE);
  const centsAt = (ms: number) => {
    const middle = (ms * RATE) / 1000;
    return 1200 * Math.log2(pitchOf(left.subarray(middle - 480, middle + 480), 1000) / 1000);
  };
  expect(centsAt(400)).toBeCloseTo(0, 1);
  expect(centsAt(550)).toBeGreaterThan(40);
  // A precision of -0.5 allows about 1.6 cents either way.
  expect(centsAt(600)).toBeCloseTo(0, -0.5);
  expect(centsAt(650)).toBeLessThan(-40);
  expect(centsAt(1550)).toBeGreaterThan(40);
  expect(clickLevel(left.subarray(1000))).toBeLessThan(-75);
});

test("numbers that make no sense neither silence the others nor keep a voice busy", () => {
  const sample = recording(1000, () => 1);
  const broken = Number.NaN;
  const envelope = {
    delayMs: broken,
    attackMs: broken,
    holdMs: broken,
    decayMs: broken,
    sustain: broken,
    releaseMs: broken,
  };
  const layers: Partial<SamplerLayer>[] = [
    { playbackRate: broken },
    { playbackRate: 1e9 },
    { startFrame: broken },
    { loopStartFrame: broken, loopEndFrame: broken },
    { loopStartFrame: -5, loopEndFrame: 1e9 },
    { gain: broken, pan: broken },
    { envelope, filter: { enabled: true, frequencyHz: broken, q: broken }, holdDurationMs: broken, velocity: broken },
    { modulation: { envelope: { ...envelope, pitchCents: broken, filterCents: 1e9 } } },
    { modulation: { lfos: [{ delayMs: broken, rateHz: broken, pitchCents: 1e9, filterCents: broken }] } },
  ];
  for (const layer of layers) {
    const { left, end } = play(started(sample, layer), 4000);
    // A voice adds its sound to what the output already holds, so a single NaN would spoil the
    // other voices there too.
    expect(left.every(Number.isFinite)).toBe(true);
    // Even with a loop or a hold time that makes no sense, the voice must report its end before
    // the last frame.
    expect(end).toBeLessThan(4000);
  }
});
