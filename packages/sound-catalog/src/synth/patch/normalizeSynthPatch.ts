import { FILTER_Q_MAX, FILTER_Q_MIN } from "../../effects/effectKinds.ts";
import { type Fields, fieldsOf } from "../../effects/fields.ts";
import { clampBoolean, clampNumber } from "../model/clamp.ts";
import { normalizeSynthAmpEnvelope, normalizeSynthGenericEnvelope } from "../model/envelopes.ts";
import { normalizeSynthModMatrix } from "../model/modMatrix.ts";
import { clampFilterMode } from "../model/nameSets.ts";
import {
  DEFAULT_SYNTH_PATCH,
  SYNTH_PATCH_VERSION,
  type SynthFilterParams,
  type SynthNoiseParams,
  type SynthPatch,
  type SynthSubParams,
} from "../model/synthPatch.ts";
import { normalizeSynthLfoParams } from "./normalizeLfo.ts";
import { normalizeSynthOscillatorParams } from "./normalizeOscillator.ts";

/**
 * A complete patch out of whatever was stored or written down: an older patch, part of one, or nothing. What is missing
 * or unusable comes from the default patch.
 */
export function normalizeSynthPatch(input: unknown): SynthPatch {
  const given = fieldsOf(input);
  const fallback = DEFAULT_SYNTH_PATCH;
  const amp = fieldsOf(given.amp);
  return {
    version: SYNTH_PATCH_VERSION,
    oscA: normalizeSynthOscillatorParams(given.oscA, fallback.oscA),
    oscB: normalizeSynthOscillatorParams(given.oscB, fallback.oscB),
    sub: normalizeSub(fieldsOf(given.sub)),
    noise: normalizeNoise(fieldsOf(given.noise)),
    filter: normalizeFilter(fieldsOf(given.filter)),
    amp: {
      envelope: normalizeSynthAmpEnvelope(amp.envelope, fallback.amp.envelope),
      velocityToAmp: clampNumber(amp.velocityToAmp, 0, 1, fallback.amp.velocityToAmp),
    },
    env2: { envelope: normalizeSynthGenericEnvelope(fieldsOf(given.env2).envelope, fallback.env2.envelope) },
    env3: { envelope: normalizeSynthGenericEnvelope(fieldsOf(given.env3).envelope, fallback.env3.envelope) },
    lfo1: normalizeSynthLfoParams(given.lfo1, fallback.lfo1),
    lfo2: normalizeSynthLfoParams(given.lfo2, fallback.lfo2),
    modMatrix: normalizeSynthModMatrix(given.modMatrix ?? fallback.modMatrix),
    masterLevel: clampNumber(given.masterLevel, 0, 1, fallback.masterLevel),
  };
}

function normalizeSub(given: Fields): SynthSubParams {
  const fallback = DEFAULT_SYNTH_PATCH.sub;
  return {
    enabled: clampBoolean(given.enabled, fallback.enabled),
    waveform: given.waveform === "square" ? "square" : "sine",
    octave: given.octave === -2 ? -2 : -1,
    level: clampNumber(given.level, 0, 1, fallback.level),
  };
}

function normalizeNoise(given: Fields): SynthNoiseParams {
  const fallback = DEFAULT_SYNTH_PATCH.noise;
  return {
    enabled: clampBoolean(given.enabled, fallback.enabled),
    type: "white",
    level: clampNumber(given.level, 0, 1, fallback.level),
  };
}

function normalizeFilter(given: Fields): SynthFilterParams {
  const fallback = DEFAULT_SYNTH_PATCH.filter;
  return {
    enabled: clampBoolean(given.enabled, fallback.enabled),
    mode: clampFilterMode(given.mode, fallback.mode),
    cutoffHz: clampNumber(given.cutoffHz, 20, 18000, fallback.cutoffHz),
    q: clampNumber(given.q, FILTER_Q_MIN, FILTER_Q_MAX, fallback.q),
    keytrack: clampNumber(given.keytrack, 0, 1, fallback.keytrack),
    velocityToFilter: clampNumber(given.velocityToFilter, 0, 1, fallback.velocityToFilter),
  };
}
