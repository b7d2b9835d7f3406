import { defaultsOf, normalizeFields } from "../fieldRules.ts";
import { type Fields, fieldsOf } from "../fields.ts";
import { isRecord } from "../record.ts";
import type { ProjectAssetReference } from "../synth/model/projectAssetReference.ts";
import { normalizeSynthVoiceParamsUpdate, type SynthVoiceParamsUpdate } from "../synth/model/voiceParams.ts";
import { INSTRUMENT_MACRO_FIELDS, type InstrumentMacros } from "./instrumentMacros.ts";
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
  /** Removed before the rest applies: a combined update may begin anew with what it goes on to change in part. */
  readonly removedFirst?: readonly PartlyChangedField[];
}

/** What an update can change without replacing it. */
export type PartlyChangedField = "synthVoice" | "synthPatch" | "drumPads";

export const DEFAULT_TRACK_INSTRUMENT_SOURCE: TrackInstrumentSource = Object.freeze(
  defaultsOf(INSTRUMENT_MACRO_FIELDS),
);

/** Throws a UserPresetError for a patch with a sample that only the preset library holds. */
export function normalizeTrackInstrumentSource(raw?: unknown): TrackInstrumentSource {
  const given = fieldsOf(raw);
  const drumPads = copyDrumPads(fieldsOf(given.drumPads));
  return {
    ...normalizeFields(INSTRUMENT_MACRO_FIELDS, given),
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
