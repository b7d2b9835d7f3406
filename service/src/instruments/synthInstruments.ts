import {
  copySynthFactoryPresetPatch,
  type GmInstrumentCategory,
  mergeSynthPatch,
  SYNTH_FACTORY_KEYS_POLY_ID,
  SYNTH_FACTORY_LEAD_DETUNED_ID,
  SYNTH_FACTORY_PAD_WIDE_ID,
  SYNTH_FACTORY_PLUCK_FILTER_ID,
  type SynthPatch,
} from "@corvane/sound-catalog";
import { type ManifestSample, noteName } from "./manifestSamples.ts";

/** In timecents to -100 dB, so that nothing is heard after half a second. */
const RELEASE = -316;

/** An instrument whose samples the studio's own synthesizer plays once. */
export interface SynthInstrument {
  readonly id: string;
  readonly displayName: string;
  readonly category: GmInstrumentCategory;
  readonly patch: SynthPatch;
  /** How long each sample is held, and how long it is in all. */
  readonly heldSeconds: number;
  readonly seconds: number;
  /** Sounds as long as its key is down. */
  readonly isLooped: boolean;
}

/** With more of them the sound would change less from key to key, and each would be another megabyte. */
const ROOTS = [36, 48, 60, 72, 84];
export const SAMPLE_RATE = 44100;
/** The loop's end runs into its beginning, so that the seam can't be heard. */
export const LOOP = { startSeconds: 2, endSeconds: 5, seamSeconds: 0.5 };

const factory = copySynthFactoryPresetPatch;

export const SYNTH_INSTRUMENTS: readonly SynthInstrument[] = [
  {
    id: "Lofi",
    displayName: "Lofi",
    category: "piano",
    patch: mergeSynthPatch(factory(SYNTH_FACTORY_KEYS_POLY_ID), {
      noise: { enabled: true, level: 0.02 },
      filter: { enabled: true, cutoffHz: 1500 },
      amp: { envelope: { attackMs: 4, decayMs: 3500, sustain: 0, releaseMs: 500 } },
      lfo1: { enabled: true, rateHz: 0.7 },
      modMatrix: [{ source: "lfo1", target: "oscAPitch", depth: 0.004 }],
    }),
    heldSeconds: 5,
    seconds: 6,
    isLooped: false,
  },
  {
    id: "SquareSaw",
    displayName: "Square Saw",
    category: "synthLead",
    patch: mergeSynthPatch(factory(SYNTH_FACTORY_LEAD_DETUNED_ID), { oscB: { source: { waveform: "square" } } }),
    heldSeconds: 5.5,
    seconds: 6,
    isLooped: true,
  },
  {
    id: "WidePad",
    displayName: "Wide Pad",
    category: "synthPad",
    patch: factory(SYNTH_FACTORY_PAD_WIDE_ID),
    heldSeconds: 5.5,
    seconds: 6,
    isLooped: true,
  },
  {
    id: "WidePluck",
    displayName: "Wide Pluck",
    category: "synthLead",
    patch: mergeSynthPatch(factory(SYNTH_FACTORY_PLUCK_FILTER_ID), {
      oscA: { unison: { voices: 3, detuneCents: 14, spread: 0.8 } },
      amp: { envelope: { decayMs: 900, sustain: 0, releaseMs: 600 } },
    }),
    heldSeconds: 2,
    seconds: 3,
    isLooped: false,
  },
];

/** `pathOf` names the file for an instrument's sample at a key. */
export function synthInstrumentSamples(
  instrument: SynthInstrument,
  pathOf: (instrument: SynthInstrument, key: number) => string,
): ManifestSample[] {
  return ROOTS.map((root, index) => ({
    path: pathOf(instrument, root),
    presetId: `${instrument.id}:default`,
    noteName: noteName(root),
    midiNote: root,
    keyLow: index === 0 ? 0 : (ROOTS[index - 1] + root) / 2 + 1,
    keyHigh: index === ROOTS.length - 1 ? 127 : (root + ROOTS[index + 1]) / 2,
    velocityLow: 0,
    velocityHigh: 127,
    channelLayout: "stereoInterleaved",
    sampleRate: SAMPLE_RATE,
    volEnvRelease: RELEASE,
    ...(instrument.isLooped && {
      loopMode: "forward" as const,
      loopSource: "sf2" as const,
      loopStartFrame: LOOP.startSeconds * SAMPLE_RATE,
      loopEndFrame: LOOP.endSeconds * SAMPLE_RATE,
    }),
  }));
}
