/*
 * Describes an oscillator's settings and builds its default and disabled forms. Most field types
 * and default values come from the rule tables, so the two follow a change there together. The
 * source is either a waveform or a sample, told apart by `mode`.
 */
import { defaultsOf, type FieldValue, type FieldValues } from "../../fieldRules.ts";
import { deepFreeze } from "../../record.ts";
import type { SynthSampleReference } from "./sampleReference.ts";
import {
  SYNTH_OSCILLATOR_FIELDS,
  type SYNTH_SAMPLE_FIELDS,
  type SYNTH_SAMPLE_PLAYBACK_MODE,
  type SYNTH_SAMPLE_WINDOW_FIELDS,
  SYNTH_UNISON_FIELDS,
  type SYNTH_WAVEFORM_FIELDS,
} from "./synthFields.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "./waveformPosition.ts";

export interface SynthOscillatorParams extends Readonly<FieldValues<typeof SYNTH_OSCILLATOR_FIELDS>> {
  readonly source: SynthOscillatorSource;
  /** The shape to return to from a sample. */
  readonly lastSynthWaveformPosition?: number;
  /** The sample to return to from a waveform. */
  readonly lastSampleSource?: SynthOscillatorSampleSource;
  readonly unison: SynthOscillatorUnison;
}

export type SynthOscillatorSource = SynthOscillatorSynthSource | SynthOscillatorSampleSource;

export interface SynthOscillatorSynthSource extends Readonly<FieldValues<typeof SYNTH_WAVEFORM_FIELDS>> {
  readonly mode: "synth";
}

/**
 * The window fields and the playback mode may be missing, so code that reads them has to handle
 * undefined.
 */
export interface SynthOscillatorSampleSource
  extends Readonly<FieldValues<typeof SYNTH_SAMPLE_FIELDS>>,
    Readonly<Partial<FieldValues<typeof SYNTH_SAMPLE_WINDOW_FIELDS>>> {
  readonly mode: "sample";
  readonly sampleRef: SynthSampleReference;
  readonly playbackMode?: SynthSamplePlaybackMode;
}

type SynthSamplePlaybackMode = FieldValue<typeof SYNTH_SAMPLE_PLAYBACK_MODE>;

export type SynthOscillatorUnison = Readonly<FieldValues<typeof SYNTH_UNISON_FIELDS>>;

/**
 * Frozen because it is shared; `defaultOscillatorParams` copies it, so each oscillator gets a
 * unison object of its own.
 */
export const DEFAULT_OSCILLATOR_UNISON: SynthOscillatorUnison = deepFreeze(defaultsOf(SYNTH_UNISON_FIELDS));

/**
 * The default also applies to an explicit undefined, which lets `defaultOscillatorParams` pass its
 * optional argument straight on.
 */
export function defaultSynthOscillatorSource(
  waveformPosition = SYNTH_WAVEFORM_ANCHOR_POSITIONS.saw,
): SynthOscillatorSynthSource {
  return { mode: "synth", waveformPosition };
}

export function defaultOscillatorParams(waveformPosition?: number): SynthOscillatorParams {
  const { enabled, ...settings } = defaultsOf(SYNTH_OSCILLATOR_FIELDS);
  return {
    enabled,
    source: defaultSynthOscillatorSource(waveformPosition),
    ...settings,
    unison: { ...DEFAULT_OSCILLATOR_UNISON },
  };
}

/**
 * The overrides follow the spread, so they replace the defaults of `enabled: true` and level 0.5.
 * Tuning and unison keep their defaults.
 */
export function disabledOscillatorParams(): SynthOscillatorParams {
  return { ...defaultOscillatorParams(SYNTH_WAVEFORM_ANCHOR_POSITIONS.sine), enabled: false, level: 0 };
}
