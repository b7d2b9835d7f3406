/*
 * Checks how loose input becomes a voice, in the two ways the model offers. A full voice gets a
 * value for each field, while an update must stay partial, or merging it would overwrite settings
 * nobody named. The last test covers the merge, which relies on both envelopes being combined
 * field by field.
 */
import { expect, test } from "vitest";
import { normalizeAmpEnvelopeUpdate, normalizeSynthGenericEnvelope } from "./envelopes.ts";
import {
  DEFAULT_SYNTH_VOICE_PARAMS,
  mergeSynthVoiceParams,
  normalizeSynthVoiceParams,
  normalizeSynthVoiceParamsUpdate,
  SYNTH_WAVEFORM_VOICE_PARAMS,
} from "./voiceParams.ts";

test("what a voice lacks comes from the default voice, not from its waveform's preset", () => {
  expect(normalizeSynthVoiceParams(undefined)).toEqual(DEFAULT_SYNTH_VOICE_PARAMS);
  expect(normalizeSynthVoiceParams({ waveform: "saw" })).toEqual({ ...DEFAULT_SYNTH_VOICE_PARAMS, waveform: "saw" });
});

test("a full voice has every value in range", () => {
  const voice = normalizeSynthVoiceParams({
    waveform: "noise",
    filterCutoffHz: 50000,
    filterQ: 0.1,
    gain: "0.5",
    ampEnvelope: { attackMs: 9000, holdMs: 3 },
    filterEnvelope: { amountOctaves: -8 },
  });
  // The waveform stays sine because noise is not one of the choices, and the gain stays 0.2
  // because a string is not a number. Numbers out of range go to the nearest limit, and the
  // unknown holdMs disappears.
  expect(voice).toEqual({
    ...DEFAULT_SYNTH_VOICE_PARAMS,
    filterCutoffHz: 18000,
    filterQ: 0.5,
    ampEnvelope: { ...DEFAULT_SYNTH_VOICE_PARAMS.ampEnvelope, attackMs: 5000 },
    filterEnvelope: { ...DEFAULT_SYNTH_VOICE_PARAMS.filterEnvelope, amountOctaves: -6 },
  });
  // The generic envelope has no delay, so delayMs is dropped instead of being kept as an extra
  // field.
  expect(normalizeSynthGenericEnvelope({ delayMs: 5, sustain: 2 })).toEqual({
    attackMs: 5,
    decayMs: 400,
    sustain: 1,
    releaseMs: 150,
  });
});

test("an update keeps what can be used and names nothing else", () => {
  const update = { waveform: "noise", filterQ: "wide", ampEnvelope: { sustain: null }, filterEnvelope: {}, color: 1 };
  // A named number always yields a number: "wide" becomes the default 0.7, and the null sustain
  // becomes 0. The unknown waveform and the empty filter envelope vanish without leaving a key.
  expect(normalizeSynthVoiceParamsUpdate(update)).toStrictEqual({ filterQ: 0.7, ampEnvelope: { sustain: 0 } });
  expect(normalizeSynthVoiceParamsUpdate("saw")).toStrictEqual({});
  // An amount in octaves belongs to the filter envelope alone, so nothing usable remains and the
  // result is undefined, not an empty object.
  expect([normalizeAmpEnvelopeUpdate(4), normalizeAmpEnvelopeUpdate({ amountOctaves: 1 })]).toEqual([
    undefined,
    undefined,
  ]);
});

test("merging reaches into the envelopes", () => {
  const { saw } = SYNTH_WAVEFORM_VOICE_PARAMS;
  expect(mergeSynthVoiceParams(saw, { gain: 0.4, ampEnvelope: { attackMs: 50 } })).toEqual({
    ...saw,
    gain: 0.4,
    ampEnvelope: { delayMs: 0, attackMs: 50, decayMs: 200, sustain: 0.6, releaseMs: 150 },
  });
  expect(mergeSynthVoiceParams(saw)).toEqual(saw);
});
