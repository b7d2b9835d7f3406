import { chosenClipIdOf, getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { bindProjectionChangeConsumer, createSidecarAudioClient } from "@corvane/page/project/read";
import type { PlatformAdapter } from "@corvane/page/session";
import { telemetryTracker } from "@corvane/page/telemetry";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import {
  bindPlaybackControls,
  bindPlayheadClock,
  hasAudioHostBridge,
  type NotesByTrack,
  PLAYBACK_START_FAILED_TITLE,
  transportStore,
} from "@corvane/playback/host";
import {
  ensurePlaybackEngine,
  followInstrumentInstalls,
  getAudioEngineHealth,
  hasPlayableContent,
  productPlaybackIdlePreload,
} from "@corvane/playback/player";
import {
  bindAdoptWhilePlayingRefresher,
  createAdoptWhilePlayingRefresher,
  type PlaybackRefreshResult,
} from "@corvane/playback/sampler";
import {
  acquireSharedPlayback,
  isTransportStarting,
  releaseSharedPlayback,
  runTransportCommand,
  stopTransportPlayback,
} from "../commands/sharedTransport.ts";
import { createPlaybackControls } from "../controls/createPlaybackControls.ts";
import { showEngineNotices } from "./engineNotices.ts";
import { followHostRestarts } from "./followHostRestarts.ts";
import { followMonitoring } from "./followMonitoring.ts";
import { followProjectSwitches } from "./followProjectSwitches.ts";
import { followTempo } from "./followTempo.ts";
import { engineLife, followValues } from "./followValues.ts";
import { reloadAudioEngine } from "./reloadAudioEngine.ts";

interface PlaybackEngineOptions {
  readonly notify: PlatformAdapter["notify"];
  /** A take is running: what it plays to must not end because of an edit. */
  readonly isRecording: () => boolean;
}

const SHORTEST_PLAY_MS = 5000;
const ENGINE_RETRY_PAUSES_MS = [5000, 15_000, 45_000];

/** The engine's life in the page, for as long as the studio is there. Answers the operation that ends it. */
export function initPlaybackEngine({ notify, isRecording }: PlaybackEngineOptions): () => void {
  const player = acquireSharedPlayback();
  const recoverAudioEngine = () => reloadAudioEngine(player);
  const restarts = followHostRestarts(player, recoverAudioEngine, isRecording, notify);
  const ends = [
    restarts.unfollow,
    followProjectSwitches(player, restarts.recoverMissed),
    followSelectedClip(),
    followTempo(),
    followMeter(),
    followLoop(),
    followMasterVolume(player),
    reportPlays(),
    showEngineNotices(player, notify),
    ...(hasAudioHostBridge() ? startEngine(player, recoverAudioEngine, { notify, isRecording }) : []),
  ];
  return () => {
    for (const end of ends.reverse()) end();
    releaseSharedPlayback();
  };
}

function startEngine(
  player: MultiTrackPlayer,
  recoverAudioEngine: () => Promise<boolean>,
  { notify, isRecording }: PlaybackEngineOptions,
): readonly (() => void)[] {
  bindPlaybackControls(createPlaybackControls(player, recoverAudioEngine, notify));
  bindPlayheadClock({
    getCurrentTime: () =>
      player.isPlaying ? player.transport.getCurrentTimeBeats() : transportStore.getState().playheadPosition,
  });
  ensurePlaybackEngine(player).catch((error) =>
    pageLogger.error("[initPlaybackEngine] Early engine boot failed:", error),
  );
  return [
    () => bindPlaybackControls(null),
    () => bindPlayheadClock(null),
    followProject(player, isRecording),
    preloadProject(player),
    followMonitoring(player),
    followInstrumentInstalls(player),
  ];
}

/** What is changed in the project is heard, also while it plays. */
function followProject(player: MultiTrackPlayer, isRecording: () => boolean): () => void {
  const client = createSidecarAudioClient(() => transportStore.getState().setAudioEngineHealth(getAudioEngineHealth()));
  const adopt = createAdoptWhilePlayingRefresher({
    isPlaying: () => player.isPlaying,
    readAccepted: getWorkingAppView,
    refreshTransport: (notesByTrack, lengthBeats) => refreshSong(player, notesByTrack, lengthBeats, isRecording),
  });
  const unbinds = [bindAdoptWhilePlayingRefresher(adopt), bindProjectionChangeConsumer(client)];
  client.resyncTracks();
  return () => {
    for (const unbind of unbinds) unbind();
  };
}

async function refreshSong(
  player: MultiTrackPlayer,
  notesByTrack: NotesByTrack,
  lengthBeats: number,
  isRecording: () => boolean,
): Promise<PlaybackRefreshResult> {
  // A first take is played to nothing but the metronome.
  if (!hasPlayableContent(getWorkingAppView(), notesByTrack) && !isRecording()) {
    await stopTransportPlayback();
    return { ok: true };
  }
  const currentBeats = player.transport.getCurrentTimeBeats();
  const { error } = await runTransportCommand({ action: "refresh", notesByTrack, lengthBeats, currentBeats });
  return { ok: error === null, message: error?.message };
}

const preloadProject = (player: MultiTrackPlayer): (() => void) =>
  followValues(
    () => {
      const { bootstrapStatus, projectId } = getAppView();
      return [bootstrapStatus === "ready" && !engineLife.getState().isSwitching, projectId];
    },
    ([isReady, projectId]) => {
      const { playbackReadiness, setPlaybackReadiness } = transportStore.getState();
      if (!isReady || !projectId || playbackReadiness === "ready") return;
      if (playbackReadiness === "idle") setPlaybackReadiness("warming");
      return preloadUntilReady(player, projectId);
    },
  );

/** On a busy machine the engine may take longer to start than a preload waits for it. Answers the operation that gives up. */
function preloadUntilReady(player: MultiTrackPlayer, projectId: string): () => void {
  let retry: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;
  const lacksEngine = () => {
    const { playbackReadiness, audioEngineHealth } = transportStore.getState();
    // An engine that is there, and refuses the song, would do so again.
    return playbackReadiness === "error" && audioEngineHealth?.title !== PLAYBACK_START_FAILED_TITLE;
  };
  async function preload(pauses: readonly number[]): Promise<void> {
    await productPlaybackIdlePreload({ player, projectId });
    const [pause, ...later] = pauses;
    if (isOver || pause === undefined || !lacksEngine()) return;
    retry = setTimeout(() => lacksEngine() && preload(later), pause);
  }
  void preload(ENGINE_RETRY_PAUSES_MS);
  return () => {
    isOver = true;
    clearTimeout(retry);
  };
}

function followSelectedClip(): () => void {
  let followed: {
    readonly clipId: string | null;
    readonly start: number | null;
    readonly trackId: string;
    readonly projectId: string | null;
  } | null = null;
  /** It was chosen when the user marked a start elsewhere, and a take or a copy there was chosen next. */
  let passedClipId: string | null = null;
  return followValues(
    () => {
      const view = getAppView();
      // A clip that has only opened with its track leads nowhere: who arms that, too, would record over it. The chosen one
      // goes on leading when its track is selected.
      const clipId = view.activeClipId === followed?.clipId ? view.activeClipId : chosenClipIdOf(view);
      return [clipId, view.entities.clips.get(clipId ?? "")?.startBeat ?? null, transportStore.getState().isLooping];
    },
    ([clipId, start]) => {
      const { playbackStartPosition, followSelectedClipStart } = transportStore.getState();
      const isMoved = followed?.clipId === clipId && followed.start !== start;
      // A clip that is moved takes the start along, unless the user has put that elsewhere.
      const isLeft = isMoved && start !== null && playbackStartPosition !== followed?.start;
      const { trackId, projectId, entities } = getAppView();
      const isFollowedThere = entities.clips.has(followed?.clipId ?? "");
      // An undo of the take chooses it again. The next try begins where that one did.
      const isChosenAgain = clipId !== null && clipId === passedClipId && !isFollowedThere;
      if (isFollowedThere && clipId !== followed?.clipId) {
        passedClipId = clipId && playbackStartPosition !== followed?.start ? followed!.clipId : null;
      } else if (start !== null) passedClipId = null;
      const isOtherTrack = trackId !== "" && trackId !== followed?.trackId && projectId === followed?.projectId;
      followed = { clipId, start, trackId, projectId };
      // Many look for a place by a clip there, and then select the track on which they record. The next try begins there, too.
      if (start === null && isOtherTrack) transportStore.setState({ playbackStartRestore: null });
      else if (!isLeft && !isChosenAgain) followSelectedClipStart(start);
    },
  );
}

/** Bars begin elsewhere now, and so do the accents of the metronome. */
function followMeter(): () => void {
  let known = getAppView().activeCompositionSettings.timeSignature;
  return followValues(
    () => [getAppView().activeCompositionSettings.timeSignature, engineLife.getState().isSwitching],
    ([timeSignature, isSwitching]) => {
      if (isSwitching || timeSignature === known) return;
      known = timeSignature;
      const { isPlaying, metronomeEnabled } = transportStore.getState();
      // While a bar is counted, the engine knows of the clicks already.
      if (!metronomeEnabled || !(isPlaying || isTransportStarting())) return;
      runTransportCommand({ action: "metronome", enabled: true }).catch((error) =>
        pageLogger.error("[initPlaybackEngine] Failed to re-anchor metronome after meter change", error),
      );
    },
  );
}

const followLoop = (): (() => void) =>
  followValues(
    () => {
      const { loopStart, loopEnd, isLooping } = transportStore.getState();
      const { isSwitching, engineNumber } = engineLife.getState();
      const isSettled = !isSwitching && getAppView().bootstrapStatus !== "loading";
      return [isSettled, loopStart, loopEnd, isLooping, engineNumber];
    },
    ([isSettled, startBeats, endBeats, enabled]) => {
      if (isSettled) void runTransportCommand({ action: "loop", startBeats, endBeats, enabled });
    },
  );

const followMasterVolume = (player: MultiTrackPlayer): (() => void) =>
  followValues(
    () => [getAppView().bootstrapStatus !== "loading", transportStore.getState().masterVolumeDb],
    ([isSettled, volumeDb]) => {
      if (isSettled) player.setMasterVolumeDb(volumeDb);
    },
  );

const reportPlays = (): (() => void) =>
  followValues(
    () => [transportStore.getState().isPlaying],
    ([isPlaying]) => {
      if (!isPlaying) return;
      const startedAt = performance.now();
      const { projectId } = getAppView();
      return () => {
        const playDurationMs = Math.round(performance.now() - startedAt);
        if (!projectId || playDurationMs < SHORTEST_PLAY_MS) return;
        telemetryTracker.track("project_played", projectId, { playDurationMs, projectId });
      };
    },
  );
