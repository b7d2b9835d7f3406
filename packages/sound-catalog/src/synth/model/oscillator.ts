import { deepFreeze } from "../../record.ts";
import type { SynthSampleReference } from "./sampleReference.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "./waveformPosition.ts";

export interface SynthOscillatorParams {
  readonly enabled: boolean;
  readonly source: SynthOscillatorSource;
  /** The shape to return to from a sample. */
  readonly lastSynthWaveformPosition?: number;
  /** The sample to return to from a waveform. */
  readonly lastSampleSource?: SynthOscillatorSampleSource;
  readonly level: number;
  readonly octave: number;
  readonly coarseSemitones: number;
  readonly fineCents: number;
  readonly unison: SynthOscillatorUnison;
}

export type SynthOscillatorSource = SynthOscillatorSynthSource | SynthOscillatorSampleSource;

export interface SynthOscillatorSynthSource {
  readonly mode: "synth";
  readonly waveformPosition: number;
}

export interface SynthOscillatorSampleSource {
  readonly mode: "sample";
  readonly sampleRef: SynthSampleReference;
  /** The note at which the sample sounds at its own pitch. */
  readonly rootMidiNote: number;
  readonly pitchTracking: boolean;
  /** Without a start or an end, the sample plays from its beginning or to its end. */
  readonly startMs?: number;
  readonly endMs?: number;
  readonly fadeInMs?: number;
  readonly fadeOutMs?: number;
  readonly playbackMode?: SynthSamplePlaybackMode;
}

export type SynthSamplePlaybackMode = "oneShot" | "gate";

export interface SynthOscillatorUnison {
  readonly voices: number;
  readonly detuneCents: number;
  readonly spread: number;
}

export const DEFAULT_OSCILLATOR_UNISON: SynthOscillatorUnison = deepFreeze({ voices: 1, detuneCents: 0, spread: 0 });

export function defaultSynthOscillatorSource(
  waveformPosition = SYNTH_WAVEFORM_ANCHOR_POSITIONS.saw,
): SynthOscillatorSynthSource {
  return { mode: "synth", waveformPosition };
}

export function defaultOscillatorParams(waveformPosition?: number): SynthOscillatorParams {
  return {
    enabled: true,
    source: defaultSynthOscillatorSource(waveformPosition),
    level: 0.5,
    octave: 0,
    coarseSemitones: 0,
    fineCents: 0,
    unison: { ...DEFAULT_OSCILLATOR_UNISON },
  };
}

export function disabledOscillatorParams(): SynthOscillatorParams {
  return { ...defaultOscillatorParams(SYNTH_WAVEFORM_ANCHOR_POSITIONS.sine), enabled: false, level: 0 };
}
