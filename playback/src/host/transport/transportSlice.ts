/*
 * Holds the transport's state in one store, together with the rules by which its position fields
 * move. Stop sends the playhead back to the start marker, and a selected clip may replace that
 * marker for a while, with the user's own kept aside in playbackStartRestore until the selection
 * ends. Looping cuts across both: it confines the position that stop returns to, and it keeps clip
 * selection from moving the marker. Running controls report through setTransportState, which
 * compares with the current state first so that an unchanged report wakes no subscriber.
 */
import { defineStoreSlice } from "@corvane/page/store";
import { type LoopRange, loopRangeUpdate } from "@corvane/project-ops";
import type { EngineHealth } from "../health/engineHealth.ts";
import { type PlayheadPlace, resolveStopPlayheadPosition } from "./playheadRules.ts";

/** How far the engine is with preparing the open project. */
export type PlaybackReadiness = "idle" | "warming" | "ready" | "error";

/** What a play that has been asked for still waits for. */
export type PlaybackStartPhase = "warming" | "building-plan" | "loading-instruments" | "starting";

export interface InstrumentDownload {
  readonly instrumentId: string;
  readonly displayName: string;
}

export interface TransportFields extends PlayheadPlace, LoopRange {
  readonly isPlaying: boolean;
  readonly playbackReadiness: PlaybackReadiness;
  readonly playbackInstrumentDownloadWait: readonly InstrumentDownload[] | null;
  readonly playbackStartWait: PlaybackStartPhase | null;
  /** Views follow the playhead. */
  readonly followPlayback: boolean;
  readonly tempo: number;
  /** The marker to put back once the selected clip no longer sets it. */
  readonly playbackStartRestore: { readonly position: number | null } | null;
  readonly masterVolumeDb: number;
  readonly audioEngineHealth: EngineHealth | null;
  readonly metronomeEnabled: boolean;
  readonly countInEnabled: boolean;
  /** What the user plays is heard. */
  readonly monitorEnabled: boolean;
}

/** What the transport's controls publish while they run. */
interface TransportPublication {
  /**
   * A field that is left out keeps its current value.
   */
  readonly isPlaying?: boolean;
  /**
   * In beats; it is stored as playheadPosition.
   */
  readonly currentTime?: number;
  readonly tempo?: number;
  /** Null takes the marker away. */
  readonly playbackStartPosition?: number | null;
}

export interface TransportState extends TransportFields {
  setPlaybackReadiness(readiness: PlaybackReadiness): void;
  setPlaybackInstrumentDownloadWait(downloads: readonly InstrumentDownload[] | null): void;
  setPlaybackStartWait(phase: PlaybackStartPhase | null): void;
  play(): void;
  pause(): void;
  stop(): void;
  seek(beats: number): void;
  setFollowPlayback(isOn: boolean): void;
  setReturnPlayheadOnStop(isOn: boolean): void;
  setMetronomeEnabled(isOn: boolean): void;
  setCountInEnabled(isOn: boolean): void;
  setMonitorEnabled(isOn: boolean): void;
  toggleMetronomeEnabled(): void;
  toggleCountInEnabled(): void;
  toggleMonitor(): void;
  getCurrentPosition(): number;
  /** Whether the playhead is in the loop. Both of its ends count. */
  isInLoop(): boolean;
  setTransportState(publication: TransportPublication): void;
  setPlaybackStartPosition(beats: number | null): void;
  /** The selected clip's start, or null when none is selected. */
  followSelectedClipStart(beats: number | null): void;
  setAudioEngineHealth(health: EngineHealth | null): void;
  applyTransportLoop(loop: { readonly start?: number; readonly end?: number; readonly enabled?: boolean }): void;
}

/**
 * The loop has a range of 0 to 16 even while it is off, so turning it on needs no range to be
 * given.
 */
const INITIAL: TransportFields = {
  isPlaying: false,
  playbackReadiness: "idle",
  playbackInstrumentDownloadWait: null,
  playbackStartWait: null,
  isLooping: false,
  followPlayback: false,
  tempo: 120,
  playheadPosition: 0,
  playbackStartPosition: null,
  playbackStartRestore: null,
  loopStart: 0,
  loopEnd: 16,
  masterVolumeDb: 0,
  audioEngineHealth: null,
  returnPlayheadOnStop: true,
  metronomeEnabled: false,
  countInEnabled: true,
  monitorEnabled: true,
};

/** The start marker where the user has put it, and not only the selected clip: a click takes it away. */
export const ownStartOf = ({
  isLooping,
  playbackStartPosition,
  playbackStartRestore,
}: Pick<TransportFields, "isLooping" | "playbackStartPosition" | "playbackStartRestore">): number | null =>
  isLooping || !playbackStartRestore || playbackStartRestore.position === playbackStartPosition
    ? playbackStartPosition
    : null;

/** What the transport does, as everybody sees it. The slice itself plays nothing: the controls publish into it. */
export const { slice: transportSlice, store: transportStore } = defineStoreSlice<TransportState>(
  "transport",
  (set, get) => ({
    ...INITIAL,

    setPlaybackReadiness: (playbackReadiness) => set({ playbackReadiness }),
    setPlaybackInstrumentDownloadWait: (playbackInstrumentDownloadWait) => set({ playbackInstrumentDownloadWait }),
    setPlaybackStartWait: (playbackStartWait) => set({ playbackStartWait }),
    setAudioEngineHealth: (audioEngineHealth) => set({ audioEngineHealth }),

    play: () => set({ isPlaying: true }),
    pause: () => set({ isPlaying: false }),
    // The marker itself stays as it is. With marker 10, no loop and the return on, a stop at 13
    // puts the playhead at 10; with the return off it stays at 13.
    stop: () => set({ isPlaying: false, playheadPosition: resolveStopPlayheadPosition(get()).currentTime }),
    // Positions before the start become 0. The marker doesn't move, so a later stop may still
    // return to it.
    seek: (beats) => set({ playheadPosition: Math.max(0, beats) }),

    setFollowPlayback: (followPlayback) => set({ followPlayback }),
    setReturnPlayheadOnStop: (returnPlayheadOnStop) => set({ returnPlayheadOnStop }),
    setMetronomeEnabled: (metronomeEnabled) => set({ metronomeEnabled }),
    setCountInEnabled: (countInEnabled) => set({ countInEnabled }),
    setMonitorEnabled: (monitorEnabled) => set({ monitorEnabled }),
    toggleMetronomeEnabled: () => set(({ metronomeEnabled }) => ({ metronomeEnabled: !metronomeEnabled })),
    toggleCountInEnabled: () => set(({ countInEnabled }) => ({ countInEnabled: !countInEnabled })),
    toggleMonitor: () => set(({ monitorEnabled }) => ({ monitorEnabled: !monitorEnabled })),

    getCurrentPosition: () => get().playheadPosition,
    isInLoop() {
      const { isLooping, playheadPosition, loopStart, loopEnd } = get();
      // The end counts here but not for starting: in a loop from 8 to 16, a playhead at 16 is
      // inside, while a marker at 16 makes playback start at 8.
      return isLooping && playheadPosition >= loopStart && playheadPosition <= loopEnd;
    },

    setTransportState(publication) {
      const current = get();
      const {
        isPlaying = current.isPlaying,
        currentTime: playheadPosition = current.playheadPosition,
        tempo = current.tempo,
      } = publication;
      // A default value couldn't tell a marker that is left out, which stays, from one that is
      // null, which is removed. Hence the test for the key itself; a key that holds undefined
      // removes the marker too.
      const playbackStartPosition =
        "playbackStartPosition" in publication
          ? (publication.playbackStartPosition ?? null)
          : current.playbackStartPosition;
      // Controls may publish the same values over and over, and without this comparison each
      // report would notify the subscribers.
      const hasMoved =
        isPlaying !== current.isPlaying ||
        playheadPosition !== current.playheadPosition ||
        playbackStartPosition !== current.playbackStartPosition;
      // Whoever follows the tempo finds the playhead where it belongs already.
      if (hasMoved || tempo !== current.tempo) set({ isPlaying, playheadPosition, playbackStartPosition });
      // The tempo goes out in a second set, so a change from 120 to 90 at beat 5 is seen as 5 with
      // 120, then 5 with 90.
      if (tempo !== current.tempo) set({ tempo });
    },

    // Moves the playhead along, also during playback, and to 0 when the marker is removed. If a
    // clip holds the marker and no loop is on, the new position also becomes the one to restore:
    // with 4 kept aside, setting 7 and then deselecting the clip leaves 7.
    setPlaybackStartPosition: (beats) =>
      set(({ isLooping, playbackStartRestore }) => ({
        playheadPosition: Math.max(0, beats ?? 0),
        playbackStartPosition: beats,
        ...(playbackStartRestore && !isLooping && { playbackStartRestore: { position: beats } }),
      })),

    followSelectedClipStart: (beats) =>
      set((state) => {
        const { isLooping, isPlaying, playbackStartRestore, playbackStartPosition } = state;
        // During playback just the marker moves, so that selecting a clip doesn't make the
        // playhead jump.
        const markAt = (position: number | null) => ({
          playbackStartPosition: position,
          ...(!isPlaying && { playheadPosition: Math.max(0, position ?? 0) }),
        });
        if (beats === null) {
          // Null means that no clip has taken the marker over, so there is nothing to undo. An
          // object with a null position is different: there was no marker before, and that is what
          // comes back.
          if (!playbackStartRestore) return {};
          // In a loop the kept position is dropped without being put back, and the marker stays
          // where it is.
          return { playbackStartRestore: null, ...(!isLooping && markAt(playbackStartRestore.position)) };
        }
        if (isLooping) return {};
        // The first clip saves the user's marker and later ones keep that saved value. With marker
        // 4, selecting clips at 12 and then 20 still restores 4, not 12.
        return {
          playbackStartRestore: playbackStartRestore ?? { position: playbackStartPosition },
          ...markAt(beats),
        };
      }),

    // The loop's new range is worked out from the whole current state, so a caller can pass just
    // the part that changes.
    applyTransportLoop: (loop) => set((state) => loopRangeUpdate(state, loop)),
  }),
);
