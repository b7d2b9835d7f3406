// What the player is told of single tracks before there is a plan.

import { getAppView, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import {
  DEFAULT_TRACK_VOLUME,
  listProjectTrackIds,
  type TrackMix,
  type TracksView,
  trackMixOf,
} from "@corvane/page/project/read";
import { type DeepReadonly, isAudioTrack, type TrackInstrumentSettings } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import type { PlaybackProjectSnapshot, PlaybackTrackRecord } from "../playbackProjectSnapshot.ts";
import { type ParameterOverlays, readPlaybackStateOwners } from "./playbackStateOwners.ts";
import {
  installedEffects,
  playedInstrumentSource,
  resolveTrackPlaybackParams,
  type TrackPlaybackParams,
} from "./trackPlaybackParams.ts";

type ByTrack<Value> = Readonly<Record<string, Value>>;

/**
 * The ids decide which tracks are built; the records beside them may lack an id, and each gap is
 * filled on its own.
 */
interface PlaybackTrackParts {
  readonly trackIds: readonly string[];
  readonly isAudioTrackById: ByTrack<boolean>;
  /** Preset or instrument ids. */
  readonly instrumentsByTrack: ByTrack<string | undefined>;
  /**
   * May be partial: a mix with only a volume still gets pan 0 and is neither muted nor solo.
   */
  readonly mixerByTrack: ByTrack<Partial<TrackMix & { readonly name: string }> | undefined>;
  /**
   * Null or a missing entry plays the default instrument source.
   */
  readonly instrumentSourceByTrack: ByTrack<TrackInstrumentSettings | null | undefined>;
  readonly effectsByTrack: ByTrack<DeepReadonly<TrackEffects> | undefined>;
}

/** Track records out of what is known of each track, where there is no project snapshot. */
export function buildPlaybackTracksById(parts: PlaybackTrackParts): ByTrack<PlaybackTrackRecord> {
  return byTrack(parts.trackIds, (trackId) => {
    // Only a literal true counts, so a track without a flag is built as an instrument track.
    const isAudio = parts.isAudioTrackById[trackId] === true;
    const mix = parts.mixerByTrack[trackId];
    // Frozen here because byTrack freezes just the record around it. Volume and pan fall back only
    // when they are missing: a volume of 0 stays 0 and does not become the default.
    return Object.freeze({
      trackId,
      name: mix?.name ?? trackId,
      presetId: isAudio ? "Audio" : normalizeInstrumentDisplayId(parts.instrumentsByTrack[trackId]),
      instrumentSource: playedInstrumentSource(parts.instrumentSourceByTrack[trackId]),
      effects: installedEffects(parts.effectsByTrack[trackId]),
      isAudioTrack: isAudio,
      volume: mix?.volume ?? DEFAULT_TRACK_VOLUME,
      pan: mix?.pan ?? 0,
      muted: mix?.muted === true,
      solo: mix?.solo === true,
    });
  });
}

export const resolveTrackMixerParams = (
  { entities }: Pick<TracksView, "entities">,
  overlays: ParameterOverlays,
  trackIds: readonly string[],
): ByTrack<TrackMix & { readonly name: string }> =>
  byTrack(trackIds, (trackId) => {
    // An id without a track is used as its own name, and so is the id of a track whose name is
    // only spaces.
    const track = entities.tracks.get(trackId);
    return {
      name: track?.name.trim() || trackId,
      ...(overlays.get(trackId)?.mixer?.value ?? trackMixOf(track)),
    };
  });

/** Of the open project's tracks. */
export const instrumentChoicesByTrack = (
  view: TracksView,
  overlays: ParameterOverlays,
): ByTrack<Pick<TrackPlaybackParams, "presetId" | "instrumentSource">> =>
  byTrack(listProjectTrackIds(view), (trackId) => {
    // The ids were listed from this same view, which is what the assertion relies on.
    const track = view.entities.tracks.get(trackId)!;
    // Goes through the same resolver as the runtime's trackParams, so both follow the same order
    // of overlay before project.
    const { presetId, instrumentSource } = resolveTrackPlaybackParams(track, overlays.get(trackId));
    return { presetId, instrumentSource };
  });

export function presetIdsByTrack(view: TracksView, overlays: ParameterOverlays): ByTrack<string> {
  const choices = instrumentChoicesByTrack(view, overlays);
  return byTrack(Object.keys(choices), (trackId) => choices[trackId]!.presetId);
}

/**
 * An id without a track is asked about as an empty record, so that each given id gets an answer.
 */
export const audioTrackFlags = (
  { entities }: Pick<TracksView, "entities">,
  trackIds: readonly string[],
): ByTrack<boolean> => byTrack(trackIds, (trackId) => isAudioTrack(entities.tracks.get(trackId) ?? {}));

type SnapshotTracks = Pick<PlaybackProjectSnapshot, "tracksById">;

export const snapshotPresetIdsByTrack = (snapshot: SnapshotTracks) => fieldByTrack(snapshot, "presetId");
export const snapshotEffectsByTrack = (snapshot: SnapshotTracks) => fieldByTrack(snapshot, "effects");
export const snapshotInstrumentSourcesByTrack = (snapshot: SnapshotTracks) =>
  fieldByTrack(snapshot, "instrumentSource");

/**
 * Takes the values as they stand in the snapshot, with no look at the overlays, unlike the
 * functions above that start from a view.
 */
const fieldByTrack = <Field extends keyof PlaybackTrackRecord>({ tracksById }: SnapshotTracks, field: Field) =>
  byTrack(Object.keys(tracksById), (trackId) => tracksById[trackId]![field]);

/** What should be heard now, whatever plan plays: the project as it is shown, with what a hand holds. */
export interface DesiredPlaybackRuntime {
  /** Null while no project is open. */
  readonly projectId: string | null;
  /** Null for a track that there isn't. */
  trackParams(trackId: string): TrackPlaybackParams | null;
  readonly masterVolumeDb: number;
  /**
   * Null when the active composition settings name no tempo.
   */
  readonly tempoBpm: number | null;
}

/**
 * The view and the playback state are read once here. The returned trackParams looks tracks up in
 * those same two and does not read afresh for each track; call this function again to get a new
 * reading.
 */
export function readDesiredPlaybackRuntime(): DesiredPlaybackRuntime {
  const { projectId, entities, activeCompositionSettings } = getAppView();
  const { transport, overlays } = readPlaybackStateOwners();
  // An empty project id counts as no open project, which is why it is tested for being falsy and
  // not just for being null.
  return {
    projectId: projectId || null,
    // The track is looked up first, so an overlay alone does not make a track. Parameters are
    // resolved at each call, not in advance for all tracks.
    trackParams(trackId) {
      const track = entities.tracks.get(trackId);
      return track ? resolveTrackPlaybackParams(track, overlays.get(trackId)) : null;
    },
    masterVolumeDb: transport.masterVolumeDb,
    tempoBpm: activeCompositionSettings.tempo ?? null,
  };
}

/**
 * Calls read in the order of the ids. An id given twice is read twice and keeps the later value;
 * no ids give an empty record. The freeze is shallow, so the values stay as read returned them.
 */
const byTrack = <Value>(trackIds: readonly string[], read: (trackId: string) => Value): ByTrack<Value> =>
  Object.freeze(Object.fromEntries(trackIds.map((trackId) => [trackId, read(trackId)])));
