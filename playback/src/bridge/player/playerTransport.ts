import type { AudioEngineCommand, SidecarDiagnostics } from "@corvane/agent";
import { audioClockNow, resumePageAudioClock } from "../../host/transport/pageAudioClock.ts";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import { DEFAULT_PRESET_ID } from "../../plans/build/planRouting.ts";
import type { MultiTrackPlayer } from "./multiTrackPlayer.ts";
import { Playhead } from "./playhead.ts";

/** In beats. */
interface PlayerLoop {
  readonly startBeats: number;
  readonly endBeats: number;
  readonly isEnabled: boolean;
}

export interface RunOptions {
  readonly notesByTrack: NotesByTrack;
  readonly tempo: number;
  /** In beats. */
  readonly startPosition?: number;
  readonly lengthBeats?: number;
  readonly stopAtEnd?: boolean;
  /** Asked where the run would end: it goes on for as long as this answers true. */
  readonly isHeldOpen?: (beats: number) => boolean;
  /** On the page's audio clock: when the first beat is to sound. */
  readonly scheduleAnchorSeconds?: number;
  readonly onTimeUpdate?: (beats: number) => void;
  /** Called when the end is reached, and not on a stop. */
  readonly onComplete?: () => void;
  /** Called when the engine has taken the start and then can't play. */
  readonly onStartFailed?: (message: string) => void;
}

interface Run extends Pick<RunOptions, "isHeldOpen" | "onTimeUpdate" | "onComplete" | "onStartFailed"> {
  readonly notesByTrack: NotesByTrack;
  /** Where the run ends; infinite when it began in a loop. */
  readonly completionBeats: number;
}

/** So long the engine needs to get ready for a time that it is given. */
const START_LEAD_SECONDS = 0.18;
const TICK_MS = 33;
const SHORTEST_LOOP_BEATS = 1;
const SHORTEST_RUN_BEATS = 1 / 64;
/** A song is played past its end, so that one can go on writing. */
const SHORTEST_OPEN_RUN_BEATS = 2048;

const START_FAILED_MESSAGE =
  "Playback could not start because the audio engine never received a ready playback plan. Press Play to try again.";

const PLAYBACK_VOICES = { voiceScope: "playback", resetTails: false } as const;

/** Starts runs of the song on the engine, and follows them. Stopping the engine is its bridge's matter. */
export class PlayerTransport {
  readonly #player: MultiTrackPlayer;
  readonly #playhead = new Playhead();
  #run: Run | null = null;
  #timer: ReturnType<typeof setInterval> | undefined;
  /** Counts the ends of runs: a start that is under way finds out by it that it was stopped meanwhile. */
  #orders = 0;
  #jumps = 0;
  #tempo = 120;
  #loop: PlayerLoop = { startBeats: 0, endBeats: 16, isEnabled: false };
  /** The engine has taken the start, and hasn't said yet that it plays. */
  #awaitsHost = false;
  /** The engine's count of dropped starts when this run began: once it rises, the start was given up. */
  #droppedStarts = 0;

  constructor(player: MultiTrackPlayer) {
    this.#player = player;
  }

  get isPlaying(): boolean {
    return this.#run !== null;
  }

  get tempo(): number {
    return this.#tempo;
  }

  get loop(): PlayerLoop {
    return this.#loop;
  }

  /** Counts the seeks while the song plays. A loop that begins again doesn't count. */
  get jumps(): number {
    return this.#jumps;
  }

  /** Ends when the engine has taken the start, and fails when it hasn't. */
  async play(options: RunOptions): Promise<void> {
    const { notesByTrack, tempo, startPosition = 0, scheduleAnchorSeconds } = options;
    this.#end();
    const order = this.#orders;
    const failIfStopped = () => {
      if (order !== this.#orders) throw new Error("Playback was stopped before it had begun.");
    };
    await resumePageAudioClock();
    failIfStopped();
    this.#tempo = tempo;
    this.#player.resetRunCounts();
    await this.#chooseInstruments(notesByTrack);
    failIfStopped();

    const bridge = this.#player.getAudioEngineBridge();
    if (!bridge) throw new Error("Native audio bridge is not attached to the current player.");
    const startBeats = Math.max(0, startPosition);
    const now = audioClockNow();
    const isTimed = Number.isFinite(scheduleAnchorSeconds);
    const startSeconds = isTimed ? Math.max(now + START_LEAD_SECONDS, scheduleAnchorSeconds!) : now;
    const diagnostics = bridge.getDiagnostics();
    this.#awaitsHost = !diagnostics?.playing;
    this.#droppedStarts = diagnostics?.playIntentsDropped ?? 0;
    const { isHeldOpen, onTimeUpdate, onComplete, onStartFailed } = options;
    const completionBeats = this.#completionBeats(options, startBeats);
    const run: Run = { notesByTrack, completionBeats, isHeldOpen, onTimeUpdate, onComplete, onStartFailed };
    this.#run = run;
    this.#playhead.runFrom(startBeats, startSeconds);

    bridge.updatePlaybackScheduleAnchor(startSeconds, now);
    this.#sendLoop();
    const hasStarted = await bridge.onPlaybackStart(startBeats, isTimed ? startSeconds : undefined);
    failIfStopped();
    if (!hasStarted) {
      this.#end();
      throw new Error("Native audio transport failed to start.");
    }
    // The engine has started only now, some time after the order: a playhead that ran since then would be ahead of the
    // sound.
    if (!isTimed) this.#playhead.runFrom(startBeats, audioClockNow());
    this.#timer = setInterval(() => this.#tick(), TICK_MS);
  }

  pause(): void {
    this.#end();
  }

  stop(): void {
    this.#end();
    this.#player.countStuckVoices();
  }

  seekWhilePlaying(beats: number): void {
    const bridge = this.#player.getAudioEngineBridge();
    if (!this.#run || !bridge) return;
    this.#jumps += 1;
    const positionBeats = Math.max(0, beats);
    const now = audioClockNow();
    const timeSeconds = now + START_LEAD_SECONDS;
    this.#playhead.runFrom(positionBeats, timeSeconds);
    bridge.updatePlaybackScheduleAnchor(timeSeconds, now);
    const planFence = bridge.playbackPlanFence();
    const start: AudioEngineCommand = {
      type: "set_transport",
      playing: true,
      positionBeats,
      timeSeconds,
      clearScheduledCommands: true,
      ...(planFence && { planFence }),
    };
    bridge.sendCommands([
      { type: "kill_sampler_voices", ...PLAYBACK_VOICES },
      { type: "kill_synth_voices", ...PLAYBACK_VOICES },
      start,
    ]);
  }

  /** While the song plays, its plan has to follow first. When that fails, the tempo stays. */
  async setTempo(tempo: number): Promise<void> {
    if (!Number.isFinite(tempo) || tempo <= 0 || tempo === this.#tempo) return;
    const bridge = this.#player.getAudioEngineBridge();
    // Also for a song without notes: its beats are counted by the plan, and so are its recordings and the next take.
    if (this.#run && bridge) {
      const request = { reason: "tempo-drag", instrumentTrackIds: [], tempoOverrideBpm: tempo };
      const { ok, reason } = await bridge.requestPlaybackAudio(request);
      if (!ok) throw new Error(reason ?? "Failed to refresh playback plan for tempo change");
    }
    // Not where it is shown: the engine may play already, and not have said so yet.
    const beats = this.#foldIntoLoop(this.getSchedulingTimeBeats());
    this.#tempo = tempo;
    if (this.#run) this.#playhead.goOnFrom(beats, Math.max(audioClockNow(), this.#playhead.startSeconds!));
    this.#sendLoop();
  }

  /** Lets the run go on with other notes. */
  async updateNotes({
    currentBeatsOverride = 0,
    ...options
  }: Pick<RunOptions, "notesByTrack" | "tempo" | "lengthBeats"> & {
    readonly currentBeatsOverride?: number;
  }): Promise<void> {
    this.#tempo = options.tempo;
    if (!this.#run) return;
    const { notesByTrack } = options;
    const completionBeats = this.#completionBeats(options, currentBeatsOverride);
    this.#run = { ...this.#run, notesByTrack, completionBeats };
    await this.#chooseInstruments(notesByTrack);
  }

  /**
   * Changes the members that are given. The engine jumps back only where it meets the loop's end, so the playhead must
   * not be past it.
   */
  setLoop({ startBeats = this.#loop.startBeats, endBeats = this.#loop.endBeats, ...loop }: Partial<PlayerLoop>): void {
    const beats = this.getCurrentTimeBeats();
    const { isEnabled = this.#loop.isEnabled } = loop;
    const start = Math.max(0, startBeats);
    this.#loop = { startBeats: start, endBeats: Math.max(start + SHORTEST_LOOP_BEATS, endBeats), isEnabled };
    this.#sendLoop();
    if (isEnabled && beats >= this.#loop.endBeats) this.seekWhilePlaying(start);
  }

  /** Where the playhead is shown. */
  getCurrentTimeBeats(): number {
    return this.#foldIntoLoop(
      this.#run && this.#awaitsHost ? this.#playhead.startBeats : this.getSchedulingTimeBeats(),
    );
  }

  /**
   * Where the engine is; null until it has said so. What is recorded belongs there: when the engine has begun late, the
   * playhead that is shown may be up to a beat ahead of what is heard.
   */
  getEngineTimeBeats(): number | null {
    const beats = this.#run && this.#playhead.engineBeatsAt(audioClockNow(), this.#tempo, this.#diagnostics());
    return beats === null ? null : this.#foldIntoLoop(beats);
  }

  /** The playhead for scheduling: it runs on past a loop's end, and also while the engine is awaited. */
  getSchedulingTimeBeats(): number {
    return this.#run
      ? this.#playhead.beatsAt(audioClockNow(), this.#tempo, this.#diagnostics())
      : this.#playhead.startBeats;
  }

  /** When the run began and where, whatever tempo was set since. Null while nothing plays. */
  getPlaybackAudioAnchor(): { readonly audioTimeSeconds: number; readonly positionBeats: number } | null {
    const { startSeconds, startBeats } = this.#playhead;
    return startSeconds === null ? null : { audioTimeSeconds: startSeconds, positionBeats: startBeats };
  }

  #foldIntoLoop(beats: number): number {
    const { startBeats, endBeats, isEnabled } = this.#loop;
    if (!this.#run || !isEnabled || beats < endBeats) return beats;
    return startBeats + ((beats - startBeats) % (endBeats - startBeats));
  }

  #tick(): void {
    const run = this.#run;
    if (!run || !this.#confirmStart(run)) return;
    run.onTimeUpdate?.(this.getCurrentTimeBeats());
    const beats = this.getSchedulingTimeBeats();
    if (this.#run !== run || this.#loop.isEnabled || beats < run.completionBeats) return;
    if (run.isHeldOpen?.(beats)) {
      this.#run = { ...run, completionBeats: beats };
      return;
    }
    this.#end(run.completionBeats);
    run.onComplete?.();
  }

  /** False when the engine has given the start up; the run is over then. */
  #confirmStart({ onStartFailed }: Run): boolean {
    const diagnostics = this.#diagnostics();
    if (!this.#awaitsHost) return true;
    if (diagnostics?.playing) {
      this.#awaitsHost = false;
      this.#playhead.forgetHost();
      return true;
    }
    const droppedStarts = diagnostics?.playIntentsDropped ?? 0;
    const isDropped = droppedStarts > this.#droppedStarts;
    this.#droppedStarts = droppedStarts;
    if (!isDropped) return true;
    this.stop();
    onStartFailed?.(START_FAILED_MESSAGE);
    return false;
  }

  #end(beats = this.getCurrentTimeBeats()): void {
    this.#orders += 1;
    clearInterval(this.#timer);
    this.#run = null;
    this.#awaitsHost = false;
    this.#playhead.standAt(beats);
  }

  #completionBeats(
    { notesByTrack, lengthBeats = 0, stopAtEnd }: Omit<RunOptions, "tempo">,
    startBeats: number,
  ): number {
    const { startBeats: loopStart, endBeats: loopEnd, isEnabled } = this.#loop;
    if (isEnabled) return Number.POSITIVE_INFINITY;
    const ends = Object.values(notesByTrack).flatMap((notes) =>
      notes.map((note) => note.startBeats + note.durationBeats),
    );
    const wanted = Number.isFinite(lengthBeats) ? lengthBeats : 0;
    const length = ends.reduce((latest, end) => Math.max(latest, end), wanted);
    if (stopAtEnd) return Math.max(length, SHORTEST_RUN_BEATS, startBeats);
    return Math.max(length, loopEnd - loopStart, startBeats, SHORTEST_OPEN_RUN_BEATS);
  }

  /** Gives tracks with notes their instruments, which may still be loading when the song starts. */
  async #chooseInstruments(notesByTrack: NotesByTrack): Promise<void> {
    const trackIds = Object.keys(notesByTrack).filter((trackId) => notesByTrack[trackId]!.length > 0);
    await Promise.all(
      trackIds.map((trackId) => {
        const presetId = this.#player.getTrackState(trackId)?.presetId ?? DEFAULT_PRESET_ID;
        return this.#player.ensureTrackNode(trackId, presetId);
      }),
    );
  }

  #sendLoop(): void {
    const { isEnabled, startBeats, endBeats } = this.#loop;
    this.#player.getAudioEngineBridge()?.setPlaybackLoopRegion(isEnabled, startBeats, endBeats);
  }

  #diagnostics(): SidecarDiagnostics | null {
    return this.#player.getAudioEngineBridge()?.getDiagnostics() ?? null;
  }
}
