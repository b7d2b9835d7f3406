import { DEFAULT_AUTOMATION_RECORDING_MODE, pickDefined } from "@corvane/sound-catalog";
import { type DeviceIdentity, effectiveTrackDeviceKind } from "./deviceIdentity.ts";
import type { UndoneByUpdate } from "./recordFields/trackFields.ts";
import type { TrackRecord } from "./records.ts";
import { isAudioTrack } from "./trackKind.ts";

/**
 * What a track plays at until someone sets it: new tracks don't hold these fields. Taking a first change back writes the
 * default, for no operation takes such a field away; a colour is given to every new track.
 */
const TRACK_DEFAULTS = {
  volume: 0.85,
  pan: 0,
  muted: false,
  solo: false,
  automationMode: DEFAULT_AUTOMATION_RECORDING_MODE,
} as const satisfies Partial<TrackRecord> & Required<Pick<TrackRecord, Exclude<UndoneByUpdate, "colorIndex">>>;

/** What every part of the studio plays on a MIDI track that has no instrument. */
export const DEFAULT_INSTRUMENT = {
  instrumentId: "Sine Wave",
  presetId: "Sine Wave",
  deviceKind: "synth",
} as const satisfies DeviceIdentity;

/** Also what a record leaves out: an instrument's name stands for its preset, and the other way round. */
export function playedInstrument(track: TrackRecord): DeviceIdentity {
  const { instrumentId, presetId, deviceKind, instrumentSource } = track;
  const stored = { instrumentId, presetId, deviceKind };
  if (isAudioTrack(track) || instrumentSource?.samplerSample) return stored;
  const name = instrumentId || presetId;
  if (name) {
    return {
      instrumentId: name,
      presetId: presetId || name,
      deviceKind: effectiveTrackDeviceKind(stored),
    };
  }
  const hasOther = deviceKind !== undefined && deviceKind !== DEFAULT_INSTRUMENT.deviceKind;
  return hasOther ? stored : DEFAULT_INSTRUMENT;
}

export function withTrackDefaults(track: TrackRecord): TrackRecord {
  return { ...TRACK_DEFAULTS, ...pickDefined(track) };
}
