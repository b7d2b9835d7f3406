/*
 * Reduces an unknown input to a patch update that holds just the keys it names, so that a merge
 * leaves everything else alone. Oscillator values are limited here, whereas filter, LFO and
 * envelope values pass on for the normalisation after the merge. Nearly every step yields
 * undefined for "not named", and those keys are removed before the result is handed on.
 */
import { clampChoice } from "../../clamp.ts";
import { limitFields, normalizeField, pickFields } from "../../fieldRules.ts";
import { type Fields, fieldsOf } from "../../fields.ts";
import { normalizeSynthModMatrixUpdate } from "../model/modMatrix.ts";
import type { SynthOscillatorUnison } from "../model/oscillator.ts";
import {
  SYNTH_AMP_FIELDS,
  SYNTH_FILTER_FIELDS,
  SYNTH_MASTER_LEVEL,
  SYNTH_NOISE_FIELDS,
  SYNTH_OSCILLATOR_FIELDS,
  SYNTH_SAMPLE_FIELDS,
  SYNTH_SAMPLE_PLAYBACK_MODE,
  SYNTH_SUB_FIELDS,
  SYNTH_UNISON_FIELDS,
} from "../model/synthFields.ts";
import type {
  SynthOscillatorSourceUpdate,
  SynthOscillatorSynthSourceUpdate,
  SynthOscillatorUpdate,
  SynthPatchUpdate,
} from "../model/synthPatchUpdate.ts";
import { clampWaveformPosition } from "../model/waveformPosition.ts";
import { sampleWindow } from "./normalizeOscillatorSource.ts";
import { normalizeSynthSampleReference } from "./normalizeSampleReference.ts";
import { normalizeSampleSourceMemory } from "./oscillatorMemory.ts";
import { pickDefined } from "./pickDefined.ts";

/** Every key that the update may have: one that is forgotten here would be dropped from whatever is changed or stored. */
type EveryKeyOf<Update> = { readonly [Key in keyof Required<Update>]: unknown };

/**
 * A change to a patch, or the partial patch that a track keeps, reduced to what it names. Values that only a whole patch
 * can settle pass as they are: every merge ends in a complete normalisation.
 */
export function normalizeSynthPatchUpdate(input: unknown): SynthPatchUpdate {
  const given = fieldsOf(input);
  // Listing each key, even those that end up undefined, lets the type above refuse a forgotten
  // one. The LFOs pass unread, and any noise update gets the type "white". A matrix that is no
  // array counts as not named, while an empty array is kept, because it is an update in itself.
  const update: EveryKeyOf<SynthPatchUpdate> = {
    masterLevel: ifGiven(given.masterLevel, (level) => normalizeField(SYNTH_MASTER_LEVEL, level)),
    oscA: ifGiven(given.oscA, normalizeOscillatorParamsUpdate),
    oscB: ifGiven(given.oscB, normalizeOscillatorParamsUpdate),
    sub: ifGiven(given.sub, (sub) => pickFields(SYNTH_SUB_FIELDS, fieldsOf(sub))),
    noise: ifGiven(given.noise, (noise) => ({ ...pickFields(SYNTH_NOISE_FIELDS, fieldsOf(noise)), type: "white" })),
    filter: ifGiven(given.filter, (filter) => pickFields(SYNTH_FILTER_FIELDS, fieldsOf(filter))),
    amp: ifGiven(given.amp, (amp) => ({ ...pickFields(SYNTH_AMP_FIELDS, fieldsOf(amp)), ...envelopeOf(amp) })),
    env2: ifGiven(given.env2, envelopeOf),
    env3: ifGiven(given.env3, envelopeOf),
    lfo1: given.lfo1,
    lfo2: given.lfo2,
    modMatrix: Array.isArray(given.modMatrix) ? normalizeSynthModMatrixUpdate(given.modMatrix) : undefined,
  };
  return pickDefined(update) as SynthPatchUpdate;
}

export function normalizeOscillatorParamsUpdate(update: unknown): SynthOscillatorUpdate {
  const given = fieldsOf(update);
  // Only numbers are limited here. A value that can't be read, such as a null octave, stays for
  // the merge to settle.
  const { enabled, ...settings } = limitFields(SYNTH_OSCILLATOR_FIELDS, given);
  // A source or unison of null is dropped as if it were not named, but a remembered position of
  // null counts as given and is clamped.
  return pickDefined({
    enabled,
    source: given.source ? normalizeOscillatorSourceUpdate(given.source) : undefined,
    lastSynthWaveformPosition: ifGiven(given.lastSynthWaveformPosition, (position) => clampWaveformPosition(position)),
    lastSampleSource: normalizeSampleSourceMemory(given.lastSampleSource),
    ...settings,
    unison: given.unison ? normalizeUnisonUpdate(given.unison) : undefined,
  }) as SynthOscillatorUpdate;
}

/** Naming a sample is enough to switch to it, whatever the mode says. */
export function normalizeOscillatorSourceUpdate(update: unknown): SynthOscillatorSourceUpdate {
  const given = fieldsOf(update);
  // Even a null reference counts as naming a sample: { sampleRef: null } becomes { mode: "sample"
  // }, without a reference. A mode of "synth" loses against a reference.
  const isSample = given.mode === "sample" || given.sampleRef !== undefined;
  return pickDefined(isSample ? sampleSourceUpdate(given) : synthSourceUpdate(given)) as SynthOscillatorSourceUpdate;
}

export function normalizeUnisonUpdate(update: unknown): Partial<SynthOscillatorUnison> {
  return pickDefined(limitFields(SYNTH_UNISON_FIELDS, fieldsOf(update))) as Partial<SynthOscillatorUnison>;
}

function sampleSourceUpdate(given: Fields): Fields {
  // Unlike in a stored patch, the root note is rounded here: 60.5 becomes 61. Window times appear
  // only if given, and a null startMs gives 0. An unknown playback mode such as "loop" is left
  // out, so it can't overwrite the current one.
  return {
    mode: "sample",
    sampleRef: given.sampleRef ? normalizeSynthSampleReference(given.sampleRef) : undefined,
    ...limitFields(SYNTH_SAMPLE_FIELDS, given),
    ...sampleWindow(given),
    playbackMode: clampChoice(given.playbackMode, SYNTH_SAMPLE_PLAYBACK_MODE.choices, undefined),
  };
}

function synthSourceUpdate({ mode, waveformPosition, waveform }: Fields): EveryKeyOf<SynthOscillatorSynthSourceUpdate> {
  // A mode other than "synth" is dropped. The waveform name stays as written, even "odd", because
  // the full normalisation turns it into a position when none is given.
  return {
    mode: mode === "synth" ? mode : undefined,
    waveformPosition: ifGiven(waveformPosition, (position) => clampWaveformPosition(position)),
    waveform,
  };
}

function envelopeOf(section: unknown): Fields {
  // Without an envelope this holds an undefined key, which ifGiven removes, so { amp: {} } stays {
  // amp: {} }.
  return { envelope: fieldsOf(section).envelope };
}

function ifGiven<T extends number | object>(value: unknown, normalize: (value: unknown) => T): T | undefined {
  // Null is not skipped: the normaliser decides what it means, which is how a null master level
  // gets its default.
  if (value === undefined) return undefined;
  const normalized = normalize(value);
  // Objects lose their undefined keys here, so the callers can list every field without checking
  // which were given.
  return typeof normalized === "object" ? pickDefined(normalized) : normalized;
}
