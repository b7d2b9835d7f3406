// The one form in which a track's instrument is compared and shown, whatever older projects call it.

import type { TrackRecord } from "@corvane/project-ops";
import { isSyntheticPresetId } from "@corvane/sound-catalog";

const DEFAULT_INSTRUMENT = "Sine Wave";
const USER_SAMPLE_PREFIX = "UserSample-";

/** Instruments that have been replaced, whichever of their variants was meant. */
const REPLACED_INSTRUMENTS: Readonly<Record<string, string>> = {
  AcousticGrandPiano: "Piano:default",
  Rhodes: "WarmRhodes:default",
};

/** `"Strings"` becomes `"Strings:default"`; what has a variant, and every synthesizer, stays as it is. */
export function normalizeInstrumentDisplayId(id: string | null | undefined, fallback = DEFAULT_INSTRUMENT): string {
  const given = id?.trim() || fallback;
  const instrument = beforeColon(given);
  if (Object.hasOwn(REPLACED_INSTRUMENTS, instrument)) return REPLACED_INSTRUMENTS[instrument];
  return isSyntheticPresetId(given) || given.includes(":") ? given : `${given}:default`;
}

/** The instrument without its variant. */
export function instrumentBaseId(id: string | null | undefined, fallback = DEFAULT_INSTRUMENT): string {
  const displayId = normalizeInstrumentDisplayId(id, fallback);
  return isSyntheticPresetId(displayId) ? displayId : beforeColon(displayId) || fallback;
}

export type InstrumentOfTrack = Pick<TrackRecord, "presetId" | "instrumentId" | "deviceKind" | "instrumentSource">;

export function trackInstrumentDisplayId(track: InstrumentOfTrack): string {
  const sample = track.instrumentSource?.samplerSample;
  if (sample && (track.deviceKind ?? "sampler") === "sampler")
    return `${USER_SAMPLE_PREFIX}${sample.asset.assetId}:default`;
  return assignedInstrumentDisplayId(track);
}

/** As the track's preset or instrument says, whatever sample it plays. */
export const assignedInstrumentDisplayId = ({ presetId, instrumentId }: InstrumentOfTrack): string =>
  normalizeInstrumentDisplayId(presetId || instrumentId);

export const isUserSampleInstrumentId = (id: string): boolean => id.startsWith(USER_SAMPLE_PREFIX);

const beforeColon = (id: string): string => id.split(":", 1)[0];
