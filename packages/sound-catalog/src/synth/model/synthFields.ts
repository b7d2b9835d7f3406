import { FILTER_MODES, FILTER_Q_MAX, FILTER_Q_MIN } from "../../effects/effectKinds.ts";
import { choiceRule, type FieldRule, type FieldRules, numberRule, switchRule, wholeRule } from "../../fieldRules.ts";
import { type ParamRule, paramRule } from "../../params/paramRule.ts";
import { SYNTH_LFO_WAVEFORMS } from "./nameSets.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS, SYNTH_WAVEFORM_MORPH_MAX } from "./waveformPosition.ts";

// What a synthesizer's patch consists of, a row for each field. A new row is at once part of the patch's type, default,
// schema, strict test, normalising, updates and device parameters, and the audio host doesn't compile until it reads it.
// Stored presets lack the new field, and are read only when they are complete: fill it in for them first.

const AMPLITUDE = { laneScale: "amplitude" } as const;
const MS = { unit: "ms" } as const;

export const SYNTH_OSCILLATOR_FIELDS = {
  enabled: switchRule(true),
  level: paramRule("Level", numberRule(0, 1, 0.5), AMPLITUDE),
  octave: paramRule("Octave", wholeRule(-2, 2, 0)),
  coarseSemitones: paramRule("Coarse", wholeRule(-48, 48, 0)),
  fineCents: paramRule("Fine", numberRule(-100, 100, 0)),
};

export const SYNTH_UNISON_FIELDS = {
  voices: paramRule("Unison Voices", wholeRule(1, 8, 1)),
  detuneCents: paramRule("Unison Detune", numberRule(0, 100, 0)),
  spread: paramRule("Unison Spread", numberRule(0, 1, 0)),
};

export const SYNTH_WAVEFORM_FIELDS = {
  waveformPosition: paramRule("Waveform", numberRule(0, SYNTH_WAVEFORM_MORPH_MAX, SYNTH_WAVEFORM_ANCHOR_POSITIONS.saw)),
};

export const SYNTH_SAMPLE_FIELDS = {
  /** The note at which the sample sounds at its own pitch. */
  rootMidiNote: wholeRule(0, 127, 60),
  pitchTracking: switchRule(true),
};

/** Without a start or an end, the sample plays from its beginning or to its end. */
export const SYNTH_SAMPLE_WINDOW_FIELDS = {
  startMs: numberRule(0, 5000, 0),
  endMs: numberRule(0, 5000, 0),
  fadeInMs: numberRule(0, 500, 0),
  fadeOutMs: numberRule(0, 500, 0),
};

export const SYNTH_SAMPLE_PLAYBACK_MODE = choiceRule(["oneShot", "gate"], "oneShot");

export const SYNTH_SUB_FIELDS = {
  enabled: switchRule(),
  waveform: choiceRule(["sine", "square"], "sine"),
  octave: choiceRule([-1, -2], -1),
  level: paramRule("Level", numberRule(0, 1, 0.35), AMPLITUDE),
};

export const SYNTH_NOISE_FIELDS = {
  enabled: switchRule(),
  type: choiceRule(["white"], "white"),
  level: paramRule("Level", numberRule(0, 1, 0), AMPLITUDE),
};

export const SYNTH_FILTER_FIELDS = {
  enabled: switchRule(),
  mode: choiceRule(FILTER_MODES, "lowpass"),
  cutoffHz: paramRule("Cutoff", numberRule(20, 18000, 4000), { unit: "Hz", interpolation: "log" }),
  q: paramRule("Q", numberRule(FILTER_Q_MIN, FILTER_Q_MAX, 0.7)),
  keytrack: paramRule("Keytrack", numberRule(0, 1, 0)),
  velocityToFilter: paramRule("Velocity", numberRule(0, 1, 0)),
};

export const SYNTH_AMP_FIELDS = { velocityToAmp: paramRule("Velocity", numberRule(0, 1, 1)) };

export const SYNTH_ENVELOPE_FIELDS = {
  attackMs: paramRule("Attack", numberRule(0, 5000, 5), MS),
  decayMs: paramRule("Decay", numberRule(0, 10000, 400), MS),
  sustain: paramRule("Sustain", numberRule(0, 1, 0.5)),
  releaseMs: paramRule("Release", numberRule(0, 10000, 150), MS),
};

export const SYNTH_AMP_ENVELOPE_FIELDS = {
  delayMs: paramRule("Delay", numberRule(0, 5000, 0), MS),
  ...SYNTH_ENVELOPE_FIELDS,
  attackMs: { ...SYNTH_ENVELOPE_FIELDS.attackMs, default: 8 },
  decayMs: { ...SYNTH_ENVELOPE_FIELDS.decayMs, default: 300 },
  sustain: { ...SYNTH_ENVELOPE_FIELDS.sustain, default: 0.7, ...AMPLITUDE },
};

export const SYNTH_LFO_FIELDS = {
  enabled: switchRule(),
  waveform: choiceRule(SYNTH_LFO_WAVEFORMS, "sine"),
  /** Free runs at `rateHz`; sync follows the tempo at `syncDivision`. */
  rateMode: choiceRule(["free", "sync"], "free"),
  rateHz: paramRule("Rate", numberRule(0.01, 40, 1), { unit: "Hz", interpolation: "log" }),
  phaseDeg: paramRule("Phase", numberRule(0, 360, 0)),
  retrigger: switchRule(),
  fadeInMs: paramRule("Fade In", numberRule(0, 5000, 0), MS),
};

export const SYNTH_MASTER_LEVEL = paramRule("Level", numberRule(0, 1, 0.2), AMPLITUDE);

const SOURCE = {
  ...SYNTH_WAVEFORM_FIELDS,
  ...SYNTH_SAMPLE_FIELDS,
  ...SYNTH_SAMPLE_WINDOW_FIELDS,
  playbackMode: SYNTH_SAMPLE_PLAYBACK_MODE,
};

const SECTIONS = {
  oscA: SYNTH_OSCILLATOR_FIELDS,
  "oscA.unison": SYNTH_UNISON_FIELDS,
  "oscA.source": SOURCE,
  oscB: SYNTH_OSCILLATOR_FIELDS,
  "oscB.unison": SYNTH_UNISON_FIELDS,
  "oscB.source": SOURCE,
  sub: SYNTH_SUB_FIELDS,
  noise: SYNTH_NOISE_FIELDS,
  filter: SYNTH_FILTER_FIELDS,
  amp: SYNTH_AMP_FIELDS,
  "amp.envelope": SYNTH_AMP_ENVELOPE_FIELDS,
  "env2.envelope": SYNTH_ENVELOPE_FIELDS,
  "env3.envelope": SYNTH_ENVELOPE_FIELDS,
  lfo1: SYNTH_LFO_FIELDS,
  lfo2: SYNTH_LFO_FIELDS,
};

type Sections = typeof SECTIONS;
type SectionPath = keyof Sections;
type ParamsOf<Fields> = { [Field in keyof Fields]: Fields[Field] extends ParamRule ? Field : never }[keyof Fields];

/** Where in the patch a field stands, such as "filter.mode". */
export type SynthFieldPath =
  "masterLevel" | { [Path in SectionPath]: `${Path}.${keyof Sections[Path] & string}` }[SectionPath];

/** Those that can be set by path, such as "filter.cutoffHz". */
export type SynthParamPath =
  "masterLevel" | { [Path in SectionPath]: `${Path}.${ParamsOf<Sections[Path]> & string}` }[SectionPath];

export const SYNTH_FIELD_BY_PATH = Object.fromEntries([
  ...Object.entries<FieldRules>(SECTIONS).flatMap(([section, fields]) =>
    Object.entries(fields).map(([field, rule]) => [`${section}.${field}`, rule]),
  ),
  ["masterLevel", SYNTH_MASTER_LEVEL],
]) as Readonly<Record<SynthParamPath, ParamRule> & Record<SynthFieldPath, FieldRule>>;
