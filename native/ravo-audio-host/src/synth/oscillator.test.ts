/*
 * Checks the oscillators by playing whole notes and measuring pitch, peaks, spectrum and power.
 * The first tests use a one-second recording and cover its pitch, its start, end and fades, its
 * release, and playback at higher speed or with no recording at all. The last two cover unison,
 * whose voices have to keep the loudness of a single one.
 */
import type { SynthOscillatorSampleSource, SynthPatchUpdate } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { decibels, peakOf } from "../dsp/testing/levels.ts";
import { CURATED_BUFFER_IDS, patchWith } from "./testing/patches.ts";
import { frequencyOf, type Played, play, recording } from "./testing/sound.ts";
import { frequencyNear, spectrumOf } from "./testing/spectrum.ts";

/**
 * Without an attack and with full sustain, the envelope leaves the level alone until the release,
 * so measured peaks belong to the oscillator.
 */
const FULL: SynthPatchUpdate = { masterLevel: 1, amp: { envelope: { attackMs: 0, sustain: 1, releaseMs: 200 } } };
const PLUCK = "synth_oneshot_pluck_c4";
const pluck = recording(CURATED_BUFFER_IDS[PLUCK], 1);

function sampler(source: Partial<SynthOscillatorSampleSource> = {}, level = 1): SynthPatchUpdate {
  const sampleRef = { kind: "curated", sourceId: PLUCK } as const;
  return {
    ...FULL,
    oscA: { level, source: { mode: "sample", sampleRef, rootMidiNote: 60, pitchTracking: true, ...source } },
  };
}

function hear(source: Partial<SynthOscillatorSampleSource>, note: Omit<Played, "samples">) {
  return play(patchWith(sampler(source)), { samples: [pluck], ...note }).left;
}

test("a recording follows the note from its root, or keeps its own pitch", () => {
  // `heard` is the note that should come out. The deviation is measured in cents and has to stay
  // below one.
  const pitch = (source: Partial<SynthOscillatorSampleSource>, pitchMidi: number, heard: number) => {
    const frequency = frequencyNear(hear(source, { pitchMidi, seconds: 0.4 }), frequencyOf(heard), 48000);
    expect(Math.abs(1200 * Math.log2(frequency / frequencyOf(heard)))).toBeLessThan(1);
  };
  pitch({}, 60, 60);
  pitch({}, 67, 67);
  // Note 60 lies an octave above a root of 48, so the recording, which sounds at 60, comes out at
  // 72.
  pitch({ rootMidiNote: 48 }, 60, 72);
  pitch({ pitchTracking: false }, 84, 60);
});

test("a part of a recording is played once, with its fades", () => {
  const whole = hear({}, { pitchMidi: 60, seconds: 1.2 });
  expect(peakOf(whole, 0.9 * 48000, 0.97 * 48000)).toBeGreaterThan(0.01);
  // The recording lasts one second; 3 ms are allowed for its end.
  expect(peakOf(whole, 1.003 * 48000)).toBe(0);

  const part = hear({ startMs: 200, endMs: 500, fadeInMs: 100, fadeOutMs: 50 }, { pitchMidi: 60, seconds: 0.5 });
  // At 48 frames per millisecond this skips 200 ms, so both sounds are at the same place in the
  // recording.
  const later = whole.subarray(200 * 48);
  // Ten milliseconds into a fade of 100 ms the gain has reached 0.1.
  expect(peakOf(part, 0, 10 * 48) / peakOf(later, 0, 10 * 48)).toBeCloseTo(0.1, 1);
  expect(peakOf(part, 150 * 48, 200 * 48)).toBeCloseTo(peakOf(later, 150 * 48, 200 * 48), 2);
  // The part lasts 300 ms and fades from 250 ms on. Between 270 and 280 ms the gain falls from 0.6
  // to 0.4, and the peak lies near the louder end.
  expect(peakOf(part, 270 * 48, 280 * 48) / peakOf(later, 270 * 48, 280 * 48)).toBeCloseTo(0.55, 1);
  expect(peakOf(part, 303 * 48)).toBe(0);

  // An end before the start leaves nothing to play.
  expect(peakOf(hear({ startMs: 500, endMs: 300 }, { pitchMidi: 60, seconds: 0.2 }))).toBe(0);
});

test("with its note ends only a gated recording", () => {
  // The recording's fade ends at 0.12 seconds, while the envelope's release of 200 ms is still
  // running. Silence from 0.13 seconds on therefore comes from the gate, not from the envelope.
  const after = (playbackMode: "oneShot" | "gate") =>
    peakOf(hear({ playbackMode, fadeOutMs: 20 }, { pitchMidi: 60, seconds: 0.4, releaseAt: 0.1 }), 0.13 * 48000);
  expect(after("oneShot")).toBeGreaterThan(0.05);
  expect(after("gate")).toBe(0);
});

test("a recording that is played faster folds nothing back", () => {
  const frameCount = 44100;
  const tone = Float32Array.from({ length: frameCount }, (_, frame) => Math.sin((2 * Math.PI * 16000 * frame) / 44100));
  // It takes over the pluck's id, so the patch plays this tone in its place.
  const high = { id: pluck.id, channels: [tone], sampleRate: 44100, frameCount };
  // An octave up, 16 kHz would come out at 32 kHz and be heard at 16 kHz again.
  const spectrum = spectrumOf(play(patchWith(sampler()), { pitchMidi: 72, seconds: 0.4, samples: [high] }).left);
  expect(decibels(Math.max(...spectrum))).toBeLessThan(-60);
});

test("without its recording an oscillator is silent, and the others still sound", () => {
  const lonely = patchWith(sampler());
  expect(peakOf(play(lonely, { seconds: 0.1 }).left)).toBe(0);
  const accompanied = patchWith(sampler(), { oscB: { enabled: true, level: 0.5 } });
  expect(peakOf(play(accompanied, { seconds: 0.1 }).left)).toBeCloseTo(0.5, 2);
});

test("a unison stands evenly around its note, as loud and as central as one voice", () => {
  const pitchMidi = 69;
  const unison = (voices: number, spread: number) =>
    play(patchWith(FULL, { oscA: { level: 1, unison: { voices, detuneCents: 40, spread } } }), {
      pitchMidi,
      seconds: 6,
    });
  const powerOf = (sound: Float32Array) => sound.reduce((sum, value) => sum + value ** 2, 0) / sound.length;

  const { left, right } = unison(3, 0);
  expect(right).toEqual(left);
  const spectrum = spectrumOf(left);
  // Three voices at 40 cents stand at -40, 0 and 40. The places between them are measured too and
  // have to be empty.
  const levels = [-40, -20, 0, 20, 40].map((cents) => {
    // The neighbouring bins are included, as a partial rarely falls exactly on one.
    const bin = Math.round((440 * 2 ** (cents / 1200) * 2 * spectrum.length) / 48000);
    return Math.max(...spectrum.subarray(bin - 1, bin + 2));
  });
  // Three voices share the power of one, so each has a level of 1 / √3, about 0.58.
  for (const [index, level] of levels.entries()) expect(level).toBeCloseTo(index % 2 ? 0 : 1 / Math.sqrt(3), 1);

  for (const [voices, spread] of [
    [2, 0],
    [3, 1],
    [7, 0.5],
    [8, 1],
  ]) {
    const wide = unison(voices, spread);
    // A sine of level 1 has a mean square of 0.5, which makes 1 for both channels together.
    expect(powerOf(wide.left) + powerOf(wide.right)).toBeCloseTo(1, 1);
    expect(powerOf(wide.left)).toBeCloseTo(powerOf(wide.right), 1);
  }
});

test.each([0, 2, 3])("voices that aren't detuned are as loud together as one, with waveform %i", (waveformPosition) => {
  const source = { mode: "synth", waveformPosition } as const;
  const levelOf = (voices: number) => {
    const unison = { voices, detuneCents: 0, spread: 0 };
    const { left } = play(patchWith(FULL, { oscA: { source, unison } }), { seconds: 0.2 });
    return decibels(Math.hypot(...left));
  };
  // Eight voices of level 1 / √8 that ran exactly in phase would add up to √8, about 9 dB too
  // loud, and fail here.
  for (const voices of [2, 3, 4, 5, 6, 7, 8]) expect(Math.abs(levelOf(voices) - levelOf(1))).toBeLessThan(3);
});
