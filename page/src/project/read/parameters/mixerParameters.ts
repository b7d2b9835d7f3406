/*
 * Holds the rules for a track's volume, pan, mute and solo: later preview values win over earlier
 * ones, and a commit writes only fields that the interaction moved and that still differ from the
 * track.
 */
import { pickDefined } from "@corvane/sound-catalog";
import { type TrackMix, trackMixOf } from "../selectors/trackRecords.ts";
import { NOTHING_TO_WRITE, type ParameterDomainAdapter } from "./parameterDomain.ts";

export const mixerParameters: ParameterDomainAdapter<"mixer"> = {
  label: "Mixer",
  captureDurable: trackMixOf,
  mergePreview: (older, newer) => ({ ...older, ...newer }),
  applyUpdates: (value, updates) => ({ ...value, ...pickDefined(updates) }),
  planCommit(track, { before, value }) {
    const changed = mixerValueChanges(before, value);
    // Compared a second time, with the track as it is now: if pan was moved from 0 to 0.5 and
    // somebody else has already stored 0.5, nothing is left to write.
    const updates = mixerValueChanges(trackMixOf(track), { ...trackMixOf(track), ...changed });
    if (Object.keys(updates).length === 0) return NOTHING_TO_WRITE;
    return { ops: [{ type: "track.update", trackId: track.id, updates }], fields: updates };
  },
  play: (runtime, trackId, value) => runtime.applyMixerRuntime(trackId, value),
};

const MIXER_FIELDS = ["volume", "pan", "muted", "solo"] as const satisfies readonly (keyof TrackMix)[];

/** The fields that have another value by now. */
export function mixerValueChanges(before: TrackMix, value: TrackMix): Partial<TrackMix> {
  const changed = MIXER_FIELDS.filter((field) => before[field] !== value[field]);
  return Object.fromEntries(changed.map((field) => [field, value[field]]));
}
