import { type Fields, fieldsOf } from "../effects/fields.ts";
import { isRecord } from "../record.ts";
import { clampNumber } from "../synth/model/clamp.ts";
import type { ProjectAssetReference } from "../synth/model/projectAssetReference.ts";
import { normalizeSynthVoiceParamsUpdate, type SynthVoiceParamsUpdate } from "../synth/model/voiceParams.ts";
import { normalizePersistedSynthPatch, type TrackSynthPatch } from "./trackSynthPatch.ts";

/** What a track keeps of its instrument besides the preset's name. */
export interface TrackInstrumentSource extends InstrumentMacros {
  /** The older form of a synthesizer's sound; a patch takes precedence. */
  readonly synthVoice?: SynthVoiceParamsUpdate;
  readonly synthPatch?: TrackSynthPatch;
  /** By MIDI note, "0" to "127". */
  readonly drumPads?: Readonly<Record<string, TrackDrumPad>>;
  readonly samplerSample?: TrackSamplerSample;
}

/** What the sampler and the drums can be told; all but the level run from 0 to 1. */
export interface InstrumentMacros {
  readonly levelDb: number;
  readonly tone: number;
  readonly attack: number;
  readonly release: number;
  readonly dynamics: number;
}

export interface TrackDrumPad {
  readonly asset: ProjectAssetReference;
  readonly label: string;
}

export interface TrackSamplerSample extends TrackDrumPad {
  readonly rootMidiNote: number;
}

/** Null removes. */
export interface TrackInstrumentSourceUpdate extends Partial<InstrumentMacros> {
  readonly synthVoice?: SynthVoiceParamsUpdate | null;
  readonly synthPatch?: TrackSynthPatch | null;
  readonly drumPads?: Readonly<Record<string, TrackDrumPad | null>> | null;
  readonly samplerSample?: TrackSamplerSample | null;
}

export const DEFAULT_TRACK_INSTRUMENT_SOURCE: TrackInstrumentSource = Object.freeze({
  levelDb: 0,
  tone: 0.5,
  attack: 0.5,
  release: 0.5,
  dynamics: 0.5,
});

/** Throws a UserPresetError for a patch with a sample that only the preset library holds. */
export function normalizeTrackInstrumentSource(raw?: unknown): TrackInstrumentSource {
  const given = fieldsOf(raw);
  const { levelDb, tone, attack, release, dynamics } = DEFAULT_TRACK_INSTRUMENT_SOURCE;
  const drumPads = copyDrumPads(fieldsOf(given.drumPads));
  return {
    levelDb: clampNumber(given.levelDb, -24, 24, levelDb),
    tone: clampNumber(given.tone, 0, 1, tone),
    attack: clampNumber(given.attack, 0, 1, attack),
    release: clampNumber(given.release, 0, 1, release),
    dynamics: clampNumber(given.dynamics, 0, 1, dynamics),
    ...(given.synthVoice != null && { synthVoice: normalizeSynthVoiceParamsUpdate(given.synthVoice) }),
    ...(given.synthPatch != null && { synthPatch: normalizePersistedSynthPatch(given.synthPatch) }),
    ...(drumPads && { drumPads }),
    ...(isRecord(given.samplerSample) && { samplerSample: copySamplerSample(given.samplerSample) }),
  };
}

function copyDrumPads(pads: Fields): Record<string, TrackDrumPad> | undefined {
  const copies = Object.entries(pads).flatMap(([note, pad]) => (isRecord(pad) ? [[note, copyDrumPad(pad)]] : []));
  return copies.length > 0 ? Object.fromEntries(copies) : undefined;
}

function copyDrumPad({ asset, label }: Fields): TrackDrumPad {
  return { asset: { ...(asset as ProjectAssetReference) }, label: label as string };
}

function copySamplerSample({ asset, rootMidiNote, label }: Fields): TrackSamplerSample {
  return {
    asset: { ...(asset as ProjectAssetReference) },
    rootMidiNote: rootMidiNote as number,
    label: label as string,
  };
}
