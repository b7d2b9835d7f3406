/*
 * Wires the real session, store slices, bridge and player to a given transport for one test, with
 * stubs for the browser's audio clock and the desktop API. Each binding hands its undo to the
 * test's end. The caller then opens projects through the returned function, which swaps the page's
 * state and prepares playback from it.
 */
import {
  type AppState,
  advanceAudioGeneration,
  appStorePort,
  getAppView,
  setProjectReplica,
} from "@corvane/page/appState";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, type RootStore } from "@corvane/page/store";
import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "@corvane/project-ops";
import { onTestFinished, vi } from "vitest";
import { type SidecarTransport, transportSlice } from "../../host/index.ts";
import { projectState } from "../../plans/testing/projectState.ts";
import {
  collectPlayableNotesByTrack,
  hardResetPlaybackEngine,
  playbackBridgeFactory,
  preparePlaybackSession,
} from "../../player/index.ts";
import { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { createPlaybackBridge } from "../sidecarPlaybackBridge.ts";

/**
 * Stands in for AudioContext with a clock that runs in real time, in seconds: 1500 ms since the
 * time origin read as 1.5.
 */
class PageClock {
  readonly state = "running";
  get currentTime() {
    return performance.now() / 1000;
  }
}

/** All that plays a project, from the page's session to the host. What the engine refuses is in `failures`. */
export function startStudio(transport: SidecarTransport, samplePath = "/sample.wav") {
  vi.stubGlobal("AudioContext", PageClock);
  // Subscribing yields an unsubscribe function that does nothing, and no event is ever delivered.
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { onEvent: () => () => {} } });
  onTestFinished(composeStoreSlices(sessionSlice, transportSlice, parameterInteractionSlice).bind());
  const failures: string[] = [];
  onTestFinished(
    playbackBridgeFactory.bind((options) => {
      const onFatalError = ({ message }: Error) => void failures.push(message);
      const resolveSamplePath = async () => samplePath;
      const resolveOutputIo = async () => null;
      return createPlaybackBridge({ ...options, transport, onFatalError, resolveSamplePath, resolveOutputIo });
    }),
  );
  // Registered last, so in Vitest's default reverse order it runs first, while the bridge factory
  // and the slices are still bound.
  onTestFinished(hardResetPlaybackEngine);
  const player = new MultiTrackPlayer();

  /** Also for a change to it. Ends when the engine is ready to play it, or plays it. */
  const openProject = async (
    tracks: readonly TrackRecord[],
    clips: readonly ClipRecord[] = [],
    lanes: readonly AutomationLaneRecord[] = [],
  ) => {
    // Done on each call, so reopening a changed project also begins a new audio generation.
    advanceAudioGeneration();
    const state = { ...projectState(tracks, clips, lanes), trackId: "" };
    appStorePort.bind({ getState: () => state as AppState } as RootStore<AppState>);
    setProjectReplica({ entities: state.entities, lists: state.lists });
    // Read only after the store and the replica hold the new project, since both the notes and the
    // preparation work from this view.
    const store = getAppView();
    return preparePlaybackSession({ player, store, notesByTrack: collectPlayableNotesByTrack(store) });
  };
  return { player, failures, openProject };
}
