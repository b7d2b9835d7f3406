/*
 * Gathers a project, the transport and the controls held at the moment into one frozen snapshot
 * for playback. The page's view gets its loop, master volume and overlays from the owned state or
 * the live stores, while an agent's snapshot brings its own values. Tracks, clips and automation
 * lanes are then projected in project order. Clips and lanes go through remembered functions, so
 * that untouched ones keep their identity from one snapshot to the next.
 */
import { normalizeTimeSignature } from "@corvane/midi-shared";
import type { AppView, ProjectTransport } from "@corvane/page/appState";
import {
  type AgentProjectSnapshot,
  listMasterAutomationLaneIds,
  listProjectTrackIds,
  listTrackAutomationLaneIds,
  listTrackClipIds,
} from "@corvane/page/project/read";
import { type AutomationLaneRecord, clampMasterVolumeDb, collator, type LoopRange } from "@corvane/project-ops";
import { deepFreeze } from "@corvane/sound-catalog";
import type {
  PlaybackAutomationLaneRecord,
  PlaybackClipRecord,
  PlaybackProjectSnapshot,
} from "../playbackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";
import { playbackClipRecord } from "./playbackClipRecord.ts";
import { type OwnedPlaybackState, type ParameterOverlays, readPlaybackStateOwners } from "./playbackStateOwners.ts";
import { playbackTrackRecord } from "./trackPlaybackParams.ts";

/** The page's view of the open project, or what the agent was given of it, which says itself how it is to be played. */
export type PlaybackProjectState = AppView | AgentProjectSnapshot;

/**
 * The tempo is taken from the composition's settings instead, so a caller needn't supply it here.
 */
type PlayedTransport = Omit<ProjectTransport, "tempo">;

/** Without an owned state, the transport and the controls are read as they are now. */
export function buildPlaybackProjectSnapshot(
  state: PlaybackProjectState,
  owned?: OwnedPlaybackState<PlayedTransport>,
): PlaybackProjectSnapshot {
  const { tempo: tempoBpm = 120, timeSignature } = state.activeCompositionSettings ?? {};
  // These defaults stand in for undefined but not for null. Values outside the range are limited
  // further down.
  const { loopStart = 0, loopEnd = 0, loopEnabled, masterVolumeDb = 0, ...live } = liveValues(state, owned);
  const trackIds = listProjectTrackIds(state);
  const trackEntries = trackIds.map((trackId) => {
    // Relies on the listing to name only tracks that are among the entities.
    const track = playbackTrackRecord(state.entities.tracks.get(trackId)!, live.overlays?.get(trackId));
    return [trackId, track] as const;
  });
  // Object.freeze is shallow, which is why the lists and maps inside are frozen one by one.
  return Object.freeze({
    projectId: state.projectId || "local",
    audioGeneration: "audioGeneration" in state ? state.audioGeneration : 0,
    tempoBpm,
    timeSignature: normalizeTimeSignature(timeSignature),
    loopStartBeat: Math.max(0, loopStart),
    loopEndBeat: Math.max(0, loopEnd),
    loopEnabled: loopEnabled === true,
    compositionLengthBars: Math.max(1, live.compositionLength ?? 4),
    masterVolumeDb: clampMasterVolumeDb(masterVolumeDb),
    trackIds: Object.freeze(trackIds),
    tracksById: Object.freeze(Object.fromEntries(trackEntries)),
    clipsByTrack: playedClips(state),
    automationLanes: Object.freeze(playbackAutomationLanes(state)),
  });
}

interface LiveValues extends Partial<LoopRange> {
  readonly loopEnabled?: boolean;
  readonly masterVolumeDb?: number;
  readonly compositionLength?: number;
  readonly overlays?: ParameterOverlays;
}

function liveValues(state: PlaybackProjectState, owned?: OwnedPlaybackState<PlayedTransport>): LiveValues {
  // Tells the two kinds of state apart: the page's view has this key. For an agent's snapshot, a
  // given owned state is ignored.
  if (!("audioGeneration" in state)) return state;
  // One read supplies both parts, unless the caller passes a moment that it has pinned.
  const { transport, overlays } = owned ?? readPlaybackStateOwners();
  const { loopStart, loopEnd, isLooping: loopEnabled, masterVolumeDb } = transport;
  const { compositionLength } = state.activeCompositionSettings;
  return { loopStart, loopEnd, loopEnabled, masterVolumeDb, compositionLength, overlays };
}

type Clips = readonly PlaybackClipRecord[];

type ClipsByTrack = Readonly<Record<string, Clips>>;
type Entities = PlaybackProjectState["entities"];

/**
 * All that the lists of clips depend on besides the clips. A change elsewhere in the view, such as
 * another active clip, leaves these parts as they were; a new dependency must be added here or the
 * result goes stale.
 */
interface PlacesOfClips extends Pick<PlaybackProjectState["lists"], "tracksByProject" | "clipsByTrack"> {
  readonly projectId: string;
  readonly tracks: Entities["tracks"];
  readonly tempo: number;
}

function playedClips({ projectId, entities, lists, activeCompositionSettings }: PlaybackProjectState): ClipsByTrack {
  const { tempo = 120 } = activeCompositionSettings ?? {};
  const { tracksByProject, clipsByTrack } = lists;
  return clipsOfSong(entities.clips, { projectId, tracks: entities.tracks, tracksByProject, clipsByTrack, tempo });
}

/** One edit asks for them several times, and the view changes in between: with what is selected, for one. */
const clipsOfSong = rememberPerOwner(
  (clips: Entities["clips"], { projectId, tracks, tempo, ...lists }: PlacesOfClips): ClipsByTrack => {
    // Only what the list functions need is put together again; the rest of the view must not be
    // read here, since it isn't part of what the result is remembered by.
    const view = { projectId, entities: { tracks, clips }, lists };
    const clipsOf = (trackId: string) =>
      sameList(listTrackClipIds(view, trackId).map((id) => playbackClipRecord(clips.get(id)!, tempo)));
    return Object.freeze(Object.fromEntries(listProjectTrackIds(view).map((id) => [id, clipsOf(id)])));
  },
);

/**
 * Shared, so that a track without clips also has the same list in every snapshot.
 */
const NO_CLIPS: Clips = Object.freeze([]);
/**
 * Held weakly by the first clip's record, so a list can be collected along with it. Only the
 * latest list for a given first clip is kept.
 */
const listsByFirstClip = new WeakMap<PlaybackClipRecord, Clips>();

/** The same list for as long as it would hold the same clips. */
function sameList(clips: Clips): Clips {
  // An empty list has no first clip to be found by.
  if (clips.length === 0) return NO_CLIPS;
  const known = listsByFirstClip.get(clips[0]!);
  // Compares by identity, which works because unchanged clips keep their records. After [a, b],
  // another [a, b] yields the known list, while [a, c] takes its place.
  if (known?.length === clips.length && known.every((clip, index) => clip === clips[index])) return known;
  // Freezes the given array itself, so the caller must pass one that nobody else will change.
  listsByFirstClip.set(clips[0]!, Object.freeze(clips));
  return clips;
}

/** Those of tracks first, then the master's. */
export function playbackAutomationLanes(state: PlaybackProjectState): PlaybackAutomationLaneRecord[] {
  // Lanes stay grouped by track, so that the sorting below orders them within a track and never
  // across tracks.
  const ofTracks = listProjectTrackIds(state).map((trackId) => listTrackAutomationLaneIds(state, trackId));
  return [...ofTracks, listMasterAutomationLaneIds(state)]
    .flatMap((laneIds) => laneIds.toSorted(collator.compare))
    .map((laneId) => automationLane(state.entities.automationLanes.get(laneId)!));
}

/**
 * Target and points are cloned first, as deepFreeze would otherwise freeze the project's own
 * objects. A lane that doesn't say whether it is enabled counts as enabled.
 */
const automationLane = rememberPerOwner(
  ({ id, trackId, target, points, enabled }: AutomationLaneRecord): PlaybackAutomationLaneRecord =>
    deepFreeze({
      laneId: id,
      trackId: trackId ?? null,
      ...structuredClone({ target, points }),
      enabled: enabled !== false,
    }),
);
