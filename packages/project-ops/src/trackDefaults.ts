import { DEFAULT_AUTOMATION_RECORDING_MODE, pickDefined } from "@corvane/sound-catalog";
import type { DeviceIdentity } from "./deviceIdentity.ts";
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

export function playedInstrument(track: TrackRecord): DeviceIdentity {
  const { instrumentId, presetId, deviceKind, instrumentSource } = track;
  const hasOther = deviceKind !== undefined && deviceKind !== DEFAULT_INSTRUMENT.deviceKind;
  const isSilent = !instrumentId && !presetId && !hasOther && !isAudioTrack(track) && !instrumentSource?.samplerSample;
  return isSilent ? DEFAULT_INSTRUMENT : { instrumentId, presetId, deviceKind };
}

export function withTrackDefaults(track: TrackRecord): TrackRecord {
  return { ...TRACK_DEFAULTS, ...pickDefined(track) };
}
