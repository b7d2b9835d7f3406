import type { AppView } from "@corvane/page/appState";
import { getWorkingAppView } from "@corvane/page/project/core";
import { resolveInputTrackIds } from "@corvane/page/project/read";
import type { MultiTrackPlayer, PlaybackBridge } from "../bridge/index.ts";
import type { NotesByTrack, PlaybackPlanNotesMode } from "../host/index.ts";
import {
  buildPlaybackProjectSnapshot,
  collectNotesByTrack,
  type EngineTrackRouting,
  getLoopReplaceMute,
  type LoopReplaceMute,
  type PlaybackProjectSnapshot,
  type PlaybackStateOwners,
  readPlaybackStateOwners,
  routingRequestOf,
  snapshotPresetIdsByTrack,
} from "../plans/index.ts";
import { buildTrackInstrumentSnapshot, type TrackInstrumentSnapshot, trackIdsWithNotes } from "./trackRewire.ts";

/** What the engine is to be prepared for, as it was at one moment. */
export interface SongToPrepare {
  readonly player: MultiTrackPlayer;
  readonly store: AppView;
  /** They answer what they held when the song was asked for. */
  readonly owners: PlaybackStateOwners;
  readonly notesByTrack: NotesByTrack;
  readonly notesMode: PlaybackPlanNotesMode;
  /** Wired also without notes. */
  readonly ensureTrackIds?: readonly string[];
}

/** The project as it is now, where it is still open. */
export function latestOf(store: AppView): AppView {
  const view = getWorkingAppView();
  return view.projectId === store.projectId ? view : store;
}

/** The tracks as the engine is to play them. */
export interface SongTracks {
  readonly routings: readonly EngineTrackRouting[];
  readonly instruments: TrackInstrumentSnapshot;
}

export function tracksOfSong(bridge: PlaybackBridge, song: SongToPrepare): SongTracks {
  const { player, store, notesByTrack, ensureTrackIds = [] } = song;
  // What a hand plays, or is about to play, must not be taken from the engine by a song that doesn't need it.
  const played = [...resolveInputTrackIds(store), ...player.monitorNotes.trackIds];
  const snapshot = buildPlaybackProjectSnapshot(store, readPlaybackStateOwners(song.owners));
  const trackIds = trackIdsWithNotes(notesByTrack, [
    ...ensureTrackIds,
    ...listAudioTrackIds(snapshot),
    // It silences the others, whether or not it has music.
    ...snapshot.trackIds.filter((trackId) => snapshot.tracksById[trackId]!.solo),
    ...played.filter((trackId) => store.entities.tracks.has(trackId)),
  ]);
  const routings = bridge.buildRoutings(routingRequestOf(snapshot, trackIds, player));
  const presetIds = snapshotPresetIdsByTrack(snapshot);
  return { routings, instruments: buildTrackInstrumentSnapshot(trackIds, presetIds, routings) };
}

/** Those with notes, and those with recordings. */
export const listPlayableTrackIds = (store: AppView, notesByTrack: NotesByTrack): readonly string[] =>
  trackIdsWithNotes(notesByTrack, listAudioTrackIds(buildPlaybackProjectSnapshot(store)));

export const hasPlayableContent = (store: AppView, notesByTrack: NotesByTrack): boolean =>
  listPlayableTrackIds(store, notesByTrack).length > 0;

export const collectPlayableNotesByTrack = (
  store: AppView,
  mute: LoopReplaceMute | null = getLoopReplaceMute(),
): NotesByTrack => collectNotesByTrack(store, {}, mute);

const listAudioTrackIds = ({ trackIds, tracksById, clipsByTrack }: PlaybackProjectSnapshot): readonly string[] =>
  trackIds.filter((id) => tracksById[id]!.isAudioTrack && clipsByTrack[id]!.some(({ asset }) => asset));
