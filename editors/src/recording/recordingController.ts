// Runs the takes: one at a time, from the press of the button to the notes or the sound in the project.
import { getAppView, trackInstrumentDisplayId } from "@corvane/page/appState";
import { messageOf, pageLogger } from "@corvane/page/log";
import { registerProjectLifecycleHooks } from "@corvane/page/project/catalog";
import { type HistoryGesture, reserveHistoryPlace } from "@corvane/page/project/core";
import { beatMeantBy } from "@corvane/page/project/edit";
import {
  getActiveMeter,
  listProjectTracks,
  listRecordArmedTrackIds,
  resolveInputTrackIds,
  resolvePrimaryInputTrackId,
} from "@corvane/page/project/read";
import { holdOthersChanges } from "@corvane/page/project/sync";
import { getSharedMultiTrackPlayer, readEngineBeats, subscribeEngineRestartEvents } from "@corvane/playback/bridge";
import {
  audioClockNow,
  getPlaybackControls,
  resolvePlayStartPosition,
  resumePageAudioClock,
  secondsPerBar,
  transportStore,
} from "@corvane/playback/host";
import { getLoopReplaceMute, isLoopReplaceRecording, setLoopReplaceMute } from "@corvane/playback/plans";
import { requestPlaybackAudioRefresh } from "@corvane/playback/sampler";
import { valuesEqual } from "@corvane/project-ops";
import {
  getTransportCommandSnapshot,
  isTransportAuditioning,
  runTransportCommand,
  stopTransportPlayback,
} from "../transport/commands/sharedTransport.ts";
import { tellWhyNothingPlays } from "../transport/controls/tellWhyNothingPlays.ts";
import { createInputWatch, ENGINE_STOPPED } from "./audio/inputWatch.ts";
import { createTakeLine, type TakeLine } from "./audio/takeLine.ts";
import { keepPending } from "./finishRecording.ts";
import { createLiveNotes } from "./live/liveNotes.ts";
import { midiStore } from "./midi/midiSlice.ts";
import type { Notify } from "./notify.ts";
import {
  type AudioRecordingHandlers,
  getAudioRecordingHandlers,
  type RecordingCommands,
  recordingCommands,
  type TakeEnding,
} from "./recordingCommands.ts";
import { isTakeRunning, type RecordingStatus, recordingStore } from "./recordingSlice.ts";
import { commitMidiTake, removeTakeClip } from "./takes/commitMidiTake.ts";
import { createEarlyNotes, type EarlyNotes } from "./takes/earlyNotes.ts";
import { createMidiTake, type FinishedMidiTake, type MidiTake } from "./takes/midiTake.ts";
import { openTakeClip } from "./takes/openTakeClip.ts";
import { clipUnder, findReplacedClip, replacedPart } from "./takes/replacedClip.ts";
import { readLoop, type TakeOrigin } from "./takes/songTrail.ts";
import { UNSAVED_TAKE, unsavedTakeError } from "./unsavedTake.ts";

interface AudioTake {
  readonly handlers: AudioRecordingHandlers;
  readonly trackId: string;
  readonly startBeat: number;
  readonly followLine: ReturnType<typeof createTakeLine>;
  line: TakeLine;
  readonly findTrouble: () => string | null;
}

/** What has been begun and doesn't record yet. */
interface Start {
  readonly pressedMs: number;
  readonly trackIds: readonly string[];
  readonly earlyNotes: EarlyNotes;
  audio: AudioRecordingHandlers | null;
  /** Takes back the clip that was opened for it. */
  giveClipUp?: () => void;
}

type Running = { readonly projectId: string; readonly trackIds: readonly string[] } & (
  | { readonly kind: "midi"; readonly take: MidiTake }
  | { readonly kind: "audio"; readonly take: AudioTake }
);

/** Often enough to meet the jumps of a fast loop. Animation frames stop when the window is hidden; a timer doesn't. */
const FOLLOW_MS = 33;
const TRANSPORT_START_GRACE_MS = 500;
const NOTICED_WAIT_MS = 1000;
const NO_TRACK = "There is no track to record on. Add or select one, then press Record again.";
const NO_PROJECT = "There is no project to record in. Open one, or make a new one, then press Record again.";

export function createRecordingController(notify: Notify) {
  const transport = transportStore.getState;
  const status = () => recordingStore.getState().recordingStatus;
  /** Another device's tempo or loop would change the song in the middle of the take. */
  let letOthersGoOn: (() => void) | null = null;
  function setStatus(next: RecordingStatus): void {
    recordingStore.getState().setRecordingStatus(next);
    if (next !== "idle") {
      letOthersGoOn ??= holdOthersChanges(getAppView().projectId);
    } else {
      letOthersGoOn?.();
      letOthersGoOn = null;
    }
  }
  /** Whoever waits gives up when it has changed. */
  let attempt = 0;
  let start: Start | null = null;
  let running: Running | null = null;
  /** The song was started for the take, and ends with it. */
  let ownsTransport = false;
  let startRequestedAt: number | null = null;
  /** Which one of which armed tracks was told to be recorded. */
  let toldChoice = "";
  let ticker: ReturnType<typeof setInterval> | undefined;

  const liveNotes = createLiveNotes(
    {
      takeTrackIds: () => (running ?? start)?.trackIds ?? null,
      isRecording: () => running !== null,
      onNoteOn(pitch, velocity, timeMs) {
        start?.earlyNotes.noteOn(pitch, velocity, timeMs);
        if (running?.kind !== "midi") return;
        running.take.recorder.noteOn(pitch, velocity, timeMs);
        running.take.refresh(performance.now());
      },
      onNoteOff(pitch, timeMs) {
        start?.earlyNotes.noteOff(pitch, timeMs);
        if (running?.kind !== "midi") return;
        running.take.recorder.noteOff(pitch, timeMs);
        running.take.refresh(performance.now());
      },
    },
    notify,
  );

  function startRecording(kind?: "midi"): void {
    if (status() === "committing") {
      notify("info", "The last take is still being saved. Press Record again in a moment.");
    }
    if (isTakeRunning(status())) notify("info", "A take is running already. Press Stop recording to end it.");
    if (status() !== "idle") return;
    attempt += 1;
    // It ends by itself, and leaves out most of the song. What it has changed is as before from here on.
    if (isTransportAuditioning()) void stopTransportPlayback();
    const { isPlaying, countInEnabled } = transport();
    setStatus(isPlaying || !countInEnabled ? "starting" : "count-in");
    recordingStore.getState().clearRecordingPreviewNotes();
    void startTake(attempt, kind);
  }

  async function startTake(own: number, kind?: "midi"): Promise<void> {
    const isCurrent = () => own === attempt;
    const pressed: TakeOrigin = { startMs: performance.now(), startBeat: readEngineBeats() };
    const view = getAppView();
    const { projectId } = view;
    const isAudioTrack = (id: string) => view.entities.tracks.get(id)?.trackKind === "audio";
    const primaryId = resolvePrimaryInputTrackId(view);
    const isOther = kind === "midi" && primaryId !== null && isAudioTrack(primaryId);
    const trackId = (isOther && resolveInputTrackIds(view).find((id) => !isAudioTrack(id))) || primaryId;
    const track = view.entities.tracks.get(trackId ?? "");
    if (!trackId || !track) {
      notify("info", projectId ? NO_TRACK : NO_PROJECT);
      return abandonStart();
    }
    const handlers = getAudioRecordingHandlers();
    const isAudio = track.trackKind === "audio";
    if (isAudio && kind === "midi") {
      notify("info", `"${track.name}" is an audio track. Arm a MIDI track to record notes.`);
      return abandonStart();
    }
    const trackIds = resolveInputTrackIds(view);
    const armedIds = listRecordArmedTrackIds(view);
    const choice = [trackId, ...armedIds].join();
    const selected = view.entities.tracks.get(view.trackId);
    const isOutOfSight = selected && trackId !== selected.id;
    if ((armedIds.length > 1 || isOutOfSight) && choice !== toldChoice) {
      toldChoice = choice;
      notify(
        "info",
        armedIds.length > 1
          ? `Several tracks are armed, and one is recorded at a time: this take goes to "${track.name}".`
          : `"${track.name}" is armed, so this take goes there. To record on "${selected?.name}", arm that track.`,
      );
    }
    const earlyNotes = createEarlyNotes();
    start = { pressedMs: pressed.startMs, trackIds, earlyNotes, audio: null };
    void resumePageAudioClock();

    const { isPlaying: wasPlaying, isLooping, tempo } = transport();
    const marker = resolvePlayStartPosition(transport());
    const expectedBeat = wasPlaying ? pressed.startBeat : isLooping ? marker : beatMeantBy(marker, tempo);
    const line: TakeLine = { loop: readLoop(), endSeconds: null, tempo };
    const findTrouble = createInputWatch();
    let opening: HistoryGesture | null = null;
    const giveClipUp = () => void removeTakeClip({ clipId: clipUnder(trackId, expectedBeat)?.id ?? null, opening });
    if (isAudio) {
      try {
        if (!handlers) throw new Error("Audio recording is only available in Corvane Desktop");
        start.audio = handlers;
        // From the first click on: a first note that is played a little early is recorded too.
        await handlers.beginAudioRecording({ trackId, startBeat: expectedBeat, ...line });
      } catch (error) {
        if (!isCurrent()) return;
        pageLogger.error("[useRecordingController] Failed to start audio input capture", error);
        notify("error", messageOf(error, "Failed to start audio input capture"));
        return abandonStart();
      }
    } else {
      const presetId = trackInstrumentDisplayId(track);
      // The start of the song waits for it, too.
      void Promise.try(() => getPlaybackControls()?.prepareTrack(trackId, presetId)).catch(() => {});
      try {
        opening = await openTakeClip(trackId, expectedBeat);
      } catch (error) {
        if (!isCurrent()) return;
        pageLogger.error("[useRecordingController] Unable to resolve editable clip for recording", error);
        notify("error", messageOf(error, "The track can't be recorded"));
        return abandonStart();
      }
      if (!isCurrent()) {
        // The next take may have begun in it.
        if (!start && !running) giveClipUp();
        return;
      }
      start!.giveClipUp = giveClipUp;
      muteReplaced(findReplacedClip(trackId, expectedBeat));
    }
    if (!isCurrent()) return;

    const playing = isAudio ? onPresentWay(pressed) : pressed;
    const origin = wasPlaying ? playing : await startTransport(expectedBeat, isCurrent);
    if (!isCurrent()) return;
    if (!origin) return abandonStart();
    start = null;
    if (isAudio) {
      const followLine = createTakeLine(origin);
      const take = { handlers: handlers!, trackId, startBeat: origin.startBeat, followLine, line, findTrouble };
      running = { kind: "audio", projectId, trackIds, take };
      take.handlers.keepTakeLine(line, take.startBeat);
    } else {
      const clipId = clipUnder(trackId, origin.startBeat)?.id ?? null;
      const replacedClipId = findReplacedClip(trackId, origin.startBeat);
      const take = createMidiTake({ projectId, trackId, clipId, replacedClipId, opening }, origin);
      running = { kind: "midi", projectId, trackIds, take };
      earlyNotes.playInto(take.recorder, origin.startMs, transport().tempo);
    }
    setStatus("recording");
    follow();
    checkTransport();
  }

  /** Plays the count-in and the song. Null when it doesn't play. */
  async function startTransport(startBeat: number, isCurrent: () => boolean): Promise<TakeOrigin | null> {
    ownsTransport = true;
    startRequestedAt = performance.now();
    try {
      if (!getPlaybackControls()) throw new Error("Playback transport is unavailable.");
      const view = getAppView();
      const { absoluteUnitsPerBar } = getActiveMeter(view);
      const lengthBeats = (view.activeCompositionSettings.compositionLength || 4) * absoluteUnitsPerBar;
      // The clip that was opened for the take has moved the start marker to its own start.
      const resumeAtBeats = startBeat;
      const result = await runTransportCommand({
        action: "play",
        lengthBeats,
        resumeAtBeats,
        runCountIn: true,
        onStartFailed(failure) {
          if (!isCurrent()) return;
          tellWhyNothingPlays(failure, notify);
          stopRecording();
        },
      });
      if (!isCurrent()) return null;
      if (result.error?.code === "CANCELLED") {
        // An audio engine that starts anew does that. Whoever has ended the take is no longer here.
        notify("warn", "The song was stopped before the take began. Press Record again.");
      }
      tellWhyNothingPlays(result, notify);
      if (result.error || !result.isPlaying) return null;
      // The count-in's end is noticed late. What counts is when the song was to begin.
      const anchor = getSharedMultiTrackPlayer()?.transport.getPlaybackAudioAnchor();
      if (!anchor) return { startMs: performance.now(), startBeat: result.playheadPosition };
      const startMs = performance.now() - (audioClockNow() - anchor.audioTimeSeconds) * 1000;
      return { startMs, startBeat: anchor.positionBeats };
    } catch (error) {
      if (isCurrent()) {
        pageLogger.error("[useRecordingController] Failed to start playback for recording", error);
        notify("error", messageOf(error, "Playback transport is unavailable."));
      }
      return null;
    }
  }

  /** Nothing of the take remains: it hasn't begun yet. */
  function abandonStart(): void {
    const { audio, giveClipUp } = start ?? {};
    start = null;
    // At once: the page may be about to go.
    giveClipUp?.();
    audio?.abortAudioRecording().catch((error) => {
      pageLogger.error("[useRecordingController] Failed to abort audio input capture", error);
    });
    stopOwnTransport();
    endPreview();
    setStatus("idle");
  }

  /** Answers the notes' take, if it was one. */
  function stopRecording({ stopTransport = false, isLeftBehind }: TakeEnding = {}): FinishedMidiTake | null {
    const timeMs = performance.now();
    attempt += 1;
    const ended = running;
    running = null;
    // Before the song stops: the notes are measured by it.
    const finished = ended?.kind === "midi" ? ended.take.stop(timeMs) : null;
    if (ended?.kind === "audio") followLine(ended.take, timeMs);
    if (stopTransport) {
      ownsTransport = false;
      startRequestedAt = null;
      void stopTransportPlayback();
    }
    if (status() === "committing") return null;
    if (!ended) {
      abandonStart();
      return null;
    }

    liveNotes.releaseAll();
    endPreview();
    // At once: a long sound takes seconds to be saved, and somebody who has ended the take wants to hear no more.
    stopOwnTransport();
    if (finished) {
      setStatus("idle");
      keepPending(
        commitMidiTake(finished, notify, isLeftBehind).catch((error) => {
          // Of a project that has been left nobody can say more. It looks for its takes when it is opened again.
          if (getAppView().projectId !== finished.projectId) return;
          pageLogger.error("[useRecordingController] Failed to commit recording", error);
          notify("error", unsavedTakeError(error, finished.id).message);
        }),
      );
    } else if (ended.kind === "audio") {
      setStatus("committing");
      keepPending(commitAudio(ended.take, isLeftBehind));
    }
    return finished;
  }

  async function commitAudio(
    { handlers, trackId, startBeat, line }: AudioTake,
    isLeftBehind: boolean | undefined,
  ): Promise<void> {
    const place = reserveHistoryPlace("arrangement");
    try {
      await handlers.stopAudioRecording({ trackId, startBeat, ...line, isLeftBehind }, place.gesture);
    } catch (error) {
      pageLogger.error("[useRecordingController] Failed to commit audio recording", error);
      notify("error", messageOf(error, UNSAVED_TAKE));
    } finally {
      place.release();
    }
    setStatus("idle");
  }

  function stopOwnTransport(): void {
    if (ownsTransport) void stopTransportPlayback();
    ownsTransport = false;
    startRequestedAt = null;
  }

  /** What a take replaces isn't heard, from the moment on at which it is to be replaced. */
  function muteReplaced(clipId: string | null): void {
    const loop = readLoop();
    const isReplacing = isLoopReplaceRecording(loop !== null, recordingStore.getState().loopRecordMode);
    const part = loop && isReplacing ? replacedPart(clipId, loop) : null;
    const trackId = getAppView().entities.clips.get(clipId ?? "")?.trackId;
    const mute = trackId && part ? { trackId, loopStart: part.startBeats, loopEnd: part.endBeats } : null;
    if (valuesEqual(mute, getLoopReplaceMute())) return;
    setLoopReplaceMute(mute);
    // A song that is about to start is planned without them anyway.
    if (mute !== null && !transport().isPlaying) return;
    void requestPlaybackAudioRefresh({ reason: "loop-replace-mute", instrumentTrackIds: [] });
  }

  function follow(): void {
    ticker = setInterval(followTake, FOLLOW_MS);
    followTake();
  }

  function followTake(): void {
    if (!running) return;
    const timeMs = performance.now();
    if (running.projectId !== getAppView().projectId) {
      stopRecording({ stopTransport: true });
    } else if (running.kind === "midi") {
      running.take.refresh(timeMs);
      muteReplaced(running.take.replacedClipId);
    } else {
      followLine(running.take, timeMs);
      watchInput(running.take);
    }
  }

  function followLine(take: AudioTake, timeMs: number): void {
    const line = take.followLine(timeMs);
    if (valuesEqual(line, take.line)) return;
    take.line = line;
    take.handlers.keepTakeLine(line, take.startBeat);
  }

  function watchInput({ findTrouble }: AudioTake): void {
    const trouble = findTrouble();
    if (trouble === null) return;
    notify("error", trouble);
    stopRecording();
  }

  function endPreview(): void {
    clearInterval(ticker);
    recordingStore.getState().clearRecordingPreviewNotes();
    muteReplaced(null);
  }

  /** A song that was started for the take and never played would leave it hanging. */
  function checkTransport(): void {
    if (transport().isPlaying) startRequestedAt = null;
    else if (
      status() === "recording" &&
      startRequestedAt !== null &&
      performance.now() - startRequestedAt > TRANSPORT_START_GRACE_MS
    ) {
      startRequestedAt = null;
      stopRecording();
    }
  }

  /** Whoever has waited for a large song or a slow input may have played all the while. */
  function stopByHand(options?: TakeEnding): void {
    const waitedMs = performance.now() - (start?.pressedMs ?? 0);
    const { countInActive } = getTransportCommandSnapshot();
    // The count-in also lasts until a large song begins to play, however late.
    const isGettingReady = start !== null && (!countInActive || waitedMs > countedBarMs() + NOTICED_WAIT_MS);
    // Record pressed twice at once is a change of mind. Space or Stop may have been meant to begin the take.
    const isTold = waitedMs > NOTICED_WAIT_MS || options?.stopTransport === true;
    const finished = stopRecording(options);
    if (isGettingReady && isTold) {
      notify("info", "Nothing was recorded: the song hadn't begun yet. Press Record again, and it starts by itself.");
    } else if (finished?.notes.length === 0) {
      notify(
        "info",
        finished.wasPlayed
          ? "No notes are left of this take: the last pass over the loop has replaced them. To keep those of all passes, set “Loop record” to “Merge”."
          : `No notes came in. Play them on a MIDI keyboard, or on your letter keys in typing mode. ${howToRecordSound()}`,
      );
    }
  }

  const commands: RecordingCommands = {
    startRecording,
    stopRecording: stopByHand,
    toggleRecording: () => (isTakeRunning(status()) ? stopByHand() : startRecording()),
  };

  /** Answers how to end it. What records then is saved. */
  function mount(): () => void {
    let { isPlaying, monitorEnabled } = transport();
    let knownLoop = readLoop();
    // The page may be gone before the notes are in the project, but they are kept at once. Sound is kept without the page.
    const endNotes = () =>
      (running?.kind === "midi" || (start && !start.audio)) && stopRecording({ isLeftBehind: true });
    window.addEventListener("pagehide", endNotes);
    const endings = [
      () => window.removeEventListener("pagehide", endNotes),
      recordingCommands.bind(commands),
      transportStore.subscribe((state) => {
        if (state.isPlaying !== isPlaying) {
          isPlaying = state.isPlaying;
          checkTransport();
        }
        if (monitorEnabled && !state.monitorEnabled && !running) midiStore.getState().clearActiveNotes();
        monitorEnabled = state.monitorEnabled;
        const loop = readLoop();
        const hasOtherLoop = !valuesEqual(loop, knownLoop);
        knownLoop = loop;
        if (hasOtherLoop) followTake();
      }),
      subscribeEngineRestartEvents({
        // The next host records nothing, and only a song that played before the take goes on. What was recorded is kept.
        onExited() {
          if (start?.audio) notify("error", "The audio engine stopped before the take began. Press Record again.");
          else if (running) notify("warn", ENGINE_STOPPED);
          if (start?.audio || running) stopRecording();
        },
        // One that was begun to a song without a host ends, too: the engine is now set up anew.
        onRestarted() {
          if (!running) return;
          notify("warn", ENGINE_STOPPED);
          stopRecording();
        },
      }),
      registerProjectLifecycleHooks({
        leave: () => status() !== "idle" && stopRecording({ stopTransport: true, isLeftBehind: true }),
        open: () => ({ localFirst() {}, loaded() {} }),
      }),
    ];
    return () => {
      if (status() !== "idle") stopRecording();
      liveNotes.releaseAll();
      for (const end of endings) end();
    };
  }

  return { ...commands, ...liveNotes, mount };
}

/** The take may have gone to a track for notes while somebody sang. */
function howToRecordSound(): string {
  const view = getAppView();
  const armed = listRecordArmedTrackIds(view).map((id) => view.entities.tracks.get(id));
  const forSound = [...armed, ...listProjectTracks(view)].find((track) => track?.trackKind === "audio");
  if (!forSound) return "To record a voice or a guitar, add an audio track.";
  // Beside armed tracks, selecting one that isn't armed doesn't bring it the take.
  const verb = armed.length === 0 || armed.includes(forSound) ? "select" : "arm";
  return `To record a voice or a guitar, ${verb} "${forSound.name}" before you press Record.`;
}

function countedBarMs(): number {
  const { feltBeatsPerBar, absoluteUnitPerFeltBeat } = getActiveMeter(getAppView());
  return secondsPerBar(transportStore.getState().tempo, feltBeatsPerBar, absoluteUnitPerFeltBeat) * 1000;
}

/**
 * While an input opens, the song may begin its loop anew or be set elsewhere. The sound then lies on the way that the song
 * has gone since, and would be taken for a count-in if the take began later.
 */
function onPresentWay({ startMs }: TakeOrigin): TakeOrigin {
  const timeMs = performance.now();
  const beat = readEngineBeats();
  const beatMs = 60_000 / transportStore.getState().tempo;
  const beats = Math.min(beat, (timeMs - startMs) / beatMs);
  return { startMs: timeMs - beats * beatMs, startBeat: beat - beats };
}
