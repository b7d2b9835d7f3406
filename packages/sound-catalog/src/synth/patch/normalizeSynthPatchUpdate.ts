import { type Fields, fieldsOf } from "../../effects/fields.ts";
import { clampNumber } from "../model/clamp.ts";
import { normalizeSynthModMatrixUpdate } from "../model/modMatrix.ts";
import type { SynthOscillatorUnison } from "../model/oscillator.ts";
import { DEFAULT_SYNTH_PATCH } from "../model/synthPatch.ts";
import type {
  SynthOscillatorSourceUpdate,
  SynthOscillatorUpdate,
  SynthPatchUpdate,
} from "../model/synthPatchUpdate.ts";
import { clampWaveformPosition } from "../model/waveformPosition.ts";
import { clampInteger } from "./clampInteger.ts";
import { sampleWindow } from "./normalizeOscillatorSource.ts";
import { normalizeSynthSampleReference } from "./normalizeSampleReference.ts";
import { normalizeSampleSourceMemory } from "./oscillatorMemory.ts";
import { pickDefined } from "./pickDefined.ts";

/**
 * A change to a patch, or the partial patch that a track keeps, reduced to what it names. Values that only a whole patch
 * can settle pass as they are: every merge ends in a complete normalisation.
 */
export function normalizeSynthPatchUpdate(input: unknown): SynthPatchUpdate {
  const given = fieldsOf(input);
  return pickDefined({
    masterLevel: ifGiven(given.masterLevel, (level) => clampNumber(level, 0, 1, DEFAULT_SYNTH_PATCH.masterLevel)),
    oscA: ifGiven(given.oscA, normalizeOscillatorParamsUpdate),
    oscB: ifGiven(given.oscB, normalizeOscillatorParamsUpdate),
    sub: ifGiven(given.sub, (sub) => pick(sub, "enabled", "waveform", "octave", "level")),
    noise: ifGiven(given.noise, (noise) => {
      const { enabled, level } = fieldsOf(noise);
      return pickDefined({ enabled, type: "white", level });
    }),
    filter: ifGiven(given.filter, (filter) =>
      pick(filter, "enabled", "mode", "cutoffHz", "q", "keytrack", "velocityToFilter"),
    ),
    amp: ifGiven(given.amp, (amp) => pick(amp, "velocityToAmp", "envelope")),
    env2: ifGiven(given.env2, (env2) => pick(env2, "envelope")),
    env3: ifGiven(given.env3, (env3) => pick(env3, "envelope")),
    lfo1: given.lfo1,
    lfo2: given.lfo2,
    modMatrix: Array.isArray(given.modMatrix) ? normalizeSynthModMatrixUpdate(given.modMatrix) : undefined,
  }) as SynthPatchUpdate;
}

export function normalizeOscillatorParamsUpdate(update: unknown): SynthOscillatorUpdate {
  const given = fieldsOf(update);
  return pickDefined({
    enabled: given.enabled,
    source: given.source ? normalizeOscillatorSourceUpdate(given.source) : undefined,
    lastSynthWaveformPosition: ifGiven(given.lastSynthWaveformPosition, (position) => clampWaveformPosition(position)),
    lastSampleSource: normalizeSampleSourceMemory(given.lastSampleSource),
    level: limit(given.level, 0, 1),
    octave: limitInteger(given.octave, -2, 2),
    coarseSemitones: limitInteger(given.coarseSemitones, -48, 48),
    fineCents: limit(given.fineCents, -100, 100),
    unison: given.unison ? normalizeUnisonUpdate(given.unison) : undefined,
  }) as SynthOscillatorUpdate;
}

/** Naming a sample is enough to switch to it, whatever the mode says. */
export function normalizeOscillatorSourceUpdate(update: unknown): SynthOscillatorSourceUpdate {
  const given = fieldsOf(update);
  const isSample = given.mode === "sample" || given.sampleRef !== undefined;
  return pickDefined(isSample ? sampleSourceUpdate(given) : synthSourceUpdate(given)) as SynthOscillatorSourceUpdate;
}

export function normalizeUnisonUpdate(update: unknown): Partial<SynthOscillatorUnison> {
  const given = fieldsOf(update);
  return pickDefined({
    voices: limitInteger(given.voices, 1, 8),
    detuneCents: limit(given.detuneCents, 0, 100),
    spread: limit(given.spread, 0, 1),
  }) as Partial<SynthOscillatorUnison>;
}

function sampleSourceUpdate(given: Fields) {
  const { sampleRef, rootMidiNote, pitchTracking, playbackMode } = given;
  return {
    mode: "sample",
    sampleRef: sampleRef ? normalizeSynthSampleReference(sampleRef) : undefined,
    rootMidiNote: limitInteger(rootMidiNote, 0, 127),
    pitchTracking,
    ...sampleWindow(given),
    playbackMode: playbackMode === "gate" || playbackMode === "oneShot" ? playbackMode : undefined,
  };
}

function synthSourceUpdate({ mode, waveformPosition, waveform }: Fields) {
  return {
    mode: mode === "synth" ? mode : undefined,
    waveformPosition: ifGiven(waveformPosition, (position) => clampWaveformPosition(position)),
    waveform,
  };
}

function ifGiven<T>(value: unknown, normalize: (value: unknown) => T): T | undefined {
  return value === undefined ? undefined : normalize(value);
}

function pick(section: unknown, ...fields: string[]): Fields {
  const given = fieldsOf(section);
  return pickDefined(Object.fromEntries(fields.map((field) => [field, given[field]])));
}

/** Anything but a finite number passes as it is. */
function limit(value: unknown, min: number, max: number): unknown {
  return Number.isFinite(value) ? clampNumber(value, min, max, 0) : value;
}

function limitInteger(value: unknown, min: number, max: number): unknown {
  return Number.isFinite(value) ? clampInteger(value, min, max, 0) : value;
}
