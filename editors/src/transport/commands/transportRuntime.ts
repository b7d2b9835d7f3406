/*
 * Turns transport commands into calls on the player and writes to the transport store, and answers
 * with a snapshot of what came of them. Work that takes time is chained on one promise queue, and
 * a Turn, replaced by each play, audition, stop, cancel or teardown, tells waiting work whether it
 * still counts. A play or audition goes from execute through the queue to #start, which hands the
 * notes to PlaybackRuns; the run's callbacks put their closing work into the same queue. Seek and
 * loop write the store first and then let the playing song follow. Results of the current turn are
 * remembered by #record for getSnapshot.
 */
import { selectionStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { selectNotesByTrack } from "@corvane/page/project/read";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import {
  buildTransportSnapshot,
  clampStartToLoop,
  type EngineHealth,
  getEngineDiagnostics,
  type NotesByTrack,
  PLAYBACK_START_FAILED_TITLE,
  resolvePlayStartPosition,
  resolveStopPlayheadPosition,
  transportStore,
} from "@corvane/playback/host";
import { getAudioEngineHealth, preparePlaybackSession } from "@corvane/playback/player";
import { clampNumber, isFiniteNumber } from "@corvane/sound-catalog";
import { followSeek } from "../../automation/recording/recordingBeat.ts";
import { TransportClicks } from "../clicks/transportClicks.ts";
import { PlaybackRuns, type RunFailure } from "../run/playbackRuns.ts";
import { Turn } from "../run/turn.ts";
import { findSilence, resolveAudition } from "./auditionTarget.ts";
import { clampBeatPosition } from "./clampBeatPosition.ts";
import { TempoChanges } from "./tempoChanges.ts";
import type {
  AuditionCommand,
  AuditionTarget,
  LoopCommand,
  PlayCommand,
  RefreshCommand,
  SeekCommand,
  TransportCommand,
  TransportCommandResult,
  TransportError,
  TransportErrorCode,
  TransportWarning,
} from "./transportCommand.ts";

type Result = TransportCommandResult;

interface RuntimeOptions {
  /** Null while nobody uses the page's player. */
  readonly getPlayer: () => MultiTrackPlayer | null;
  /** What plays until then belongs to somebody else. */
  readonly awaitOwnership?: Promise<unknown> | null;
}

/** What a run is started with. An audition brings its own notes, and what the transport was like before it. */
type Start = Pick<PlayCommand, "lengthBeats" | "stopAtEnd" | "onComplete" | "onStartFailed"> & {
  readonly notesByTrack: NotesByTrack;
  readonly startBeats: number;
  /**
   * True only if the command asks for it and the store has the count-in enabled.
   */
  readonly runCountIn: boolean;
  readonly isAudition: boolean;
};

/**
 * Held from just before an audition starts until #endAudition puts loop and playhead back from it,
 * or a project switch drops it.
 */
interface RunningAudition {
  /** Null where only the notes were handed over. */
  readonly target: AuditionTarget | null;
  /** The audition runs without the loop, and takes the playhead along. */
  readonly wasLooping: boolean;
  /**
   * Not readonly, since a seek during the audition changes where the playhead returns to.
   */
  playheadPosition: number;
}

/**
 * The bounds #setTempo clamps to: 5 becomes 20, and 400 becomes 300. What is no finite number is
 * refused before that.
 */
const MIN_TEMPO = 20;
const MAX_TEMPO = 300;

/** After these, the engine can't be expected to play. */
const ENGINE_ERRORS: readonly TransportErrorCode[] = [
  "ENGINE_UNAVAILABLE",
  "ENGINE_PREP_FAILED",
  "TRANSPORT_START_FAILED",
];

/**
 * Goes with each recorded answer to a loop command, unless following the loop isn't what failed or
 * was superseded.
 */
const EPHEMERAL_LOOP: TransportWarning = {
  code: "EPHEMERAL_LOOP",
  message:
    "Loop changes from set_transport are ephemeral. Persistent project loop edits remain an edit_project handoff.",
};

const DISPOSED: TransportError = { code: "DISPOSED", message: "Transport runtime has been disposed." };

/**
 * Called anew after a change or an await, as in #setLoop, because a state taken earlier may not
 * show what has been set since.
 */
const transport = () => transportStore.getState();

/**
 * Carries out what is asked of the transport, one thing after the other. What the user has set counts at once, and so
 * does the silence of a stop: only what takes time waits for its turn. Play, audition, stop and cancel take the turn of
 * all that came before them.
 */
export class TransportCommandRuntime {
  readonly #options: RuntimeOptions;
  readonly #clicks: TransportClicks;
  readonly #runs: PlaybackRuns;
  readonly #tempoChanges: TempoChanges;
  #knownPlayer: MultiTrackPlayer | null = null;
  /**
   * Belongs to the newest play, audition, stop, cancel or teardown. A seek, loop or refresh
   * borrows it, and so is given up when it ends.
   */
  #turn = new Turn();
  /** Whose song has been asked for, and doesn't play yet. */
  #starting: Turn | null = null;
  /**
   * The tail of the chain. It never rejects, so a task that fails doesn't block those behind it.
   */
  #queue: Promise<unknown>;
  /**
   * Set once by dispose, and from then on also the sign that commands are refused.
   */
  #disposal: Promise<void> | null = null;
  #audition: RunningAudition | null = null;
  /**
   * Set when a command arrives and not when it is carried out, so a snapshot can name an action
   * that still waits.
   */
  #lastAction: Result["lastRequestedAction"] = null;
  #lastWarnings: readonly TransportWarning[] = [];
  #lastError: TransportError | null = null;

  constructor(options: RuntimeOptions) {
    this.#options = options;
    const getPlayer = () => this.#player;
    this.#clicks = new TransportClicks(getPlayer);
    this.#runs = new PlaybackRuns(getPlayer, this.#clicks);
    const applyTempo = (takeLatest: () => number) => {
      // takeLatest is called inside the task, not when it is queued. If 100, 110 and 120 come
      // while the task waits, 120 is set and all three callers get that one answer.
      const apply = () => this.#setTempo(takeLatest());
      // The song is to begin with it, and not to wait for its turn until the bar has been counted.
      return this.#clicks.isCountInActive && this.#player?.isPlaying ? apply() : this.#enqueue(apply);
    };
    this.#tempoChanges = new TempoChanges(applyTempo, () => this.#player?.isPlaying === true);
    // Nothing queued runs before ownership has been settled. If that promise is rejected the queue
    // goes on all the same, and with null it is free at once.
    this.#queue = Promise.resolve(options.awaitOwnership).catch(() => {});
  }

  /** The last one is kept, since it has to be stopped also when the page has let go of it. */
  get #player(): MultiTrackPlayer | null {
    this.#knownPlayer ??= this.#options.getPlayer();
    return this.#knownPlayer;
  }

  /**
   * True from the arrival of a play until its task is done, unless a newer command ends its turn
   * earlier.
   */
  get isStarting(): boolean {
    return this.#starting?.isCurrent === true;
  }

  /** What plays, or is about to, isn't the song but notes that are only listened to. */
  get isAuditioning(): boolean {
    return this.#audition !== null;
  }

  /**
   * The first switch takes the commands that end what came before, and does so before this call
   * returns. The second takes those that leave the current turn as it is.
   */
  execute(command: TransportCommand): Promise<Result> {
    if (this.#disposal) return Promise.resolve(this.#answer({ error: DISPOSED }));
    switch (command.action) {
      case "play": {
        const turn = this.#supersede(command.action);
        this.#starting = turn;
        return this.#enqueue(async () => {
          try {
            return await this.#play(turn, command);
          } finally {
            // A newer play may have put its own turn here while this one was awaited, and that one
            // has to stay.
            if (this.#starting === turn) this.#starting = null;
          }
        });
      }
      case "audition": {
        const turn = this.#supersede(command.action);
        return this.#enqueue(() => this.#auditionPart(turn, command));
      }
      case "stop":
      case "cancel": {
        const turn = this.#supersede(command.action);
        this.#runs.silence();
        // #supersede has already put back what an audition changed, so the resting place is worked
        // out from the song's own loop and playhead.
        publishStopped();
        const error: TransportError = { code: "CANCELLED", message: "Transport command cancelled." };
        return this.#enqueue(async () => {
          await this.#runs.stop();
          return this.#record(turn, { error: command.action === "cancel" ? error : null });
        });
      }
    }
    this.#lastAction = command.action;
    switch (command.action) {
      case "seek":
        return this.#seek(command);
      case "loop":
        return this.#setLoop(command);
      case "metronome":
        transport().setMetronomeEnabled(command.enabled);
        if (this.#runs.hasBegun) this.#clicks.setMetronome();
        return Promise.resolve(this.#record(this.#turn));
      case "countIn":
        transport().setCountInEnabled(command.enabled);
        if (!command.enabled) this.#clicks.cancelCountIn();
        return Promise.resolve(this.#record(this.#turn));
      case "tempo":
        return this.#tempoChanges.request(command.tempo);
      case "refresh": {
        // Taken now and not inside the task: if a play or stop comes while the refresh waits,
        // these notes no longer count.
        const turn = this.#turn;
        return this.#enqueue(() => this.#refresh(turn, command));
      }
    }
  }

  /**
   * The playhead and the engine are read now, but warnings and error are those of the last
   * recorded result.
   */
  getSnapshot(): Result {
    return this.#answer({ warnings: this.#lastWarnings, error: this.#lastError });
  }

  /** The loop and the playhead of an audition go with the project. */
  teardownForProjectSwitch(): Promise<Result> {
    if (this.#disposal) return Promise.resolve(this.#answer({ error: DISPOSED }));
    // Has to come before #supersede, whose #endAudition would otherwise write the loop and
    // playhead of the old project back into the store.
    this.#audition = null;
    const turn = this.#supersede("teardown");
    this.#runs.silence();
    const message = "Transport stopped and session state cleared for project switch.";
    return this.#enqueue(async () => {
      await this.#runs.stop();
      return this.#record(turn, { warnings: [{ code: "PROJECT_SWITCH_TEARDOWN", message }] });
    });
  }

  /** Ends when nothing of it plays any more. */
  dispose(): Promise<void> {
    if (this.#disposal) return this.#disposal;
    // The new turn is ended at once, so no turn is current any more: what waits gives up, and
    // nothing later is recorded.
    this.#supersede("teardown").end();
    this.#runs.silence();
    this.#disposal = this.#enqueue(async () => {
      if (this.#runs.isActive) await this.#runs.stop();
    });
    return this.#disposal;
  }

  /**
   * The caller gets the task's own promise, rejection included, while the queue keeps one that
   * swallows it. A queued task must not await another that is queued after it, or both would wait
   * forever.
   */
  #enqueue<Value>(task: () => Promise<Value>): Promise<Value> {
    const done = this.#queue.then(task);
    this.#queue = done.catch(() => {});
    return done;
  }

  /** From this moment on, whatever waits gives up as soon as it looks. */
  #supersede(action: Result["lastRequestedAction"]): Turn {
    this.#lastAction = action;
    this.#turn.end();
    this.#turn = new Turn();
    this.#clicks.cancelCountIn();
    transport().setPlaybackStartWait(null);
    this.#endAudition();
    return this.#turn;
  }

  /**
   * Stops what still runs, finds the beat to begin at and hands over to #start. The turn is looked
   * at again after the stop, since a newer command may have come during that await.
   */
  async #play(turn: Turn, command: PlayCommand): Promise<Result> {
    if (!turn.isCurrent) return this.#cancelled("Transport play was superseded before startup.");
    if (this.#runs.isActive) await this.#runs.stop();
    if (!turn.isCurrent) return this.#cancelled("Transport play was superseded before count-in.");
    // Without notes in the command, those of the project are read only now, so what was edited
    // while the play waited is included.
    const { notesByTrack = selectNotesByTrack(getWorkingAppView()), resumeAtBeats, lengthBeats } = command;
    const { startPositionBeats: asked } = command;
    // Notes that are only listened to have a place of their own, whatever the song's loop is.
    const isAudition = command.playbackPlanNotesMode === "trusted-isolated-notes";
    // Gives way to resumeAtBeats below: notes asked for at beat 8 that resume at 10 start at 10,
    // and with neither given they start at 0.
    const place = isAudition
      ? (asked ?? 0)
      : resolvePlayStartPosition({ ...transport(), commandStartPositionBeats: asked });
    const { playheadPosition } = transport();
    // wasLooping is false because the loop isn't switched off here, so there is none to switch on
    // again afterwards.
    if (isAudition) this.#audition = { target: null, wasLooping: false, playheadPosition };
    else selectionStore.getState().leaveArrangementCursor("isBeforePlay");
    return this.#start(turn, {
      notesByTrack,
      lengthBeats,
      stopAtEnd: command.stopAtEnd,
      onComplete: command.onComplete,
      onStartFailed: command.onStartFailed,
      isAudition,
      startBeats: clampBeatPosition(resumeAtBeats ?? place),
      runCountIn: command.runCountIn === true && transport().countInEnabled,
    });
  }

  /**
   * Plays a clip or range with the loop off. The way back is #endAudition, which a natural end, a
   * failure and a newer command all call.
   */
  async #auditionPart(turn: Turn, command: AuditionCommand): Promise<Result> {
    if (!turn.isCurrent) return this.#cancelled("Transport audition was superseded before startup.");
    if (this.#runs.isActive) await this.#runs.stop();
    if (!turn.isCurrent) return this.#cancelled("Transport audition was superseded during teardown.");
    if (!this.#player) {
      const message = "Playback player is not available for audition.";
      return this.#fail(turn, { code: "TRANSPORT_START_FAILED", message });
    }
    const audition = resolveAudition(getWorkingAppView(), command);
    if ("code" in audition) return this.#fail(turn, audition);
    const { target, notesByTrack, warnings } = audition;
    const { isLooping: wasLooping, playheadPosition, applyTransportLoop } = transport();
    // Kept before the loop is switched off in the next line; otherwise wasLooping would be lost
    // and the loop would stay off after the audition.
    this.#audition = { target, wasLooping, playheadPosition };
    applyTransportLoop({ enabled: false });
    // The target's end is used as the length, not the difference: a clip from beat 8 to 12 is
    // started with startBeats 8 and lengthBeats 12, not 4.
    const { startBeats, endBeats: lengthBeats } = target;
    const part = { notesByTrack, lengthBeats, stopAtEnd: true, startBeats };
    const result = await this.#start(turn, { ...part, runCountIn: false, isAudition: true });
    // #start has recorded the good start without warnings, so it is recorded a second time to add
    // them.
    return result.error ? result : this.#record(turn, { warnings });
  }

  /**
   * Begins a run and publishes it. Callers must have stopped the former run and checked the turn
   * before.
   */
  async #start(turn: Turn, { onComplete, onStartFailed, ...start }: Start): Promise<Result> {
    // The run calls back outside the queue, so the closing work takes its place in it. The turn is
    // checked before the stop, in order not to stop a newer run, and again after it, since finish
    // must not run for a song that has been replaced meanwhile.
    const end = (finish: () => void) =>
      void this.#enqueue(async () => {
        if (!turn.isCurrent) return;
        await this.#runs.stop();
        if (turn.isCurrent) finish();
      });
    const silence = start.isAudition ? findSilence(getWorkingAppView(), start.notesByTrack) : null;
    if (silence) return this.#fail(turn, silence);
    const failure = await this.#runs.start({
      ...start,
      turn,
      onEnded: () => {
        this.#clicks.cancelCountIn();
        // Comes before publishStopped, which works out the resting place from the loop and
        // playhead that are put back here.
        this.#endAudition();
        publishStopped();
        end(() => {
          // An error thrown by the caller's function would otherwise keep the end from being
          // recorded.
          try {
            onComplete?.();
          } catch (error) {
            pageLogger.error("[TransportCommandRuntime] Whoever waited for the song's end has failed", error);
          }
          this.#record(turn);
        });
      },
      onStartFailed: (message) =>
        end(() => {
          // Recorded before the caller is told, so a snapshot taken in onStartFailed already has
          // the error.
          const result = this.#fail(turn, { code: "TRANSPORT_START_FAILED", message });
          onStartFailed?.(result);
        }),
    });
    if (failure) return this.#fail(turn, failure);
    // It may have been as short as that.
    if (!this.#runs.isPlaying(turn)) return this.#record(turn);
    // Written only after the check above: a run that ended during its start has already published
    // its stop, and would be shown as playing again.
    const { playbackReadiness, setPlaybackReadiness, setTransportState, setAudioEngineHealth } = transport();
    if (playbackReadiness === "error") setPlaybackReadiness("ready");
    setTransportState({ isPlaying: true, currentTime: start.startBeats });
    setAudioEngineHealth(getAudioEngineHealth());
    return this.#record(turn);
  }

  /**
   * Moves playhead and marker in the store at once, whether or not anything plays, and then lets a
   * playing song follow.
   */
  #seek({ positionBeats, playbackStartPosition }: SeekCommand): Promise<Result> {
    const { isLooping, loopStart, loopEnd, setPlaybackStartPosition, setTransportState } = transport();
    const wanted = clampBeatPosition(positionBeats);
    const currentTime = isLooping ? clampStartToLoop(wanted, loopStart, loopEnd) : wanted;
    // Tested against undefined and not with ??, because null has a meaning of its own here: it
    // removes the marker.
    const marker = playbackStartPosition === undefined ? currentTime : playbackStartPosition;
    setPlaybackStartPosition(marker);
    setTransportState({ currentTime, playbackStartPosition: marker });
    // Without this, #endAudition would take the playhead back to where it was before the seek.
    if (this.#audition) this.#audition.playheadPosition = currentTime;
    return this.#whilePlaying((player) => {
      try {
        player.transport.seekWhilePlaying(currentTime);
      } catch (error) {
        const message = error instanceof Error && error.message ? error.message : "Seek failed while playing.";
        // Answered without #fail, so a failed seek neither marks the engine as broken nor sets
        // isPlaying to false.
        return { error: { code: "TRANSPORT_START_FAILED", message } };
      }
      followSeek();
      // Written once more because a seek that waited for a song to start finds currentTime
      // overwritten by #start.
      setTransportState({ currentTime });
      transport().setAudioEngineHealth(getAudioEngineHealth());
      return {};
    });
  }

  #setLoop({ enabled, startBeats, endBeats }: LoopCommand): Promise<Result> {
    const { loopStart, loopEnd, applyTransportLoop } = transport();
    const start = isFiniteNumber(startBeats) ? clampBeatPosition(startBeats) : loopStart;
    // Keeps the loop at least one beat long: 8 to 8.5 becomes 8 to 9, and moving only the start to
    // 20 while the old end is 16 gives 20 to 21.
    const end = Math.max(start + 1, isFiniteNumber(endBeats) ? endBeats : loopEnd);
    applyTransportLoop({ start, end, enabled });
    const { isPlaying, setTransportState } = transport();
    // Also without the loop: the playhead left at its start would stand elsewhere than the next take begins.
    if (!isPlaying) setTransportState({ currentTime: resolvePlayStartPosition(transport()) });
    return this.#whilePlaying(
      (player) => {
        // What the loop is by then: whoever has changed it again, has changed it here too.
        const { loopStart: startBeats, loopEnd: endBeats, isLooping: isEnabled } = transport();
        const before = player.transport.loop;
        const isSame =
          before.startBeats === startBeats && before.endBeats === endBeats && before.isEnabled === isEnabled;
        if (!isSame) player.transport.setLoop({ startBeats, endBeats, isEnabled });
        return { warnings: [EPHEMERAL_LOOP] };
      },
      [EPHEMERAL_LOOP],
    );
  }

  /**
   * Lets the song that plays follow what has been set. It does so at once; only a song that is about to start has to start
   * first. Without one, or during an audition, there is nothing to follow.
   */
  #whilePlaying(
    follow: (player: MultiTrackPlayer) => Partial<Pick<Result, "error" | "warnings">>,
    warnings: readonly TransportWarning[] = [],
  ): Promise<Result> {
    const turn = this.#turn;
    const apply = () => {
      const player = this.#player;
      const isFollowed = player && !this.#audition && this.#runs.isPlaying(turn);
      return this.#record(turn, isFollowed ? follow(player) : { warnings });
    };
    // Passing the queue lets a seek or loop take effect while a refresh is still being prepared
    // there.
    if (this.#runs.isPlaying(turn)) return Promise.resolve(apply());
    return this.#enqueue(async () => {
      if (this.#disposal) return this.#answer({ error: DISPOSED });
      if (!turn.isCurrent) return this.#cancelled("Transport command was superseded before execution.");
      return apply();
    });
  }

  /** A stop doesn't take a tempo back: the song would be planned with another one than it is counted with. */
  async #setTempo(wanted: number): Promise<Result> {
    if (this.#disposal) return this.#answer({ error: DISPOSED });
    // Recorded under the turn of that moment, not of the request, so a stop in between doesn't
    // make the tempo's answer a cancellation.
    const fail = (message: string) => this.#record(this.#turn, { error: { code: "TEMPO_UPDATE_FAILED", message } });
    const player = this.#player;
    if (!player) return fail("Playback tempo could not be updated because the player is unavailable.");
    if (!isFiniteNumber(wanted)) return fail("Playback tempo update failed.");
    const tempo = clampNumber(wanted, MIN_TEMPO, MAX_TEMPO, MIN_TEMPO);
    try {
      // The player comes first and the store only after it has succeeded, so a failed change
      // leaves the published tempo as it was.
      await player.transport.setTempo(tempo);
    } catch (error) {
      return fail(error instanceof Error && error.message ? error.message : "Playback tempo update failed.");
    }
    if (this.#disposal) return this.#cancelled("Tempo update was superseded before it could be published.");
    transport().setTransportState({ tempo });
    return this.#record(this.#turn);
  }

  async #refresh(turn: Turn, { notesByTrack, lengthBeats, currentBeats }: RefreshCommand): Promise<Result> {
    if (this.#disposal) return this.#answer({ error: DISPOSED });
    if (!turn.isCurrent) return this.#cancelled("Transport command was superseded before execution.");
    const player = this.#player;
    // Having nothing to refresh is no error. The notes are then dropped.
    if (!player || this.#audition || !this.#runs.isPlaying(turn)) return this.#record(turn);
    const fail = (message: string) => this.#record(turn, { error: { code: "TRANSPORT_REFRESH_FAILED", message } });
    try {
      // Set by the preparation's own callback, because turn.wait can end before the preparation
      // does.
      let isPrepared = false;
      const preparation = preparePlaybackSession({ player, store: getWorkingAppView(), notesByTrack });
      // A stop has nothing to wait for. What is being prepared then counts for the next play.
      await turn.wait(preparation.then((isReady) => (isPrepared = isReady)));
      // Asked before isPrepared: a stop leaves that false too, and would be reported as a failed
      // preparation.
      if (!this.#runs.isPlaying(turn)) {
        return this.#cancelled("Playback refresh was superseded by a transport command.");
      }
      if (!isPrepared) return fail("Playback refresh failed because the active audio session could not be prepared.");
      // Without a given beat, the player's place is read after the preparation, since the song has
      // moved on during it.
      const currentBeatsOverride = clampBeatPosition(currentBeats ?? player.transport.getCurrentTimeBeats());
      const { tempo } = transport();
      await player.transport.updateNotes({ notesByTrack, lengthBeats, tempo, currentBeatsOverride });
    } catch (error) {
      return fail(error instanceof Error && error.message ? error.message : "Playback refresh failed.");
    }
    return this.#record(turn);
  }

  /** What the audition has changed becomes as it was, unless the user has changed it since. */
  #endAudition(): void {
    // Can be called from several paths for one audition: the first call clears the field, and the
    // next finds nothing to put back.
    if (!this.#audition) return;
    const { wasLooping, playheadPosition } = this.#audition;
    this.#audition = null;
    // A loop that was off before isn't touched, so one switched on during the audition stays on.
    if (wasLooping) transport().applyTransportLoop({ enabled: true });
    transport().setTransportState({ isPlaying: false, currentTime: playheadPosition });
  }

  #fail(turn: Turn, { code, message, warnings }: RunFailure): Result {
    // By now the store belongs to a newer command, so a late failure is answered but neither
    // published nor recorded.
    if (!turn.isCurrent || code === "CANCELLED") return this.#cancelled(message);
    this.#endAudition();
    const { audioEngineHealth, setAudioEngineHealth, setPlaybackReadiness, setTransportState } = transport();
    // Other codes, such as AUDITION_TARGET_INVALID, say nothing about the engine and leave its
    // health and readiness alone.
    if (ENGINE_ERRORS.includes(code)) {
      const health: EngineHealth = { tone: "error", title: PLAYBACK_START_FAILED_TITLE, detail: message };
      setPlaybackReadiness("error");
      // The preparation has told more exactly why it failed.
      const isTold = code === "ENGINE_PREP_FAILED" && audioEngineHealth?.title === health.title;
      if (!isTold) setAudioEngineHealth(health);
    }
    setTransportState({ isPlaying: false });
    return this.#record(turn, { error: { code, message }, warnings });
  }

  /**
   * The one place where the last warnings and error are written. Its empty defaults clear what an
   * earlier command has left.
   */
  #record(turn: Turn, { warnings = [], error = null }: Partial<Pick<Result, "warnings" | "error">> = {}): Result {
    if (!turn.isCurrent) return this.#cancelled("Transport command was superseded by a newer command.");
    this.#lastWarnings = warnings;
    this.#lastError = error;
    return this.#answer({ warnings, error });
  }

  /**
   * Records nothing, so getSnapshot goes on telling of the command that took over and not of the
   * one that was given up.
   */
  #cancelled(message: string): Result {
    return this.#answer({ error: { code: "CANCELLED", message } });
  }

  #answer({ warnings = [], error = null }: Partial<Pick<Result, "warnings" | "error">>): Result {
    const { returnPlayheadOnStop, ...snapshot } = buildTransportSnapshot(transport(), getWorkingAppView());
    const player = this.#player;
    // The player's clock counts while either side says that something plays; otherwise, or if it
    // gives no finite number, the store's playhead is answered.
    const beats = player && (snapshot.isPlaying || player.isPlaying) ? player.transport.getCurrentTimeBeats() : null;
    return {
      ...snapshot,
      playheadPosition: isFiniteNumber(beats) ? beats : snapshot.playheadPosition,
      engineHealth: getAudioEngineHealth() ?? snapshot.engineHealth,
      countInActive: this.#clicks.isCountInActive,
      audition: this.#audition?.target ?? null,
      enginePlaying: getEngineDiagnostics()?.playing ?? null,
      warnings,
      error,
      lastRequestedAction: this.#lastAction,
      heardAudio: false,
    };
  }
}

/**
 * Changes the store alone. The place is resolved before the write, while the store still holds the
 * state of the song that played.
 */
function publishStopped(): void {
  const { currentTime } = resolveStopPlayheadPosition(transport());
  transport().setTransportState({ isPlaying: false, currentTime });
}
