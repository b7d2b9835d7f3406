/*
 * Checks the full signal meter from outside: synthetic sounds go in, and the evidence and findings
 * that come out are compared with values known from how the sounds were made. A property test
 * first tries extreme waves, lengths and sample rates. The others cover levels, stereo, findings,
 * ranges, tempo, key and pitch, including sounds for which the meter has to claim nothing.
 */
import { isSignalEvidence } from "@corvane/agent-contracts";
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { noise, type Sound, soundOf, tone } from "../effects/testing/sound.ts";
import { createSignalMeter } from "./signalMeter.ts";
import { clicks, measured, type Note, played, RATE } from "./testing/sound.ts";

/**
 * Reads the whole sound at the default rate; tests that need a range or another rate call
 * `measured` themselves.
 */
const read = (sound: Sound) => measured(createSignalMeter, sound);
const codes = (sound: Sound) => read(sound).findings.map(({ code }) => code);

test("whatever the sound, the page takes the evidence", async () => {
  const waves = [
    () => 0,
    () => 1,
    () => 1e-30,
    () => 1e6,
    noise(),
    tone(997, RATE),
    (frame: number) => (frame === 7 ? 1 : 0),
    (frame: number) => (frame % 5000 === 7 ? Number.POSITIVE_INFINITY : 0.1),
  ];
  const wave = fc.constantFrom(...waves);
  // The number of frames may be 0, so an empty sound has to give valid evidence too. At 192000 Hz,
  // 70,000 frames last less than 0.4 seconds; at 8000 Hz, almost 9.
  await fc.assert(
    fc.property(fc.nat(70_000), wave, wave, fc.constantFrom(8000, 44100, 192000), (frames, left, right, sampleRate) => {
      const { evidence, findings } = measured(createSignalMeter, soundOf(frames, left, right), sampleRate);
      expect(isSignalEvidence(evidence)).toBe(true);
      expect(findings.every(({ measuredValue }) => Number.isFinite(measuredValue))).toBe(true);
    }),
    { numRuns: 60 },
  );
});

test("silence has no level", () => {
  const { evidence, findings } = read(soundOf(RATE, () => 0));
  expect(evidence).toMatchObject({
    level: {
      samplePeak: { value: null },
      truePeak: { value: null },
      rms: { value: null },
      crestFactor: { value: null },
      integratedLoudness: { value: null },
      activityRatio: { value: 0 },
    },
    momentaryMax: { value: null },
    loudnessRange: { value: null },
    plr: { value: null },
    activity: { active: { value: 0 }, silence: { value: 1 }, tail: { value: 0 }, tailWindowSeconds: 0.5 },
    stereo: { balance: { value: null }, correlation: { value: null }, width: { value: null } },
    onsets: { count: 0 },
    tempo: { status: "no_clear_tempo" },
    key: { status: "no_clear_key" },
  });
  expect(findings).toEqual([{ code: "SILENCE_DETECTED", measuredValue: 0, threshold: 0.01 }]);
});

test("a stop that is as sudden as an attack leaves silence", () => {
  // The tone ends 25 frames, about half a millisecond, before the range starts. All samples inside
  // the range are zero, so nothing of the tone may show up as a peak.
  const sound = soundOf(RATE, (frame) => (frame < RATE / 2 - 25 ? tone(1000, RATE, 0.2)(frame) : 0));
  const { evidence } = measured(createSignalMeter, sound, RATE, { startFrame: RATE / 2, endFrame: RATE });
  expect(isSignalEvidence(evidence)).toBe(true);
  expect(evidence.level.samplePeak.value).toBe(null);
});

test("measures levels, sides and bands", () => {
  // The right side is inverted and half as loud. The mean power is (0.125 + 0.03125) / 2, which is
  // -11.07 dB, and the crest factor is the distance from there to the peak of -6.02 dB. Mid is
  // 0.125 and side 0.375, so the side holds 0.9 of the energy.
  const { evidence } = read(soundOf(4 * RATE, tone(1000, RATE, 0.5), tone(1000, RATE, -0.25)));
  const { level, plr, frequencyBands, stereo, dominantPitch } = evidence;
  expect(level.samplePeak.value).toBeCloseTo(-6.02, 2);
  expect(level.rms.value).toBeCloseTo(-11.07, 2);
  expect(level.crestFactor.value).toBeCloseTo(5.05, 2);
  expect(level.activityRatio.value).toBe(1);
  expect(plr.value).toBeCloseTo(level.truePeak.value! - level.integratedLoudness.value!, 2);
  expect(stereo).toMatchObject({ balance: { value: -6.021 }, correlation: { value: -1 }, width: { value: 0.9 } });
  const energies = frequencyBands.map(({ energy }) => energy.value!);
  expect(energies[3]).toBeCloseTo(-11.07, 1);
  // Band 3 contains the 1000 Hz tone and so has the level of the whole sound. The others may get
  // only the little that leaks out of the spectrum's window.
  expect(Math.max(...energies.toSpliced(3, 1))).toBeLessThan(-55);
  expect(dominantPitch?.frequency.value).toBeCloseTo(1000, 0);
});

test("a sound on one side only is told from one in the middle", () => {
  const { stereo } = read(soundOf(RATE, () => 0, tone(200, RATE))).evidence;
  // With nothing on the left the ratio of the sides has no finite value, so the balance stops at
  // 60 dB. Mid and side are equally strong here, hence a width of 0.5.
  expect(stereo).toMatchObject({ balance: { value: 60 }, correlation: { value: null }, width: { value: 0.5 } });
});

test("finds what its maker will hardly have wanted", () => {
  expect(codes(soundOf(RATE, tone(100, RATE)))).toEqual([]);
  // Five frames at full scale count once for each channel, which makes 10 samples.
  expect(read(soundOf(RATE, (frame) => (frame < 5 ? 1 : 0.001))).findings).toEqual([
    { code: "CLIPPING_DETECTED", measuredValue: 10, threshold: 1 },
  ]);
  expect(codes(soundOf(RATE, (frame) => 0.02 + tone(100, RATE)(frame)))).toEqual(["DC_OFFSET_DETECTED"]);
  expect(codes(soundOf(RATE, tone(100, RATE), tone(100, RATE, -0.5)))).toEqual(["NEGATIVE_CORRELATION_DETECTED"]);
  // A peak of 0.0009 is about -61 dBFS: not zero, but still to be reported as silence.
  expect(codes(soundOf(RATE, tone(100, RATE, 0.0009)))).toEqual(["SILENCE_DETECTED"]);
});

test("measures a range, without what comes before and after", () => {
  // Loud, then a quiet second, then a tail that rings on for a while.
  const level = (frame: number) => (frame < RATE ? 0.9 : frame < 2 * RATE ? 0.1 : frame < 3 * RATE ? 0.5 : 0);
  // A 12 kHz tone has four samples per cycle at this rate. Shifted by half a frame, they all miss
  // the crests and reach only 0.707 of them, so the sample peak is 3 dB below the true peak:
  // -23.01 against -20 dB.
  const sound = soundOf(4 * RATE, (frame) => level(frame) * tone(12000, RATE, 1)(frame + 0.5));
  const readRange = (end: number) =>
    measured(createSignalMeter, { left: sound.left.subarray(0, end), right: sound.right.subarray(0, end) }, RATE, {
      startFrame: 1.05 * RATE,
      endFrame: 2 * RATE,
    });
  const { evidence, findings } = readRange(4 * RATE);
  expect(evidence.level.samplePeak.value).toBeCloseTo(-23.01, 1);
  expect(evidence.level.truePeak.value).toBeCloseTo(-20, 1);
  // The loud second ends just 50 ms before the range. If it got into the loudness windows, the
  // momentary maximum would be far above the integrated loudness.
  expect(evidence.momentaryMax.value).toBeCloseTo(evidence.level.integratedLoudness.value!, 1);
  expect(evidence.onsets.count).toBe(0);
  expect(evidence.activity).toMatchObject({ active: { value: 1 }, tail: { value: 0 } });
  expect(findings).toEqual([]);
  // The same range is read with less and less sound after it. A tail that fades within the sound
  // is fine, one still ringing at the last frame is cut, and without any sound after the range
  // there is no tail.
  expect(readRange(3 * RATE).findings).toEqual([{ code: "TAIL_CUT_AT_CEILING", measuredValue: 1, threshold: 0.05 }]);
  expect(readRange(2 * RATE).findings).toEqual([]);
});

test.each([90, 120, 174])("hears clicks at %i BPM", (bpm) => {
  const { tempo, onsets, attack, transientToSustain } = read(clicks(bpm, 15)).evidence;
  // The tempo is rounded to one decimal and compared exactly, so the estimate has to be within
  // 0.05 BPM. At 174, the half tempo of 87 would fit the clicks as well.
  expect(tempo).toMatchObject({ status: "detected", bpm: { value: bpm } });
  expect(onsets.density.value).toBeCloseTo(bpm / 60, 0);
  expect(attack?.value).toBeLessThan(0.003);
  expect(transientToSustain?.value).toBeGreaterThan(20);
});

const chord = (...pitches: number[]): Note[] => pitches.map((pitch) => ({ pitch, at: 0, seconds: 3 }));
/**
 * Goes up and back down with a note every half second, so the top note is struck twice and the
 * scale starts and ends on its tonic.
 */
const scale = (...pitches: number[]): Note[] =>
  [...pitches, ...pitches.toReversed()].map((pitch, index) => ({ pitch, at: index / 2, seconds: 0.5 }));

test.each<[string, string, Note[]]>([
  ["C", "major", chord(60, 64, 67)],
  ["F#", "minor", chord(54, 57, 61)],
  ["A#", "major", chord(58, 62, 65)],
  ["D", "major", scale(50, 52, 54, 55, 57, 59, 61, 62)],
  ["A", "minor", scale(57, 59, 60, 62, 64, 65, 68, 69)],
])("hears %s %s", (tonic, mode, notes) => {
  expect(read(played(notes)).evidence.key).toMatchObject({ status: "detected", tonic, mode });
});

test("claims no tempo, key or pitch where there is none", () => {
  // With at most one onset, noise never gets as far as the search for a beat. The notes at random
  // times below are there to test that search.
  const { tempo, key, dominantPitch, onsets } = read(soundOf(20 * RATE, noise())).evidence;
  expect([tempo.status, key.status, dominantPitch]).toEqual(["no_clear_tempo", "no_clear_key", undefined]);
  expect(onsets.count).toBeLessThanOrEqual(1);

  const random = noise(5);
  let at = 0;
  const chromatic = Array.from({ length: 60 }, () => {
    // Each note starts at least 0.1 seconds after the one before, plus a random time, which leaves
    // no even beat.
    at += 0.1 + 0.6 * Math.abs(random());
    return { pitch: Math.round(60 + 12 * random()), at, seconds: 0.3 };
  });
  const evidence = read(played(chromatic)).evidence;
  expect([evidence.tempo.status, evidence.key.status]).toEqual(["no_clear_tempo", "no_clear_key"]);
  // A single note, number 48 or 130.8 Hz, has a clear pitch, but doesn't settle a key.
  expect(read(played(chord(48))).evidence).toMatchObject({
    key: { status: "no_clear_key" },
    dominantPitch: { frequency: { value: expect.closeTo(130.8, 0) } },
  });
});
