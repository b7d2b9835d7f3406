/*
 * Builds a song of any number of tracks, together with the samples that it plays. `songOf` goes
 * through six kinds of track in turn; each builder lays its notes or regions on a grid from
 * `every`, and the pitched parts take theirs from `chordAt`, so that they change chords together.
 * Times are in beats of half a second, except in `recorded`, which converts them to seconds.
 */
import type { PlaybackPlan, PlaybackPlanTrack, SamplerEnvelope } from "@corvane/agent/audioEngine";
import { descriptorOf } from "../../effects/testing/descriptorOf.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { planOf, region, samplerNote, synthNote, synthProgram, trackOf } from "./plans.ts";
import { RATE } from "./playing.ts";

export interface Song {
  plan: PlaybackPlan;
  samples: InstrumentSample[];
}

/**
 * The ids by which notes and regions find their sample. `struckString` and `recording` must carry
 * the same ones.
 */
const STRUCK = 1;
const RECORDED = 2;

/** Such as a musician makes: pads, basses and melodies of synthesizers, pianos, drums and recordings, all with effects. */
export function songOf(trackCount: number, seconds: number): Song {
  const beats = seconds * 2;
  // Ids start at 1, and the kinds repeat after six: track 7 is a pad again.
  const tracks = Array.from({ length: trackCount }, (_, index) =>
    [pad, bass, piano, drums, melody, recorded][index % 6](index + 1, beats),
  );
  return { plan: planOf(tracks), samples: [struckString(), recording(seconds)] };
}

const CHORDS = [
  [57, 60, 64, 69],
  [53, 57, 60, 65],
  [48, 55, 60, 64],
  [55, 59, 62, 67],
];

function pad(id: number, beats: number): PlaybackPlanTrack {
  const notes = every(4, beats).flatMap((beat) => chordAt(beat).map((pitch) => synthNote(pitch, beat, 3.9, 80)));
  return trackOf(id, notes, {
    gain: 0.5,
    instrument: synthProgram({
      oscA: { source: { mode: "synth", waveformPosition: 2 }, unison: { voices: 4, detuneCents: 14, spread: 0.6 } },
      filter: { enabled: true, cutoffHz: 1800, q: 1 },
      amp: { envelope: { attackMs: 200, releaseMs: 400 } },
      lfo1: { enabled: true, rateHz: 0.3 },
      modMatrix: [{ source: "lfo1", target: "filterCutoff", depth: 0.2 }],
    }),
    effects: [
      descriptorOf("eq", { lowDb: -3, highDb: 2 }),
      descriptorOf("chorus", { wet: 0.3 }),
      descriptorOf("reverb", { wet: 0.3 }),
    ],
  });
}

function bass(id: number, beats: number): PlaybackPlanTrack {
  // The chord's first note, two octaves down: 57 becomes 33.
  const notes = every(0.5, beats).map((beat) => synthNote(chordAt(beat)[0] - 24, beat, 0.4, 110));
  return trackOf(id, notes, {
    gain: 0.6,
    instrument: synthProgram({
      oscA: { source: { mode: "synth", waveformPosition: 3 } },
      sub: { enabled: true },
      filter: { enabled: true, cutoffHz: 600, q: 2 },
    }),
    effects: [descriptorOf("compressor", { thresholdDb: -20 }), descriptorOf("distortion", { wet: 0.3 })],
  });
}

function melody(id: number, beats: number): PlaybackPlanTrack {
  // Goes up through the chord an octave higher, twice before it changes: 69, 72, 76, 81 over the
  // first.
  const notes = every(0.5, beats).map((beat, index) => synthNote(chordAt(beat)[index % 4] + 12, beat, 0.45, 90));
  return trackOf(id, notes, {
    gain: 0.4,
    pan: 0.3,
    instrument: synthProgram({
      oscA: { source: { mode: "synth", waveformPosition: 1 } },
      amp: { envelope: { releaseMs: 300 } },
    }),
    effects: [
      descriptorOf("delay", { wet: 0.3, timeSeconds: 0.375 }),
      descriptorOf("reverb", { wet: 0.2, route: "send" }),
    ],
  });
}

function piano(id: number, beats: number): PlaybackPlanTrack {
  const notes = every(1, beats).flatMap((beat) =>
    chordAt(beat).map((pitch) => samplerNote(STRUCK, pitch, beat, 0.9, { envelope: released(400) })),
  );
  return trackOf(id, notes, {
    gain: 0.5,
    effects: [descriptorOf("eq", { midDb: 2 }), descriptorOf("reverb", { wet: 0.25 })],
  });
}

function drums(id: number, beats: number): PlaybackPlanTrack {
  const notes = every(0.25, beats).map((beat, index) =>
    samplerNote(STRUCK, 40 + (index % 4) * 11, beat, 0.2, { envelope: released(150) }),
  );
  return trackOf(id, notes, {
    gain: 0.6,
    effects: [descriptorOf("compressor", { thresholdDb: -24 }), descriptorOf("limiter", { thresholdDb: -6 })],
  });
}

function recorded(id: number, beats: number): PlaybackPlanTrack {
  // Eight beats are 4 seconds, so the regions follow each other without a gap, and each reads the
  // recording from its own place in the song.
  const regions = every(8, beats).map((beat) => region(RECORDED, beat / 2, 4, { sourceStartSeconds: beat / 2 }));
  return trackOf(id, regions, {
    gain: 0.5,
    effects: [descriptorOf("filter", { cutoffHz: 6000 }), descriptorOf("compressor", {})],
  });
}

function released(releaseMs: number): SamplerEnvelope {
  // With full sustain and no decay, the envelope keeps its level until the release.
  return { delayMs: 0, attackMs: 1, holdMs: 0, decayMs: 0, sustain: 1, releaseMs };
}

function every(step: number, beats: number): number[] {
  // Starts at 0 and drops a step that doesn't fit whole: 10 beats in steps of 4 give 0 and 4.
  return Array.from({ length: Math.floor(beats / step) }, (_, index) => index * step);
}

function chordAt(beat: number): readonly number[] {
  // Each chord lasts four beats, and the four repeat after 16: beat 18 is back at the first.
  return CHORDS[Math.floor(beat / 4) % CHORDS.length];
}

function struckString(): InstrumentSample {
  return sampleOf(STRUCK, 2, (seconds) => {
    // Five harmonics, each weaker in proportion to its number. Their levels add up to less than
    // 2.3, so the factor 0.3 keeps the sum below full scale.
    const partials = [1, 2, 3, 4, 5].map((partial) => Math.sin(2 * Math.PI * 261.6 * partial * seconds) / partial);
    return 0.3 * partials.reduce((sum, partial) => sum + partial) * Math.exp(-2 * seconds);
  });
}

function recording(length: number): InstrumentSample {
  return sampleOf(
    RECORDED,
    length + 4,
    (seconds) => (0.3 * Math.sin(2 * Math.PI * 220 * seconds) * (1 + Math.sin(6 * seconds))) / 2,
  );
}

function sampleOf(id: number, length: number, wave: (seconds: number) => number): InstrumentSample {
  const frameCount = Math.round(length * RATE);
  // The second side runs a millisecond ahead of the first, so the two differ and each needs its
  // own array.
  const channels = [0, 0.001].map((delay) => {
    const channel = new Float32Array(new SharedArrayBuffer(4 * frameCount));
    for (let frame = 0; frame < frameCount; frame++) channel[frame] = wave(frame / RATE + delay);
    return channel;
  });
  return { id, channels, sampleRate: RATE, frameCount };
}
