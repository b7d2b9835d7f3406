import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { listProjectClips } from "@corvane/page/project/read";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import { type NotesByTrack, type PlaybackStartPhase, transportStore } from "@corvane/playback/host";
import {
  getIdlePreloadInFlight,
  isSidecarAudioEngineUnavailableError,
  preparePlaybackSession,
  stopPlaybackSession,
  waitForPlaybackStopCleanup,
} from "@corvane/playback/player";
import { isTakeRunning, recordingStore } from "../../recording/recordingSlice.ts";
import type { TransportClicks } from "../clicks/transportClicks.ts";
import type { TransportError, TransportWarning } from "../commands/transportCommand.ts";
import { waitForProjectSamplers } from "./samplerReadiness.ts";
import type { Turn } from "./turn.ts";

interface RunRequest {
  readonly turn: Turn;
  readonly notesByTrack: NotesByTrack;
  readonly startBeats: number;
  readonly lengthBeats?: number;
  readonly stopAtEnd?: boolean;
  readonly runCountIn: boolean;
  /** Nothing but the notes is played, and nothing of it is shown. */
  readonly isAudition: boolean;
  readonly onEnded: () => void;
  readonly onStartFailed: (message: string) => void;
}

export interface RunFailure extends TransportError {
  readonly warnings?: readonly TransportWarning[];
}

const WARMING: RunFailure = {
  code: "ENGINE_WARMING",
  message: "Native playback engine is still warming; transport was not started.",
  warnings: [{ code: "ENGINE_WARMING", message: "Wait for playback readiness before requesting play." }],
};

/** What plays, from the first preparation to the stop. Whoever took something gives it back, whatever comes between. */
export class PlaybackRuns {
  readonly #player: () => MultiTrackPlayer | null;
  readonly #clicks: TransportClicks;
  /** Whose song the engine has been prepared for. */
  #session: Turn | null = null;
  /** Whose start has been given to the player. */
  #run: Turn | null = null;
  #hasStarted = false;

  constructor(player: () => MultiTrackPlayer | null, clicks: TransportClicks) {
    this.#player = player;
    this.#clicks = clicks;
  }

  get isActive(): boolean {
    return this.#session !== null || this.#run !== null;
  }

  /** The engine has been told to play, maybe only after a bar that is still counted. */
  get hasBegun(): boolean {
    return this.#run !== null;
  }

  /** Its song plays, and can be moved about. */
  isPlaying(turn: Turn): boolean {
    return turn.isCurrent && this.#run === turn && this.#hasStarted && this.#player()?.isPlaying === true;
  }

  /** Ends with null when the song plays. */
  async start(request: RunRequest): Promise<RunFailure | null> {
    const { turn, isAudition } = request;
    const show = (phase: PlaybackStartPhase | null) => {
      if (!isAudition && turn.isCurrent) transportStore.getState().setPlaybackStartWait(phase);
    };
    let failure: RunFailure | null;
    try {
      failure = await this.#start(request, show);
    } catch (error) {
      failure = turn.isCurrent ? startFailure(error) : cancelled("Transport command cancelled during play start.");
    }
    if (failure) await this.#release(turn);
    show(null);
    return failure;
  }

  async #start(request: RunRequest, show: (phase: PlaybackStartPhase | null) => void): Promise<RunFailure | null> {
    const { turn, notesByTrack, isAudition } = request;
    if (!isAudition) await waitForProjectSamplers(turn);
    if (!turn.isCurrent) return cancelled("Transport command cancelled while waiting for instrument downloads.");
    const player = this.#player();
    if (!player) return { code: "TRANSPORT_START_FAILED", message: "Playback player is not available." };

    // Only now: the engine may have become ready during the wait.
    if (transportStore.getState().playbackReadiness === "warming") {
      const preload = getIdlePreloadInFlight();
      if (!preload) return WARMING;
      show("warming");
      await turn.wait(preload);
    }
    if (!turn.isCurrent) return cancelled("Transport command cancelled before play.");

    this.#session = turn;
    show("building-plan");
    const store = getWorkingAppView();
    const isPrepared = await preparePlaybackSession({
      player,
      store,
      notesByTrack,
      onPrepPhase: isAudition ? undefined : show,
      playbackPlanNotesMode: isAudition ? "trusted-isolated-notes" : "full-project",
    });
    // The preparation of a project that has been left gives up, maybe before anybody has told the transport.
    if (!turn.isCurrent || getAppView().projectId !== store.projectId) {
      return cancelled("Transport command cancelled during session prep.");
    }
    if (!isPrepared) {
      const message = "Playback could not start because the audio engine failed to prepare.";
      return { code: "ENGINE_PREP_FAILED", message };
    }

    const begin = (startSeconds?: number) => this.#begin(player, request, startSeconds);
    if (request.runCountIn) {
      show(null);
      if (!(await this.#clicks.countIn(turn, begin))) return cancelled("Count-in cancelled before transport start.");
    } else {
      show("starting");
      await begin();
    }
    if (!turn.isCurrent) return cancelled("Transport command cancelled after play start.");
    this.#hasStarted = true;
    return null;
  }

  async #begin(player: MultiTrackPlayer, request: RunRequest, startSeconds: number | undefined): Promise<void> {
    const { turn, notesByTrack, startBeats, lengthBeats, stopAtEnd, isAudition, onEnded, onStartFailed } = request;
    const { tempo, isLooping, loopStart, loopEnd } = transportStore.getState();
    const isValid = () => turn.isCurrent && this.#run === turn;
    this.#run = turn;
    this.#clicks.setMetronome();
    player.transport.setLoop({ startBeats: loopStart, endBeats: loopEnd, isEnabled: isLooping && !isAudition });
    await player.transport.play({
      notesByTrack,
      tempo,
      lengthBeats,
      stopAtEnd,
      startPosition: startBeats,
      scheduleAnchorSeconds: startSeconds,
      isHeldOpen: (beats) => !isAudition && goesOnAfterNotes(beats),
      onTimeUpdate: (currentTime) => {
        if (isValid() && this.#hasStarted)
          transportStore.getState().setTransportState({ isPlaying: true, currentTime });
      },
      onComplete: () => isValid() && onEnded(),
      onStartFailed: (message) => isValid() && onStartFailed(message),
    });
  }

  /** At once, whatever is being waited for: what sounds ends. The stop itself comes when all that was begun has ended. */
  silence(): void {
    if (!this.#run) return;
    this.#player()?.transport.stop();
    stopPlaybackSession();
  }

  /** Also what only the engine plays: the page may have been reloaded since it began. */
  async stop(): Promise<void> {
    this.#session = null;
    this.#run = null;
    this.#hasStarted = false;
    this.#player()?.transport.stop();
    stopPlaybackSession();
    transportStore.getState().setAudioEngineHealth(null);
    await waitForSilence();
  }

  async #release(turn: Turn): Promise<void> {
    const hasRun = this.#run === turn;
    if (hasRun) {
      this.#run = null;
      this.#hasStarted = false;
      this.#player()?.transport.stop();
    }
    if (this.#session !== turn) return;
    this.#session = null;
    stopPlaybackSession();
    await waitForSilence();
  }
}

/** Recordings may be longer than all notes, and a take longer than the song. */
const goesOnAfterNotes = (beats: number): boolean =>
  isTakeRunning(recordingStore.getState().recordingStatus) ||
  listProjectClips(getWorkingAppView()).some(
    ({ asset, startBeat, lengthBeats }) => asset && beats < startBeat + lengthBeats,
  );

async function waitForSilence(): Promise<void> {
  try {
    await waitForPlaybackStopCleanup();
  } catch (error) {
    pageLogger.debug("[PlaybackRuns] The engine's stop has failed", error);
  }
}

function startFailure(error: unknown): RunFailure {
  const message = error instanceof Error ? error.message : "";
  if (isSidecarAudioEngineUnavailableError(error)) {
    return { code: "ENGINE_UNAVAILABLE", message: message || "Native audio engine unavailable." };
  }
  const fallback = "Playback could not start because the native audio transport failed.";
  return { code: "TRANSPORT_START_FAILED", message: message || fallback };
}

const cancelled = (message: string): RunFailure => ({ code: "CANCELLED", message });
