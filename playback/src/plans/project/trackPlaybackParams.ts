/*
 * Works out how one track sounds from its record and the overlays laid over it, and freezes the
 * result into the record that playback uses. Effects and instrument sources go through caches
 * keyed by the object they come from, and the finished record is cached by its track, so an
 * unedited track gives back the same frozen objects. This holds only while tracks, effects and
 * sources are replaced on an edit: one changed in place would still answer with its old value.
 */
import { trackInstrumentDisplayId } from "@corvane/page/appState";
import { type TrackMix, type TrackParameterOverlays, trackMixOf } from "@corvane/page/project/read";
import { type DeepReadonly, isAudioTrack, type TrackInstrumentSettings, type TrackRecord } from "@corvane/project-ops";
import {
  DEFAULT_TRACK_INSTRUMENT_SOURCE,
  deepFreeze,
  type InstalledTrackEffects,
  mergeTrackEffects,
  normalizeTrackInstrumentSource,
  type SynthPatch,
  type TrackEffects,
  type TrackInstrumentSource,
  withEmbeddedSampleOscillatorsDisabled,
} from "@corvane/sound-catalog";
import type { PlaybackTrackRecord } from "../playbackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";

/** How a track sounds at this moment. */
export interface TrackPlaybackParams extends TrackMix {
  readonly presetId: string;
  readonly effects: DeepReadonly<InstalledTrackEffects>;
  /** As stored. */
  readonly instrumentSource: TrackInstrumentSettings | null;
}

/** What a hand holds of the track comes before what the project says. */
export function resolveTrackPlaybackParams(track: TrackRecord, overlays?: TrackParameterOverlays): TrackPlaybackParams {
  // All four values come from one place, so an overlay's volume is never paired with the track's
  // own pan.
  const { volume, pan, muted, solo } = overlays?.mixer?.value ?? trackMixOf(track);
  // Preset id and instrument source are both read from this one object, so that they belong
  // together.
  const device = overlays?.device?.value ?? track;
  return {
    presetId: trackInstrumentDisplayId(device),
    volume,
    pan,
    muted,
    solo,
    effects: installedEffects(overlays?.effect?.value ?? track.effects),
    instrumentSource: device.instrumentSource ?? null,
  };
}

/**
 * Overlays are compared member by member, so a fresh object with the same members still finds the
 * remembered record.
 */
export const playbackTrackRecord = rememberPerOwner(
  (track: TrackRecord, overlays: TrackParameterOverlays | undefined): PlaybackTrackRecord => {
    const params = resolveTrackPlaybackParams(track, overlays);
    return Object.freeze({
      trackId: track.id,
      name: track.name.trim() || track.id,
      ...params,
      instrumentSource: playedInstrumentSource(params.instrumentSource),
      isAudioTrack: isAudioTrack(track),
    });
  },
);

/**
 * One shared object, because the cache goes by identity: a new empty object at each call would
 * never be found again.
 */
const NO_EFFECTS: TrackEffects = {};

/** Without an insert order, a track has no effects, whatever it says of them. */
export const installedEffects = (effects: DeepReadonly<TrackEffects> | null | undefined) =>
  normalizedEffects(effects ?? NO_EFFECTS);

const normalizedEffects = rememberPerOwner(
  (effects: DeepReadonly<TrackEffects>): DeepReadonly<InstalledTrackEffects> => deepFreeze(mergeTrackEffects(effects)),
);

/**
 * Null and undefined both end at the one default object, which is therefore normalized only once.
 */
export const playedInstrumentSource = (source: TrackInstrumentSettings | null | undefined) =>
  normalizedInstrumentSource(source ?? DEFAULT_TRACK_INSTRUMENT_SOURCE);

const normalizedInstrumentSource = rememberPerOwner(
  (source: TrackInstrumentSettings): DeepReadonly<TrackInstrumentSource> => {
    // If the second attempt below fails too, the error reaches the caller and nothing is
    // remembered, so the next call tries again.
    try {
      return deepFreeze(normalizeTrackInstrumentSource(source));
    } catch {
      // The patch plays a sample that only a preset library holds. One such track must not silence the others.
      const synthPatch = withEmbeddedSampleOscillatorsDisabled(source.synthPatch as SynthPatch);
      return deepFreeze(normalizeTrackInstrumentSource({ ...source, synthPatch }));
    }
  },
);
