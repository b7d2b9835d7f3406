/*
 * Converts a synthesizer's patch from the catalog's form to the one that is sent to the engine.
 * Planned tracks and live notes take the same path: the patch is converted first, with samples
 * named by key, and the host's buffer ids are put into the sample sources afterwards. Tempo
 * matters only to LFOs that follow it, and a track's level becomes the gain, apart from the
 * patch's own master level.
 */
import type {
  PlaybackInstrumentProgram,
  SynthLfoWire,
  SynthOscillatorSourceWire,
  SynthOscillatorWire,
  SynthPatchWire,
  SynthVoiceLayer,
} from "@corvane/agent";
import { nearestSynthWaveform, type SynthPatch, synthSampleReferenceKey } from "@corvane/sound-catalog";
import { noteDivisionBeats } from "../../host/effects/noteDivisions.ts";
import { applyLevelDb } from "../../sampler/noteValues.ts";
import { resolveTrackSynthPatch, type SynthSource } from "./trackSynthPatch.ts";

/** The host's buffers of the samples that a patch's oscillators play, as far as they are known. */
export interface OscillatorBufferIds {
  readonly oscA?: number;
  readonly oscB?: number;
}

export function buildEngineSynthPatch(patch: SynthPatch, tempoBpm = 120, levelDb = 0): SynthPatchWire {
  const { masterLevel, oscA, oscB, sub, noise, lfo1, lfo2, modMatrix, filter, amp, env2, env3 } = patch;
  // A filter that is off is left out entirely: spreading false adds no field. At -6 dB the gain is
  // about 0.501, at 0 dB it is 1.
  return {
    patchVersion: 2,
    gain: applyLevelDb(levelDb, 1),
    masterLevel,
    oscA: engineOscillator(oscA),
    oscB: engineOscillator(oscB),
    sub,
    noise: { enabled: noise.enabled, level: noise.level },
    lfo1: engineLfo(lfo1, tempoBpm),
    lfo2: engineLfo(lfo2, tempoBpm),
    modMatrix,
    ...(filter.enabled && { filter: { ...filter, enabled: true } }),
    ampEnvelope: amp.envelope,
    velocityToAmp: amp.velocityToAmp,
    env2,
    env3,
  };
}

function engineOscillator({
  enabled,
  source,
  level,
  octave,
  coarseSemitones,
  fineCents,
  unison,
}: SynthPatch["oscA"]): SynthOscillatorWire {
  return { enabled, source: engineSource(source), level, octave, coarseSemitones, fineCents, unison };
}

function engineSource(source: SynthPatch["oscA"]["source"]): SynthOscillatorSourceWire {
  if (source.mode === "synth") return source;
  const { sampleRef, ...sample } = source;
  // The default mode stands before the spread, so that a mode of the sample's own replaces it. The
  // reference itself is taken out and only its key goes along.
  return { playbackMode: "oneShot", ...sample, sampleId: synthSampleReferenceKey(sampleRef) };
}

function engineLfo({ syncDivision, ...lfo }: SynthPatch["lfo1"], tempoBpm: number): SynthLfoWire {
  // Both the mode and a division are needed. An LFO that runs free may still carry a division,
  // which is dropped here either way.
  const follows = lfo.rateMode === "sync" && syncDivision;
  return follows ? { ...lfo, syncPeriodBeats: noteDivisionBeats(syncDivision, tempoBpm) } : lfo;
}

export const withOscillatorBufferIds = (
  patch: SynthPatchWire,
  { oscA, oscB }: OscillatorBufferIds,
): SynthPatchWire => ({
  ...patch,
  oscA: withBufferId(patch.oscA, oscA),
  oscB: withBufferId(patch.oscB, oscB),
});

/**
 * An id for an oscillator that isn't playing a sample is ignored. The comparison with undefined
 * lets a buffer id of 0 through.
 */
function withBufferId(oscillator: SynthOscillatorWire, bufferId: number | undefined): SynthOscillatorWire {
  const { source } = oscillator;
  return source.mode === "sample" && bufferId !== undefined
    ? { ...oscillator, source: { ...source, bufferId } }
    : oscillator;
}

/** What a plan says of a synthesizer's track. */
export function synthInstrumentProgram(
  presetId: string,
  source: SynthSource,
  tempoBpm: number,
  bufferIds: OscillatorBufferIds = {},
): Extract<PlaybackInstrumentProgram, { kind: "synth" }> {
  const patch = buildEngineSynthPatch(resolveTrackSynthPatch(presetId, source), tempoBpm, source?.levelDb);
  return { kind: "synth", presetId, patch: withOscillatorBufferIds(patch, bufferIds) };
}

interface SynthVoice
  extends Pick<
    SynthVoiceLayer,
    "trackId" | "voiceId" | "voiceScope" | "frequencyHz" | "pitchMidi" | "velocity" | "pan"
  > {
  readonly patch: SynthPatch;
  readonly tempoBpm?: number;
  readonly levelDb?: number;
  readonly oscABufferId?: number;
  readonly oscBBufferId?: number;
}

/** A single note of a synthesizer, played live. */
export function buildSynthVoiceLayer({
  patch,
  tempoBpm,
  levelDb,
  oscABufferId,
  oscBBufferId,
  ...note
}: SynthVoice): SynthVoiceLayer {
  // The layer names a single waveform, taken from the first oscillator alone. A sample has no
  // waveform position, hence the sine.
  const { source } = patch.oscA;
  const enginePatch = buildEngineSynthPatch(patch, tempoBpm, levelDb);
  return {
    ...withOscillatorBufferIds(enginePatch, { oscA: oscABufferId, oscB: oscBBufferId }),
    ...note,
    waveform: source.mode === "synth" ? nearestSynthWaveform(source.waveformPosition) : "sine",
  };
}
